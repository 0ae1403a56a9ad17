import { ANALYSIS_STOPPED } from '../../common/schemas/deep-analysis'

const FIRST_PAUSE_MS = 30_000
const LONGEST_PAUSE_MS = 24 * 60 * 60 * 1000

interface Pause {
  since: number
  pauseMs: number
}

interface PostponedJob extends Pause {
  /** Why this answer can't be analysed. Null when only the obstacle of all jobs is in the way. */
  reason: string | null
  refusals: number
  /** Absent while the job is being tried again. */
  goOn?(): void
}

/** The analysis jobs that have to wait, and what for. They go on when the application asks for their results. */
export class PostponedJobs {
  /** The least recently tried job comes first. */
  readonly #jobs = new Map<string, PostponedJob>()
  /** What stops every job, such as a key without credit. One job at a time tries whether it still does. */
  #obstacle?: Pause & { reason: string }

  constructor(private readonly now: () => number) {}

  /** Begins a new job, unless there is an obstacle that would stop it. */
  begin(id: string, work: () => void) {
    if (this.#obstacle) this.#jobs.set(id, { reason: null, refusals: 0, since: 0, pauseMs: 0, goOn: work })
    else work()
  }

  /** A job whose answer is refused is tried ever more rarely, while the others go on. */
  postpone(id: string, reason: string, stops: 'all' | 'answer', goOn: () => void) {
    const since = this.now()
    const job: PostponedJob = {
      reason: null,
      refusals: this.#jobs.get(id)?.refusals ?? 0,
      since,
      pauseMs: 0,
      goOn,
    }
    this.#obstacle = stops === 'all' ? { reason, since, pauseMs: FIRST_PAUSE_MS } : undefined
    if (stops === 'answer') {
      job.reason = reason
      job.pauseMs = Math.min(FIRST_PAUSE_MS * 2 ** job.refusals++, LONGEST_PAUSE_MS)
    }
    // Without this, the job would keep its earlier place.
    this.#jobs.delete(id)
    this.#jobs.set(id, job)
  }

  end(id: string) {
    this.#jobs.delete(id)
    this.#obstacle = undefined
  }

  /** Goes on with the job if its pause is over. While an obstacle stops all, another one may be tried instead. */
  resume(id: string) {
    const job = this.#obstacle ? [...this.#jobs.values()].find(({ goOn }) => goOn) : this.#jobs.get(id)
    const pause = this.#obstacle ?? job
    // A clock that was ahead may have been set back since.
    if (!job?.goOn || !pause || Math.abs(this.now() - pause.since) < pause.pauseMs) return
    pause.since = this.now()
    const { goOn } = job
    job.goOn = undefined
    goOn()
  }

  /** Returns why the job has to wait. That holds until it has ended. */
  explain(id: string) {
    const job = this.#jobs.get(id)
    if (job && this.#obstacle) return { code: ANALYSIS_STOPPED, reason: this.#obstacle.reason }
    return { code: null, reason: job?.reason ?? null }
  }
}
