import { AppError } from '../../../common/app-error'
import { untilAborted } from '../../../common/until-aborted'
import { within } from '../../../common/within'

interface BrowserLeaseOwner {
  /** The run's thread id. */
  ownerId: string
  brandId: string
}

/** Gives the embedded browser to one scheduled run at a time, first in, first out. A lease never expires by itself. */
export class BrowserOccupancyQueue {
  readonly #onChange: (owner: BrowserLeaseOwner | null) => void
  readonly #waiters = new Map<string, BrowserLeaseOwner & { grant(): void }>()
  #owner: BrowserLeaseOwner | null = null

  constructor(onChange: (owner: BrowserLeaseOwner | null) => void) {
    this.#onChange = onChange
  }

  getOwner() {
    return this.#owner
  }

  /** Resolves when the lease is granted. A request that has failed is never granted later. */
  async acquire({ ownerId, brandId }: BrowserLeaseOwner, timeoutMs: number, signal?: AbortSignal) {
    if (this.#owner?.ownerId === ownerId || this.#waiters.has(ownerId))
      throw new AppError('browser_lease_reenter', '重复 acquire 浏览器租约', { ownerId })
    signal?.throwIfAborted()

    const granted = new Promise<void>(grant => this.#waiters.set(ownerId, { ownerId, brandId, grant }))
    const leaveQueue = () => this.#waiters.delete(ownerId)
    signal?.addEventListener('abort', leaveQueue)
    if (!this.#owner) this.#grantNext()
    try {
      const timeoutError = () => new AppError('browser_acquire_timeout', '浏览器排队超时', { timeoutMs })
      await within(timeoutMs, untilAborted(granted, signal), timeoutError)
    } catch (error) {
      this.release(ownerId)
      throw error
    } finally {
      signal?.removeEventListener('abort', leaveQueue)
    }
  }

  /** Gives the lease back or leaves the queue. Does nothing for any other id. */
  release(ownerId: string) {
    this.#waiters.delete(ownerId)
    if (this.#owner?.ownerId !== ownerId) return
    this.#owner = null
    this.#onChange(null)
    this.#grantNext()
  }

  #grantNext() {
    const [next] = this.#waiters.values()
    if (!next) return
    const { grant, ...owner } = next
    this.#waiters.delete(owner.ownerId)
    this.#owner = owner
    grant()
    this.#onChange(owner)
  }
}
