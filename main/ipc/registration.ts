import type { Database } from 'better-sqlite3'
import { SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import { getActiveAccountId } from '../accounts/active-account'
import { ScheduledTasks } from '../agent-host/scheduled-tasks'
import { analysisRepositories } from '../analysis/repositories'
import { BrandSyncService } from '../brand-sync'
import { Brands } from '../brands/brands'
import { PlatformSignIns } from '../browser/platform-sign-ins'
import { BrandRepo } from '../db/brand-repo'
import { CronTaskRepo } from '../db/cron-task-repo'
import { createSearches } from '../search/searches'
import { WorkflowSyncService } from '../search/workflow-sync'
import type { Services } from '../services'
import { log } from '../shell/log'
import { registerAccountRequests } from './account-requests'
import { registerAnswerRequests } from './answer-requests'
import { registerBrandRequests } from './brand-requests'
import { registerBrowserRequests, registerInAppBrowserRequests } from './browser-requests'
import { registerDialogRequests } from './dialog-requests'
import { sendToAllWindows } from './events'
import { registerFileRequests } from './file-requests'
import { registerInsightRequests } from './insight-requests'
import { registerSearchRequests } from './search-requests'
import { registerWindowRequests } from './window-requests'

/** What the window can ask whether or not there is a database. */
export function registerShellRequests(services: Services) {
  const { application, userDataDir } = services
  registerWindowRequests(services)
  registerAccountRequests(application, userDataDir)
  registerFileRequests(application, userDataDir)
  registerDialogRequests(application, userDataDir)
  registerInAppBrowserRequests(application)
  registerBrowserRequests(application, () => services.browserHost)

  const signIns = new PlatformSignIns()
  signIns.watch(application.partition, change => sendToAllWindows(application, 'browser:authChanged', change))
  services.platformSignIns = signIns
}

/** What needs the open database, with the services that stand on it. */
export function registerDataRequests(services: Services) {
  const { application, userDataDir } = services
  const db = services.database.getInstance()
  registerBrands(services, db)

  const repositories = analysisRepositories(db)
  registerAnswerRequests(application.ipc, repositories)
  registerInsightRequests(application.ipc, repositories)

  services.workflowSync = new WorkflowSyncService(db, {
    userDataDir,
    getAccountId: () => getActiveAccountId(userDataDir),
  })
  services.searches = createSearches(services, db)
  registerSearchRequests(services, services.searches, services.workflowSync)
}

/** The user's brands, with what keeps their tasks and the service's copy in step. */
export function registerBrands(services: Services, db: Database) {
  const { application, userDataDir } = services
  const repo = new BrandRepo(db)
  const taskRepo = new CronTaskRepo(db)
  seedDefaultTasks(repo, taskRepo)

  const sync = new BrandSyncService(db, undefined, userDataDir)
  services.brandSync = sync
  const tasks = new ScheduledTasks(taskRepo, () => services.cronScheduler)
  const stopWorkers = (brandId: string) => services.workerPool?.stopWorkersForBrand(brandId)
  const brands = new Brands({ userDataDir, repo, tasks, sync, stopWorkers })

  registerBrandRequests(application.ipc, db, brands, tasks)
}

/** Brands made before there were scheduled tasks get theirs. */
function seedDefaultTasks(brands: BrandRepo, tasks: CronTaskRepo) {
  try {
    for (const { id } of brands.list()) if (id !== SYSTEM_BRAND_ID) tasks.seedDefaults(id)
  } catch (error) {
    log.error('[ipc-handlers] Failed to seed default cron tasks:', error)
  }
}
