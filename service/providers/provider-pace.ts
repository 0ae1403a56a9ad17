import { parseRetryDelay } from '../../common/retry-delay'
import type { ModelError } from './model-request'

/**
 * Learns how fast a provider takes requests from what it refuses as too fast. When others are in progress, fewer requests
 * go side by side from then on. When there are none, the time between two requests grows by half. Each accepted request
 * relaxes both limits a little, so that a single refusal costs seconds.
 */
export class ProviderPace {
  #mostActive = Infinity
  /** The least time between the starts of two requests. */
  #gapMs = 0
  #lastSentAt = -Infinity
  #restsUntil = 0
  /** When the provider began to refuse everything, even when no other request was in progress. */
  #refusesSince = Infinity

  /** Tests shorten the minute for which providers count requests. All pauses are shortened with it. */
  constructor(private readonly minuteMs: number) {}

  /** Returns how long the next request has to wait: `Infinity` means until another one has ended. */
  waitMs(active: number) {
    if (active + 1 > this.#mostActive) return Infinity
    return Math.max(this.#restsUntil, this.#lastSentAt + this.#gapMs) - performance.now()
  }

  /** Returns how long a refused request lets others pass before it queues again. Each refusal doubles the pause. */
  pauseMs(refusals: number) {
    return Math.min(2 ** (refusals - 1) / 60, 0.5) * this.minuteMs
  }

  noteSent() {
    this.#lastSentAt = performance.now()
  }

  noteAccepted() {
    this.#mostActive += 0.25
    this.#gapMs *= 0.95
    this.#refusesSince = Infinity
  }

  /** Returns false once the provider has refused everything for minutes, as it does when a day's requests are used up. */
  noteRefused({ headers }: ModelError, othersActive: number) {
    const now = performance.now()
    this.#restsUntil = now + ((headers && parseRetryDelay(headers)) ?? 0)
    if (othersActive) {
      this.#mostActive = othersActive
      return true
    }
    this.#refusesSince = Math.min(this.#refusesSince, now)
    const refusesAll = now - this.#refusesSince > 3 * this.minuteMs
    this.#gapMs = refusesAll ? 0 : Math.min(Math.max(1.5 * this.#gapMs, this.minuteMs / 60), this.minuteMs)
    return !refusesAll
  }
}
