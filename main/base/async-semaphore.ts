/** Lets at most `limit` owners work at once. Each lease belongs to an owner id, first come, first served. */
export class AsyncSemaphore {
  readonly #owners = new Set<string>()
  #waiters: { owner: string; resume: () => void }[] = []

  constructor(private readonly limit: number) {}

  /** Resolves when the owner holds a lease; never when its wait is given up by `release`. */
  acquire(owner: string): Promise<void> {
    if (this.#owners.size < this.limit) {
      this.#owners.add(owner)
      return Promise.resolve()
    }
    return new Promise(resume => this.#waiters.push({ owner, resume }))
  }

  /** Gives back the owner's lease; an owner without one gives up its waits. */
  release(owner: string) {
    if (this.#owners.delete(owner)) this.#grantNext()
    else this.#waiters = this.#waiters.filter(waiter => waiter.owner !== owner)
  }

  /** For a worker that is gone: gives back its leases and drops its waits. */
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

  /** The lease passes on at once, so that a later acquisition can't slip in before the waiter resumes. */
  #grantNext() {
    if (this.#owners.size >= this.limit) return
    const next = this.#waiters.shift()
    if (!next) return
    this.#owners.add(next.owner)
    next.resume()
  }
}
