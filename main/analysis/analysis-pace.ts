const MOST_TIMES = 21

/** Measures how long an answer's analysis takes at present, with all that go on side by side. */
export class AnalysisPace {
  /** When the queue began, or the latest answers were analysed. */
  #times: number[] = []

  /** Does nothing if the queue has begun already. */
  begin() {
    if (!this.#times.length) this.noteAnalysed()
  }

  noteAnalysed() {
    this.#times = [...this.#times, performance.now()].slice(-MOST_TIMES)
  }

  /** Forgets what was measured, since a queue that stands still says nothing about the next. */
  end() {
    this.#times = []
  }

  /** Returns how many minutes so many answers will take, or null while nothing has been measured. */
  estimateMinutes(answers: number) {
    const measured = this.#times.length - 1
    if (!answers || measured < 1) return null
    return Math.ceil((answers * (performance.now() - this.#times[0])) / measured / 60_000)
  }
}
