import type { StructuredToolInterface } from '@langchain/core/tools'
import type { DomainRequests } from '../domain-requests'
import { browserTools } from './browser-tools'
import { knowledgeSearch } from './knowledge-search'
import { listPublishPlatforms, publishArticle } from './publish-tools'
import { queryDbData } from './query-db-data'
import { createScheduledTask, updateScheduledTask } from './scheduled-task-tools'
import { executePlatformQuestionSearch, searchAiPlatform } from './search-tools'
import { syncDomainData } from './sync-domain-data'

/** Returns the application's own tools, in the order in which the model sees them. */
export function createAgentTools(domainRequests: DomainRequests): StructuredToolInterface[] {
  return [
    ...browserTools,
    searchAiPlatform,
    executePlatformQuestionSearch,
    queryDbData,
    syncDomainData,
    createScheduledTask,
    updateScheduledTask,
    publishArticle,
    listPublishPlatforms,
    knowledgeSearch,
  ].map(create => create(domainRequests))
}
