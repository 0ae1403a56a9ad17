import { posix } from 'node:path'
import { type KnowledgePath, readKnowledgePath } from '../../../common/knowledge-path'
import type { PublishPlatformMeta } from '../../../common/platform-publish'
import type { AuditLog, DomainHandlers } from './handlers'

export interface PublishDependencies {
  auditLogger: AuditLog
  publishing: {
    listPlatforms(): Promise<Pick<PublishPlatformMeta, 'code' | 'name'>[]>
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
      // A model often names a platform as the user does.
      const offered = await publishing.listPlatforms()
      const codeOf = (platform: string) => offered.find(({ name }) => name === platform)?.code ?? platform
      // An agent that was stopped while an article was posted does not know of it and would post it again.
      const publication = {
        ...article,
        platforms: article.platforms.map(codeOf),
        filePath,
        options,
        signal,
        onlyIfChanged: true,
      }
      return { data: await publishing.publishFromKnowledge(publication) }
    },

    'platformPublish:listPlatforms': async () => ({ data: await publishing.listPlatforms() }),
  } satisfies DomainHandlers
}
