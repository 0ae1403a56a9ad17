import type { Database } from 'better-sqlite3'
import { AppError } from '../../common/app-error'
import { getActiveAccountId } from '../accounts/active-account'
import type { Broadcast } from '../base/window-events'
import type { BrowserHost } from '../browser/browser-host'
import { ensureBrowserReady } from '../browser/browser-readiness'
import { PageGate, type ScheduledPageUse } from '../browser/page-gate'
import { PlatformRepo } from '../db/platform-repo'
import { WorkflowRepo } from '../db/workflow-repo'
import type { TrackingManager } from '../telemetry/tracking-manager'
import { AiSearchApiService } from './ai-search-api'
import { BrandQuestionSearch } from './brand-question-search'
import { BrowserWorkflowSearchDriver } from './browser-search'
import { AiPlatformSearchService, ServerApiSearchDriver } from './platform-search'
import { WorkflowSyncService } from './workflow-sync'
import { WorkflowExecutor } from './workflows/workflow-executor'

export type Searches = ReturnType<typeof createSearches>

interface Dependencies {
  db: Database
  userDataDir: string
  /** Whether the service runs as part of the application. */
  isServiceLocal: boolean
  clientVersion: string
  track: TrackingManager['track']
  broadcast: Broadcast
  /** Returns the current window's host; every new main window has a new one. */
  getBrowserHost(): BrowserHost | undefined
  scheduledRuns: ScheduledPageUse
  /** Looks for the brand's own articles among the references of a stored answer. */
  linkCitations(searchResultId: string): Promise<unknown>
}

/** Creates the services that ask AI platforms. The page and the account are looked up when a search begins. */
export function createSearches({
  db,
  userDataDir,
  isServiceLocal,
  clientVersion,
  track,
  broadcast,
  getBrowserHost,
  scheduledRuns,
  linkCitations,
}: Dependencies) {
  const pageGate = new PageGate(scheduledRuns)
  const getAccountId = () => getActiveAccountId(userDataDir)
  const workflowSync = new WorkflowSyncService(db, { userDataDir, getAccountId })
  const getBrowser = () => {
    const host = getBrowserHost()
    if (!host) throw new AppError('internal', 'BrowserHost 未初始化')
    return host
  }
  const createExecutor = (accountId = getAccountId() ?? 'system') =>
    new WorkflowExecutor({ browserHost: getBrowser(), accountId, userDataDir, track })

  const api = new AiSearchApiService({
    userDataDir,
    getAccountId,
    timeoutMs: isServiceLocal ? Infinity : undefined,
    onPlatformUnavailable: () => workflowSync.syncAll(),
  })
  const browserDriver = new BrowserWorkflowSearchDriver({
    workflowRepo: new WorkflowRepo(db),
    pageGate,
    getExecutor: createExecutor,
    ensureBrowserReady: (triggerSource, signal) => ensureBrowserReady(getBrowser(), triggerSource, signal),
  })
  return {
    /** Whatever works on the embedded page must pass through it. */
    pageGate,
    createExecutor,
    workflowSync,
    platformSearch: new AiPlatformSearchService(
      new PlatformRepo(db),
      new ServerApiSearchDriver(api),
      browserDriver,
    ),
    questionSearch: new BrandQuestionSearch({
      db,
      userDataDir,
      clientVersion,
      track,
      broadcast,
      api,
      pageGate,
      getBrowser,
      getAccountId,
      linkCitations,
    }),
  }
}
