import type { Database } from 'better-sqlite3'
import { SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import { getActiveAccountId } from '../accounts/active-account'
import { ScheduledTasks, type TaskScheduler } from '../agent-host/scheduled-tasks'
import { log } from '../base/log'
import { AppSettingsRepo } from '../db/app-settings-repo'
import { BrandRepo } from '../db/brand-repo'
import { CronTaskRepo } from '../db/cron-task-repo'
import { BrandSyncService } from './brand-sync'
import { Brands } from './brands'
import { NewBrands } from './new-brands'

interface Dependencies {
  db: Database
  userDataDir: string
  getScheduler(): TaskScheduler | undefined
  /** Resolves once all agent workers of the brand have stopped. */
  stopWorkers(brandId: string): Promise<void>
  importFile: ConstructorParameters<typeof NewBrands>[0]['importFile']
}

/** Creates the brand service, with the brands' scheduled tasks and their copy at the online service. */
export function createBrands({ db, userDataDir, getScheduler, stopWorkers, importFile }: Dependencies) {
  const repo = new BrandRepo(db)
  const taskRepo = new CronTaskRepo(db)
  seedDefaultTasks(repo, taskRepo)

  const sync = new BrandSyncService(db, getActiveAccountId, userDataDir)
  const tasks = new ScheduledTasks(taskRepo, getScheduler)
  const newBrands = new NewBrands({ userDataDir, settings: new AppSettingsRepo(() => db), importFile })
  const brands = new Brands({ db, userDataDir, repo, tasks, newBrands, sync, stopWorkers })
  return { brands, newBrands, tasks, sync }
}

/** Adds the default tasks to brands that were created before scheduled tasks existed. */
function seedDefaultTasks(brands: BrandRepo, tasks: CronTaskRepo) {
  try {
    for (const { id } of brands.list()) if (id !== SYSTEM_BRAND_ID) tasks.seedDefaults(id)
  } catch (error) {
    log.error('[ipc-handlers] Failed to seed default cron tasks:', error)
  }
}
