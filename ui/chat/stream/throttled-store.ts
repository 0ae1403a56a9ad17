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
    if (document.hidden) return document.addEventListener('visibilitychange', this.publishNow, { once: true })
    const remaining = this.#publishedAt + THROTTLE_INTERVAL_MS - performance.now()
    // Always a task of its own: events that are already waiting, such as a run's last state and its end, are then
    // rendered once and not one after another within the same frame.
    this.#timer ??= setTimeout(this.publishNow, Math.max(0, remaining))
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
    document.removeEventListener('visibilitychange', this.publishNow)
  }
}
