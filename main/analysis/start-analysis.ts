import { setting } from '../../common/settings'
import type { Off } from '../../runtime/types'
import { getActiveAccountId } from '../accounts/active-account'
import { deduplicatedRefreshAccessToken, getUsableAccessToken } from '../accounts/token-refresh'
import { TokenStore } from '../accounts/token-store'
import { log } from '../base/log'
import type { Broadcast } from '../base/window-events'
import { NoConnectionError } from './deep-analysis-api'
import { IndexAggregationService } from './index-aggregation-service'
import type { AnalysisRepositories } from './repositories'
import {
  readAnalysisQueue,
  startSearchResultAnalysisService,
  stopSearchResultAnalysisService,
} from './search-result-analysis-service'

/** Takes up the jobs that interrupted runs left, and starts the analysis. Returns a function that stops it. */
export function startAnalysis(
  repositories: AnalysisRepositories,
  { userDataDir, isServiceLocal }: { userDataDir: string; isServiceLocal: boolean },
  broadcast: Broadcast,
): Off {
  const { jobRepo } = repositories
  attempt('Analysis job recovery', () => {
    const revived = jobRepo.reviveAuthFailedJobs()
    const reset = jobRepo.resetOrphanProcessingJobs()
    if (revived) log.info(`[velmora] Revived ${revived} analysis jobs that had failed for want of a sign-in`)
    if (reset) log.info(`[velmora] Reset ${reset} analysis jobs that the last run left unfinished`)
  })

  const account = () => {
    const accountId = getActiveAccountId(userDataDir)
    return accountId ? { accountId, tokenStore: new TokenStore(userDataDir, accountId) } : null
  }
  const findSignedInAccount = () => {
    const active = account()
    return active?.tokenStore.getRefreshToken() ? active.accountId : null
  }
  let lastAccount = getActiveAccountId(userDataDir)
  /** Takes up what has failed for want of a sign-in, and what only the previous account could ask for. */
  const resumeAfterSignIn = () => {
    const accountId = findSignedInAccount()
    if (accountId && accountId !== lastAccount) {
      jobRepo.reviveAuthFailedJobs()
      for (const { id, attempts } of jobRepo.listProcessingWithServerJob()) jobRepo.markRetry(id, attempts, 0)
    }
    lastAccount = accountId
  }
  startSearchResultAnalysisService({
    ...repositories,
    indexAggregationService: new IndexAggregationService(repositories),
    serverUrl: setting('serviceUrl'),
    isServiceLocal,
    pollIntervalMs: Number(setting('analysisPollMs')) || undefined,
    onTick() {
      broadcast('analysis:queue-checked', readAnalysisQueue(repositories))
      resumeAfterSignIn()
    },
    getUserId: () => getActiveAccountId(userDataDir),
    async getAccessToken() {
      const active = account()
      return active && getUsableAccessToken(active)
    },
    async forceRefreshAccessToken() {
      const active = account()
      active?.tokenStore.clearAccessToken()
      const token = active && (await deduplicatedRefreshAccessToken(active))
      // A refused refresh token has been deleted. One that is still there could only not be used for the moment.
      if (!token && active?.tokenStore.getRefreshToken()) throw new NoConnectionError('刷新登录凭证失败')
      return token
    },
  })
  return stopSearchResultAnalysisService
}

/** Logs a failure instead of throwing, so that start-up continues. */
function attempt(name: string, work: () => void) {
  try {
    work()
  } catch (error) {
    log.error(`[velmora] ${name} failed:`, error)
  }
}
