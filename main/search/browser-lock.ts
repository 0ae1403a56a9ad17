import { randomUUID } from 'node:crypto'
import { untilAborted } from '../../common/until-aborted'
import { AsyncSemaphore } from '../base/async-semaphore'

/**
 * Allows one search at a time on the embedded page, in request order. Concurrent searches would store each other's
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
