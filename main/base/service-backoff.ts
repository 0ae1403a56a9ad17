const FIRST_DELAY_MS = 30_000
const LONGEST_DELAY_MS = 300_000
/** Random jitter, so that many installations do not retry at the same moment. */
const SPREAD_MS = 5000

/** Limits the requests to a failing service. Changes of the computer's clock make no difference. */
export class ServiceBackoff {
  #failures = 0
  #nextAttemptAt = 0

  get isWaiting() {
    return performance.now() < this.#nextAttemptAt
  }

  /** Returns the delay until the next attempt, as a text for the log. */
  noteFailure() {
    const delayMs =
      Math.min(FIRST_DELAY_MS * 2 ** this.#failures++, LONGEST_DELAY_MS) + Math.random() * SPREAD_MS
    this.#nextAttemptAt = performance.now() + delayMs
    return `retry in ${Math.round(delayMs / 1000)}s`
  }

  clear() {
    this.#failures = 0
    this.#nextAttemptAt = 0
  }
}
