import type { Database } from 'better-sqlite3'
import { AppError } from '../../common/app-error'
import { getActiveAccountId } from '../accounts/active-account'
import { ensureBrowserReady } from '../browser/browser-readiness'
import { PlatformRepo } from '../db/platform-repo'
import { WorkflowRepo } from '../db/workflow-repo'
import type { Services } from '../services'
import { AiSearchApiService } from './ai-search-api'
import { BrandQuestionSearch } from './brand-question-search'
import { BrowserLock } from './browser-lock'
import { BrowserWorkflowSearchDriver } from './browser-search'
import { AiPlatformSearchService, ServerApiSearchDriver } from './platform-search'
import { WorkflowExecutor } from './workflows/workflow-executor'

export type Searches = ReturnType<typeof createSearches>

type Surroundings = Pick<Services, 'userDataDir' | 'browserHost' | 'workflowSync'> & {
  application: Pick<Services['application'], 'version'>
  tracking: Pick<Services['tracking'], 'track'>
}

/** Everything that asks AI platforms. Page and account are those of the moment in which a search begins. */
export function createSearches(services: Surroundings, db: Database) {
  const { userDataDir, application, tracking } = services
  const { track } = tracking
  const lock = new BrowserLock()
  const getAccountId = () => getActiveAccountId(userDataDir)
  const getBrowser = () => {
    if (!services.browserHost) throw new AppError('internal', 'BrowserHost 未初始化')
    return services.browserHost
  }
  const createExecutor = (accountId = getAccountId() ?? 'system') =>
    new WorkflowExecutor({ browserHost: getBrowser(), accountId, userDataDir, track })

  const api = new AiSearchApiService({
    userDataDir,
    getAccountId,
    onPlatformUnavailable: () => services.workflowSync?.syncAll(),
  })
  const browserDriver = new BrowserWorkflowSearchDriver({
    workflowRepo: new WorkflowRepo(db),
    lock,
    getExecutor: createExecutor,
    ensureBrowserReady: (triggerSource, signal) => ensureBrowserReady(getBrowser(), triggerSource, signal),
  })
  return {
    /** Held by whoever runs a workflow on the embedded page. */
    lock,
    createExecutor,
    platformSearch: new AiPlatformSearchService(
      new PlatformRepo(db),
      new ServerApiSearchDriver(api),
      browserDriver,
    ),
    questionSearch: new BrandQuestionSearch({
      db,
      userDataDir,
      clientVersion: application.version,
      track,
      api,
      lock,
      getBrowser,
      getAccountId,
    }),
  }
}
