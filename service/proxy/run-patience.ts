const LONGEST_WAIT_MS = 11 * 60_000
const LONGEST_PAUSE_SECONDS = 30

/**
 * Decides how long scheduled runs wait for a model that can't be reached. Nobody waits for their replies, but the runs
 * queue behind each other. Once one has waited in vain, the next ones therefore don't wait until a request succeeds.
 */
export class RunPatience {
  /** The run that is waiting. */
  #runId?: string
  #waitsSince = 0
  #isExhausted = false

  noteSuccess(runId: string) {
    this.#isExhausted = false
    if (runId === this.#runId) this.#runId = undefined
  }

  /** Returns the pause after which a run repeats its failed request, or undefined if it must not wait any longer. */
  pauseSeconds(runId: string) {
    const now = performance.now()
    if (runId !== this.#runId) this.#waitsSince = now
    this.#runId = runId
    const waitedMs = now - this.#waitsSince
    this.#isExhausted ||= waitedMs > LONGEST_WAIT_MS
    if (this.#isExhausted) return undefined
    // Each pause is as long as the wait so far, which finds a model soon that was only busy for a moment.
    return Math.min(1 + Math.floor(waitedMs / 1000), LONGEST_PAUSE_SECONDS)
  }
}
