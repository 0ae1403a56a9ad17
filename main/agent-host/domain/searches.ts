import type { Searches } from '../../search/searches'
import type { AuditLog, DomainHandlers } from './handlers'

export interface SearchDependencies {
  auditLogger: AuditLog
  searches: Pick<Searches, 'platformSearch' | 'questionSearch'>
}

/** Creates the methods that ask AI platforms. The searches see to it themselves that they may use the page. */
export function createSearchHandlers({ auditLogger, searches }: SearchDependencies) {
  return {
    async 'aiPlatform:search'({ platform_code: platformCode, query, run_id: runId }, context) {
      const { brandId, triggerSource, signal } = context
      auditLogger.log('aiPlatform:search', { brandId, platformCode })
      const source = triggerSource === 'cron_job' ? 'scheduled_task' : 'agent_chat'
      const request = { platformCode, query, brandId, source, runId, triggerSource, signal } as const
      return { data: await searches.platformSearch.search(request) }
    },

    async 'workflow:executePlatformQuestionSearch'(payload, context) {
      const { brandId, triggerSource, signal } = context
      auditLogger.log('workflow:executePlatformQuestionSearch', { brandId })
      const request = {
        brandId,
        triggerSource,
        originRunId: payload.origin_run_id,
        platformCodes: payload.platform_codes,
        questionIds: payload.question_ids,
        questionPlatformPairs: payload.question_platform_pairs,
      }
      return { data: await searches.questionSearch.search(request, signal) }
    },
  } satisfies DomainHandlers
}
