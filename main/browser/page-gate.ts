import { randomUUID } from 'node:crypto'
import { setTimeout as delay, setImmediate as nextTurn } from 'node:timers/promises'
import type { TriggerSource } from '../../common/agent/protocol'
import { AppError } from '../../common/app-error'
import type { BrowserOccupancyInfo } from '../../common/browser-status'
import { untilAborted } from '../../common/until-aborted'
import { AsyncSemaphore } from '../base/async-semaphore'

const SCHEDULED_RUN_CHECK_MS = 1000

/** What the gate must know of the scheduled run that is going. */
export interface ScheduledPageUse {
  /** Returns the scheduled run that has the page to itself, if any. */
  getOccupancy(): BrowserOccupancyInfo | null
  /** Resolves when the scheduled run has the page to itself. */
  claimPage(signal?: AbortSignal): Promise<void>
}

interface PageUse {
  /** What the work belongs to. Only the work of scheduled runs may use the page during a scheduled run. */
  triggerSource?: TriggerSource
  signal?: AbortSignal
}

/** Gives the embedded page to one piece of work at a time, in request order. */
export class PageGate {
  readonly #lock = new AsyncSemaphore(1)

  constructor(private readonly scheduledRuns: ScheduledPageUse) {}

  /** Throws "browser_busy" if a scheduled run has the page to itself and the work does not belong to one. */
  requireAvailable(triggerSource?: TriggerSource) {
    const occupancy = this.scheduledRuns.getOccupancy()
    if (!occupancy || triggerSource === 'cron_job') return
    const message = `当前浏览器正被「${occupancy.brandName}」的定时任务占用，无法使用。请稍后再试。`
    throw new AppError('browser_busy', message, { ownerBrandId: occupancy.brandId })
  }

  /** Lets a scheduled run have the page to itself from here to its end, and refuses others meanwhile. */
  async admit({ triggerSource, signal }: PageUse) {
    if (triggerSource === 'cron_job') await this.scheduledRuns.claimPage(signal)
    else this.requireAvailable(triggerSource)
  }

  /** Runs the work while nothing else uses the page. An abort frees the page at once, whatever the work is doing. */
  async hold<T>(work: () => Promise<T>, { triggerSource, signal }: PageUse = {}): Promise<T> {
    await this.admit({ triggerSource, signal })
    const owner = randomUUID()
    try {
      await untilAborted(this.#lock.acquire(owner), signal)
      // A scheduled run may have begun while the work was queued.
      this.requireAvailable(triggerSource)
      return await untilAborted(work(), signal)
    } finally {
      // Aborted work gets one turn to stop the page's load, which would otherwise hit the next user's.
      if (signal?.aborted) await nextTurn()
      this.#lock.release(owner)
    }
  }

  /** Like `hold`, but waits for the end of a scheduled run instead of throwing. */
  async holdWhenAvailable<T>(work: () => Promise<T>, use: PageUse): Promise<T> {
    for (;;)
      try {
        return await this.hold(work, use)
      } catch (error) {
        if (!(error instanceof AppError && error.code === 'browser_busy')) throw error
        await delay(SCHEDULED_RUN_CHECK_MS, undefined, { signal: use.signal })
      }
  }
}
