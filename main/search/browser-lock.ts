import { randomUUID } from 'node:crypto'
import { untilAborted } from '../../common/until-aborted'
import { AsyncSemaphore } from '../base/async-semaphore'

/**
 * One search at a time on the one embedded page, first come, first served: two at once would file each other's
 * answers.
 */
export class BrowserLock {
  readonly #semaphore = new AsyncSemaphore(1)

  async hold<T>(work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    const owner = randomUUID()
    try {
      await untilAborted(this.#semaphore.acquire(owner), signal)
      return await work()
    } finally {
      this.#semaphore.release(owner)
    }
  }
}
