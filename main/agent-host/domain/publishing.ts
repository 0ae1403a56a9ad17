import { posix } from 'node:path'
import { type KnowledgePath, readKnowledgePath } from '../../../common/knowledge-path'
import type { AuditLog, DomainHandlers } from './handlers'

export interface PublishDependencies {
  auditLogger: AuditLog
  publishing: {
    listPlatforms(): Promise<unknown[]>
    publishFromKnowledge(request: {
      brandId: string
      filePath: KnowledgePath
      platforms: string[]
      options: { publishDirectly?: boolean }
      onlyIfChanged: boolean
      signal: AbortSignal
    }): Promise<unknown[]>
  }
}

/** Creates the methods that publish an article on the user's own accounts. They do not use the embedded page. */
export function createPublishHandlers({ auditLogger, publishing }: PublishDependencies) {
  return {
    async 'platformPublish:publish'({ options = { publishDirectly: true }, ...article }, { signal }) {
      auditLogger.log('platformPublish:publish', article)
      // The path identifies the document's covers and records, however the model writes it.
      const filePath = readKnowledgePath(posix.normalize(article.filePath.replaceAll('\\', '/')))
      // An agent that was stopped while an article was posted does not know of it and would post it again.
      const publication = { ...article, filePath, options, signal, onlyIfChanged: true }
      return { data: await publishing.publishFromKnowledge(publication) }
    },

    'platformPublish:listPlatforms': async () => ({ data: await publishing.listPlatforms() }),
  } satisfies DomainHandlers
}
