const THROTTLE_INTERVAL_MS = 60

/** Publishes snapshots of a quickly changing value to React: one per interval, and none while the page is hidden. */
export class ThrottledStore<Snapshot> {
  readonly #read: () => Snapshot
  readonly #listeners = new Set<() => void>()
  #snapshot: Snapshot
  #publishedAt = Number.NEGATIVE_INFINITY
  #timer?: ReturnType<typeof setTimeout>

  constructor(read: () => Snapshot) {
    this.#read = read
    this.#snapshot = read()
  }

  getSnapshot = () => this.#snapshot

  subscribe = (listener: () => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Publishes the latest value once the interval has passed and the page is visible. */
  publishSoon = () => {
    if (document.hidden)
      return document.addEventListener('visibilitychange', this.publishSoon, { once: true })
    const remaining = this.#publishedAt + THROTTLE_INTERVAL_MS - performance.now()
    if (remaining <= 0) this.publishNow()
    else this.#timer ??= setTimeout(this.publishNow, remaining)
  }

  publishNow = () => {
    this.cancel()
    this.#publishedAt = performance.now()
    this.#snapshot = this.#read()
    for (const listener of this.#listeners) listener()
  }

  /** Drops a pending publication. */
  cancel() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    document.removeEventListener('visibilitychange', this.publishSoon)
  }
}
