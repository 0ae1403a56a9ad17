/** A timeout that can be paused. Paused time does not count, nor does a change of the clock. */
export class TimeLimit {
  #remainingMs = 0
  #runningSince = 0
  #timer: NodeJS.Timeout | undefined
  #isOver = false

  constructor(
    private readonly milliseconds: number,
    private readonly onEnd: () => void,
  ) {
    this.restart()
  }

  restart() {
    clearTimeout(this.#timer)
    this.#remainingMs = this.milliseconds
    this.resume()
  }

  pause() {
    clearTimeout(this.#timer)
    this.#remainingMs -= performance.now() - this.#runningSince
  }

  /** Does nothing once the limit has been stopped. */
  resume() {
    if (this.#isOver) return
    this.#runningSince = performance.now()
    this.#timer = setTimeout(this.onEnd, this.#remainingMs)
  }

  stop() {
    this.#isOver = true
    clearTimeout(this.#timer)
  }
}
