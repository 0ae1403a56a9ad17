import { parseRetryDelay } from '../../common/retry-delay'
import type { ModelError } from './model-request'

/** A refusal with these words says nothing about the number of requests in a minute. */
const PASSING = /overload|busy|capacity|concurren|繁忙|过载|并发/i

/**
 * How fast a provider takes requests. There is no limit until it refuses one as too fast. From then on the pace is what
 * it has accepted, and now and then a little more is tried.
 */
export class ProviderPace {
  #mostActive = Infinity
  /** The least time between the starts of two requests. */
  #gapMs = 0
  #restsUntil = 0
  /** When the requests of the last minute were sent, without the refused ones. */
  #sentAt: number[] = []
  #refusalsInRow = 0
  #refusedSince = 0
  #changedAt = 0
  /** How long a pace is kept before more is tried. It grows whenever that fails. */
  #steadyMs
  #isTrial = false

  /** Tests shorten the minute for which providers count requests. All pauses are shortened with it. */
  constructor(private readonly minuteMs: number) {
    this.#steadyMs = 3 * minuteMs
  }

  /** The provider counts by its own clock and when a request arrives. */
  get #countedMs() {
    return 1.02 * this.minuteMs
  }

  /** Returns how long the next request has to wait: `Infinity` means until another one has ended. */
  waitMs(active: number) {
    if (active >= this.#mostActive) return Infinity
    const lastSentAt = this.#sentAt.at(-1) ?? -Infinity
    return Math.max(this.#restsUntil, lastSentAt + this.#gapMs) - performance.now()
  }

  /** Returns the time, by which `noteRefused` knows the request. */
  noteSent() {
    const now = performance.now()
    this.#sentAt = this.#sentAt.filter(time => time > now - this.#countedMs)
    this.#sentAt.push(now)
    return now
  }

  noteAccepted() {
    this.#refusalsInRow = 0
    const now = performance.now()
    if (this.#mostActive === Infinity || now < this.#changedAt + this.#steadyMs) return
    this.#mostActive++
    this.#gapMs /= 1.5
    this.#changedAt = now
    this.#isTrial = true
  }

  /** Returns false once the provider has refused everything for minutes, as it does when a day's requests are used up. */
  noteRefused(refusal: ModelError, sentAt: number, othersActive: number) {
    const now = performance.now()
    if (this.#isTrial) this.#steadyMs = Math.min(2 * this.#steadyMs, 60 * this.minuteMs)
    this.#isTrial = false
    this.#changedAt = now
    this.#sentAt = this.#sentAt.filter(time => time !== sentAt)
    this.#mostActive = Math.max(othersActive, 1)
    const askedMs = (refusal.headers && parseRetryDelay(refusal.headers)) ?? 0
    this.#restsUntil = now + askedMs
    // The provider may only have refused to answer so many at the same time.
    if (othersActive) return true

    if (!this.#refusalsInRow++) this.#refusedSince = now
    const counted = this.#sentAt.filter(time => time > now - this.#countedMs)
    const isFull = counted.length > 0 && !PASSING.test(refusal.message)
    if (!askedMs || this.#refusalsInRow > 1) {
      const pauseMs = Math.min((this.minuteMs / 60) * 2 ** (this.#refusalsInRow - 1), this.minuteMs / 2)
      this.#restsUntil = Math.max(this.#restsUntil, isFull ? counted[0] + this.#countedMs : now + pauseMs)
    }
    if (isFull) this.#gapMs = Math.min(this.#countedMs / counted.length, this.#restsUntil - counted.at(-1)!)
    return now - this.#refusedSince < 3 * this.minuteMs
  }
}
