/**
 * Lets at most `limit` owners work at once. Each lease belongs to an owner id, and leases are granted in request
 * order.
 */
export class AsyncSemaphore {
  readonly #owners = new Set<string>()
  #waiters: { owner: string; resume: () => void }[] = []

  constructor(private readonly limit: number) {}

  /** Resolves when the owner holds a lease. Never resolves if the wait is cancelled by `release`. */
  acquire(owner: string): Promise<void> {
    if (this.#owners.size < this.limit) {
      this.#owners.add(owner)
      return Promise.resolve()
    }
    return new Promise(resume => this.#waiters.push({ owner, resume }))
  }

  /** Releases the owner's lease. If the owner holds none, cancels its waits instead. */
  release(owner: string) {
    if (this.#owners.delete(owner)) this.#grantNext()
    else this.#waiters = this.#waiters.filter(waiter => waiter.owner !== owner)
  }

  /** Releases the leases and cancels the waits of a worker that has exited. */
  cleanupByPrefix(prefix: string) {
    const held = [...this.#owners].filter(owner => owner.startsWith(prefix))
    for (const owner of held) this.#owners.delete(owner)
    this.#waiters = this.#waiters.filter(waiter => !waiter.owner.startsWith(prefix))
    for (const _ of held) this.#grantNext()
  }

  active() {
    return this.#owners.size
  }

  pending() {
    return this.#waiters.length
  }

  /** Hands the lease over immediately, so that a later `acquire` cannot take it before the waiter resumes. */
  #grantNext() {
    if (this.#owners.size >= this.limit) return
    const next = this.#waiters.shift()
    if (!next) return
    this.#owners.add(next.owner)
    next.resume()
  }
}
