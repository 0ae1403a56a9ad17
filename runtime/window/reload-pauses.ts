const CRASH_MEMORY_MS = 60_000

/** The pauses between a page's crashes and its reloads, which grow while it keeps crashing. */
export class ReloadPauses {
  #crashTimes: number[] = []

  /** Counts a crash and returns how many milliseconds to wait. The first reload is immediate. */
  afterCrash(now = performance.now()) {
    this.#crashTimes = [...this.#crashTimes.filter(time => now - time < CRASH_MEMORY_MS), now]
    return (2 ** (this.#crashTimes.length - 1) - 1) * 1000
  }
}
