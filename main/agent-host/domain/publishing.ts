import { withoutKnowledgePrefix } from '../../../common/knowledge'
import type { AuditLog, DomainHandlers } from './handlers'

export interface PublishDependencies {
  auditLogger: AuditLog
  publishing: {
    listPlatforms(): Promise<unknown[]>
    publishFromKnowledge(request: {
      brandId: string
      filePath: string
      platforms: string[]
      options: { publishDirectly?: boolean }
      signal: AbortSignal
    }): Promise<unknown[]>
  }
}

/** Creates the methods that publish an article on the user's own accounts. They do not use the embedded page. */
export function createPublishHandlers({ auditLogger, publishing }: PublishDependencies) {
  return {
    async 'platformPublish:publish'({ options = { publishDirectly: true }, ...article }, { signal }) {
      auditLogger.log('platformPublish:publish', article)
      // Counts and covers go by the hash of the path, which the window writes without the prefix.
      // The agent's file tools name the same file "/knowledge/…".
      const filePath = withoutKnowledgePrefix(article.filePath.replace(/^\/(?=knowledge\/)/, ''))
      return { data: await publishing.publishFromKnowledge({ ...article, filePath, options, signal }) }
    },

    'platformPublish:listPlatforms': async () => ({ data: await publishing.listPlatforms() }),
  } satisfies DomainHandlers
}
