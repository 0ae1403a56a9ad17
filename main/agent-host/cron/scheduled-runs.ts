import type { Database } from 'better-sqlite3'
import type { BrowserOccupancyInfo } from '../../../common/browser-status'
import type { Track } from '../../../common/usage-events'
import type { Broadcast } from '../../base/window-events'
import type { BrowserHost } from '../../browser/browser-host'
import { BrandRepo } from '../../db/brand-repo'
import { CronTaskRepo } from '../../db/cron-task-repo'
import { PlatformRepo } from '../../db/platform-repo'
import type { AgentWorkerPool } from '../worker-pool'
import { BrowserOccupancyQueue } from './browser-lease'
import { CronExecutor } from './executor'
import { CronRunRegistry } from './run-registry'
import { CronScheduler } from './scheduler'

export type ScheduledRuns = ReturnType<typeof createScheduledRuns>

interface Dependencies {
  db: Database
  userDataDir: string
  pool: AgentWorkerPool
  track: Track
  broadcast: Broadcast
  getBrowserHost(): BrowserHost | undefined
}

/** Creates the services that run scheduled tasks through the agent, one at a time in the embedded browser. */
export function createScheduledRuns({
  db,
  userDataDir,
  pool,
  track,
  broadcast,
  getBrowserHost,
}: Dependencies) {
  const tasks = new CronTaskRepo(db)
  const brands = new BrandRepo(db)
  const platforms = new PlatformRepo(db)
  const registry = new CronRunRegistry()
  const lease = new BrowserOccupancyQueue(() => {
    const occupancy = getOccupancy()
    broadcast('browser:occupancyChanged', occupancy)
    void getBrowserHost()?.setOverlayBrand(occupancy?.brandName ?? null)
  })
  const executor = new CronExecutor({
    userDataDir,
    tasks,
    brands,
    platforms,
    pool,
    lease,
    registry,
    broadcast,
  })
  const scheduler = new CronScheduler({
    tasks,
    track,
    execute: id => executor.executeTask(id),
    onRecorded: () => broadcast('agent:app-event', { type: 'DomainDataSynced', domain: 'cron_tasks' }),
  })
  // An aborted run gives the browser back as it ends.
  pool.on('exit', (worker, exit) => registry.abortByWorker(worker, exit))

  function getOccupancy(): BrowserOccupancyInfo | null {
    const owner = lease.getOwner()
    if (!owner) return null
    const { brandId } = owner
    return {
      brandId,
      brandName: brands.find(brandId)?.name || brandId,
      triggerSource: 'cron_job',
      phase: 'running',
    }
  }

  return { scheduler, executor, registry, getOccupancy }
}
