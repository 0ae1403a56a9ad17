import { setTimeout as delay } from 'node:timers/promises'
import type { Database } from 'better-sqlite3'
import { AppError } from '../../../common/app-error'
import type { BrowserOccupancyInfo } from '../../../common/browser-status'
import type { Track } from '../../../common/usage-events'
import type { Broadcast } from '../../base/window-events'
import type { BrowserHost } from '../../browser/browser-host'
import { BrandRepo } from '../../db/brand-repo'
import { CronTaskRepo } from '../../db/cron-task-repo'
import { PlatformRepo } from '../../db/platform-repo'
import type { AgentWorkerPool } from '../worker-pool'
import { CronExecutor } from './executor'
import { CronRunRegistry } from './run-registry'
import { CronScheduler } from './scheduler'

const PAGE_CHECK_MS = 1000
const MAX_PAGE_WAIT_MS = 10 * 60_000

export type ScheduledRuns = ReturnType<typeof createScheduledRuns>

interface Dependencies {
  db: Database
  userDataDir: string
  pool: AgentWorkerPool
  track: Track
  broadcast: Broadcast
  getBrowserHost(): BrowserHost | undefined
  /** Whether a chat whose agent works on the embedded page is still going on. */
  isChatOnPage(): boolean
}

/** Creates the services that run scheduled tasks through the agent, one at a time. */
export function createScheduledRuns({
  db,
  userDataDir,
  pool,
  track,
  broadcast,
  getBrowserHost,
  isChatOnPage,
}: Dependencies) {
  const tasks = new CronTaskRepo(db)
  const brands = new BrandRepo(db)
  const platforms = new PlatformRepo(db)
  const registry = new CronRunRegistry()
  const executor = new CronExecutor({
    userDataDir,
    tasks,
    brands,
    platforms,
    pool,
    registry,
    broadcast,
    onPageReleased: announceOccupancy,
  })
  const scheduler = new CronScheduler({
    tasks,
    track,
    execute: id => executor.executeTask(id),
    onRecorded: () => broadcast('agent:app-event', { type: 'DomainDataSynced', domain: 'cron_tasks' }),
  })
  pool.on('exit', (worker, exit) => registry.abortByWorker(worker, exit))

  function getOccupancy(): BrowserOccupancyInfo | null {
    const { running } = registry
    if (!running?.hasPage) return null
    const { brandId } = running
    return {
      brandId,
      brandName: brands.find(brandId)?.name || brandId,
      triggerSource: 'cron_job',
      phase: 'running',
    }
  }

  function announceOccupancy() {
    const occupancy = getOccupancy()
    broadcast('browser:occupancyChanged', occupancy)
    void getBrowserHost()?.setOverlayBrand(occupancy?.brandName ?? null)
  }

  /**
   * Gives the embedded page to the scheduled run that is going, until it ends. Most runs never need the page. A chat
   * whose agent works on it may finish first.
   */
  async function claimPage(signal?: AbortSignal) {
    const run = registry.running
    if (!run) return
    const giveUpAt = performance.now() + MAX_PAGE_WAIT_MS
    while (!run.hasPage && isChatOnPage()) {
      if (performance.now() > giveUpAt)
        throw new AppError('browser_busy', '浏览器一直被用户的对话使用。请先完成不需要浏览器的部分。')
      await delay(PAGE_CHECK_MS, undefined, { signal })
    }
    if (run.hasPage) return
    run.hasPage = true
    announceOccupancy()
  }

  /** Ends the waiting runs. Those in progress end with their workers. */
  function stop() {
    scheduler.stop()
    registry.abortWaiting()
  }

  return { scheduler, executor, registry, getOccupancy, claimPage, stop }
}
