import { AppError } from '../../common/app-error'
import { within } from '../../common/within'

export const FILE_LOCK_TIMEOUT_MS = 30_000

/** Runs the operations on one file one after another, in the order of the calls. */
export class FileLocks {
  readonly #queues = new Map<string, Promise<unknown>>()

  /** Fails without running the operation when its turn does not come in time. */
  withFileLock<T>(key: string, operation: () => T | Promise<T>): Promise<T> {
    const earlier = this.#queues.get(key) ?? Promise.resolve()
    const timeout = () =>
      new AppError('timeout', `File lock timeout for "${key}" after ${FILE_LOCK_TIMEOUT_MS}ms`)
    const result = within(FILE_LOCK_TIMEOUT_MS, earlier, timeout).then(operation)
    // After a timeout the earlier operation is still running, so later calls wait for both.
    const queue = Promise.allSettled([earlier, result]).then(() => {
      if (this.#queues.get(key) === queue) this.#queues.delete(key)
    })
    this.#queues.set(key, queue)
    return result
  }
}
