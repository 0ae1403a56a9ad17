import { setting } from '../../common/settings'
import type { Off } from '../../runtime/types'
import { getActiveAccountId } from '../accounts/active-account'
import { deduplicatedRefreshAccessToken, getUsableAccessToken } from '../accounts/token-refresh'
import { TokenStore } from '../accounts/token-store'
import { isAnalysed } from '../db/search-result-repo'
import { log } from '../shell/log'
import { HistoricalMentionRepairService } from './historical-mention-repair-service'
import { IndexAggregationService } from './index-aggregation-service'
import type { AnalysisRepositories } from './repositories'
import {
  startSearchResultAnalysisService,
  stopSearchResultAnalysisService,
} from './search-result-analysis-service'

/**
 * Brings what earlier versions and interrupted runs left up to date, then has new answers analysed until the result is
 * called.
 */
export function startAnalysis(repositories: AnalysisRepositories, userDataDir: string): Off {
  const indexAggregationService = new IndexAggregationService(repositories)
  attempt('Historical mention repair', () => {
    const repair = new HistoricalMentionRepairService(repositories, indexAggregationService)
    if (repair.shouldRepair()) repair.repairAll()
  })
  attempt('Index backfill', () => {
    if (areIndicesIncomplete(repositories)) indexAggregationService.backfillIndices()
  })
  attempt('Analysis job recovery', () => {
    const revived = repositories.jobRepo.reviveAuthFailedJobs()
    const reset = repositories.jobRepo.resetOrphanProcessingJobs()
    if (revived) log.info(`[velmora] Revived ${revived} analysis jobs that had failed for want of a sign-in`)
    if (reset) log.info(`[velmora] Reset ${reset} analysis jobs that the last run left unfinished`)
  })

  const account = () => {
    const accountId = getActiveAccountId(userDataDir)
    return accountId ? { accountId, tokenStore: new TokenStore(userDataDir, accountId) } : null
  }
  startSearchResultAnalysisService({
    ...repositories,
    indexAggregationService,
    serverUrl: setting('serviceUrl'),
    getUserId: () => getActiveAccountId(userDataDir),
    async getAccessToken() {
      const active = account()
      return active && getUsableAccessToken(active)
    },
    async forceRefreshAccessToken() {
      const active = account()
      active?.tokenStore.clearAccessToken()
      return active && deduplicatedRefreshAccessToken(active)
    },
  })
  return stopSearchResultAnalysisService
}

/** No mention is counted at all, or a brand's answers cite known channels and none of them is counted. */
export function areIndicesIncomplete({ db }: Pick<AnalysisRepositories, 'db'>): boolean {
  const counts = `search_results.brand_id <> '__system__' AND search_results.completed_at IS NOT NULL AND ${isAnalysed}`
  return Boolean(
    db
      .prepare(
        `SELECT
          (NOT EXISTS (SELECT 1 FROM geo_brand_indices) AND EXISTS (SELECT 1 FROM search_results WHERE ${counts}))
          OR EXISTS (
            SELECT 1 FROM brands
            WHERE NOT EXISTS (SELECT 1 FROM geo_preference_indices WHERE brand_id = brands.id)
            AND EXISTS (
              SELECT 1 FROM search_results JOIN search_result_refs AS ref ON ref.search_result_id = search_results.id
              WHERE search_results.brand_id = brands.id AND ref.content_channel_id IS NOT NULL AND ${counts}
            )
          )`,
      )
      .pluck()
      .get(),
  )
}

/** The application starts without it, too. */
function attempt(name: string, work: () => void) {
  try {
    work()
  } catch (error) {
    log.error(`[velmora] ${name} failed:`, error)
  }
}
