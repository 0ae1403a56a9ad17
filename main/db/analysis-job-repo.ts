import { AppError } from '../../common/app-error'
import type { AnalysisQueue } from '../../common/insights'
import { BaseRepository } from './base-repository'

/** Stored in `last_error` while a completed job is analysed again. The earlier result counts until a new one comes. */
export const HAS_EARLIER_RESULT = 'HAS_EARLIER_RESULT'

/**
 * The deep-analysis job of one stored answer. The status "processing" means that it is claimed; it has been submitted
 * once it also has a server job id.
 */
export interface AnalysisJob {
  /** Also serves as the idempotency key of the submission. */
  id: string
  search_result_id: string
  brand_id: string
  /** The agent run whose search stored the answer. */
  origin_run_id: string | null
  status: 'pending' | 'processing' | 'completed' | 'failed'
  /** The number of retryable failures so far. */
  attempts: number
  /** Why the job failed, or `HAS_EARLIER_RESULT`. */
  last_error: string | null
  /** A pending job is not acquired before this time. */
  next_retry_at: string | null
  server_job_id: string | null
  created_at: string
  updated_at: string
}

interface NewAnalysisJob {
  search_result_id: string
  brand_id: string
  origin_run_id?: string | null
}

/** The queue of answers that are waiting for analysis, with one job per answer. */
export class AnalysisJobRepo extends BaseRepository<AnalysisJob> {
  protected readonly tableName = 'search_result_analysis_jobs'

  /** Creates the answer's job. Returns null and changes nothing if it already has one. */
  createIfAbsent({ search_result_id, brand_id, origin_run_id = null }: NewAnalysisJob): AnalysisJob | null {
    const id = this.generateId()
    const { changes } = this.prepare(
      `INSERT OR IGNORE INTO search_result_analysis_jobs
        (id, search_result_id, brand_id, origin_run_id, status, attempts, created_at, updated_at)
      VALUES (@id, @search_result_id, @brand_id, @origin_run_id, 'pending', 0, @now, @now)`,
    ).run({ id, search_result_id, brand_id, origin_run_id, now: this.now() })
    return changes ? this.get(id) : null
  }

  create(job: NewAnalysisJob): AnalysisJob {
    const created = this.createIfAbsent(job)
    if (created) return created
    throw new AppError('conflict', `Analysis job for search_result_id ${job.search_result_id} already exists`)
  }

  update(): never {
    throw new AppError('validation', 'not supported')
  }

  isAnyDue(): boolean {
    return (
      this.first(`SELECT * FROM search_result_analysis_jobs WHERE ${isDue} LIMIT 1`, { now: this.now() }) !==
      undefined
    )
  }

  countOpenByBrand(): AnalysisQueue['waiting'] {
    const rows = this.prepare<{ brand_id: string; count: number }>(
      `SELECT brand_id, count(*) AS count FROM search_result_analysis_jobs
      WHERE status IN ('pending', 'processing') AND ${isOfActiveBrand} GROUP BY brand_id`,
    ).all()
    return Object.fromEntries(rows.map(({ brand_id, count }) => [brand_id, count]))
  }

  /** Claims the oldest pending job that is due. */
  acquireNextPending(): AnalysisJob | null {
    return (
      this.first(
        `UPDATE search_result_analysis_jobs SET status = 'processing', updated_at = @now
        WHERE id = (
          SELECT id FROM search_result_analysis_jobs WHERE ${isDue}
          ORDER BY julianday(created_at), rowid LIMIT 1
        )
        RETURNING *`,
        { now: this.now() },
      ) ?? null
    )
  }

  markRetry(id: string, attempts: number, retryDelayMs: number) {
    const next_retry_at = new Date(Date.now() + retryDelayMs).toISOString()
    this.#change(id, { status: 'pending', attempts, next_retry_at, server_job_id: null })
  }

  /** A job with an earlier result becomes completed again instead. */
  markFailed(id: string, lastError: string) {
    const hasResult = this.find(id)?.last_error === HAS_EARLIER_RESULT
    this.#change(
      id,
      hasResult ? { status: 'completed', last_error: null } : { status: 'failed', last_error: lastError },
    )
  }

  markCompleted(id: string) {
    this.#change(id, { status: 'completed', last_error: null })
  }

  /** The job's `updated_at` stays the time of its submission until it leaves this state. */
  markSubmitted(id: string, server_job_id: string) {
    this.#change(id, { server_job_id })
  }

  /** Returns the submitted jobs, least recently updated first. */
  listProcessingWithServerJob(limit = Number.MAX_SAFE_INTEGER): AnalysisJob[] {
    return this.all(
      `SELECT * FROM search_result_analysis_jobs WHERE status = 'processing' AND server_job_id IS NOT NULL
      ORDER BY julianday(updated_at), rowid LIMIT ?`,
      limit,
    )
  }

  /** Returns false if the job was finished, requeued or deleted while the service was asked for its result. */
  isStillSubmitted({ id, server_job_id }: Pick<AnalysisJob, 'id' | 'server_job_id'>): boolean {
    const job = this.find(id)
    return job?.status === 'processing' && job.server_job_id === server_job_id
  }

  findBySearchResultId(searchResultId: string): AnalysisJob | null {
    return (
      this.first('SELECT * FROM search_result_analysis_jobs WHERE search_result_id = ?', searchResultId) ??
      null
    )
  }

  /** Hands the job to a re-analysis. */
  resetForReanalysis(id: string) {
    const last_error = this.get(id).status === 'completed' ? HAS_EARLIER_RESULT : null
    this.#change(id, { ...fresh, status: 'processing', last_error })
  }

  /** Requeues the jobs that failed for lack of a sign-in, since a new sign-in may fix them. */
  reviveAuthFailedJobs(): number {
    return this.prepare(
      `UPDATE search_result_analysis_jobs SET status = 'pending', attempts = 0, last_error = NULL,
        next_retry_at = NULL, server_job_id = NULL, updated_at = ?
      WHERE status = 'failed'
        AND (last_error LIKE '%UNAUTHORIZED%' OR last_error LIKE 'AUTH\\_REFRESH\\_FAILED%' ESCAPE '\\')`,
    ).run(this.now()).changes
  }

  /** Releases the jobs that a process claimed but did not submit before it exited. */
  resetOrphanProcessingJobs(): number {
    return this.prepare(
      `UPDATE search_result_analysis_jobs SET status = 'pending', next_retry_at = NULL, updated_at = ?
      WHERE status = 'processing' AND server_job_id IS NULL`,
    ).run(this.now()).changes
  }

  #change(id: string, fields: Partial<AnalysisJob>) {
    this.write(id, { ...fields, updated_at: this.now() })
  }
}

/** Brands that the user has deleted are archived. */
const isOfActiveBrand = "brand_id NOT IN (SELECT id FROM brands WHERE brands.status = 'archived')"

/** A job that was changed in the future got its retry time from a clock that has been corrected since. */
const isDue = `status = 'pending' AND (
  next_retry_at IS NULL OR julianday(next_retry_at) <= julianday(@now) OR julianday(updated_at) > julianday(@now)
) AND ${isOfActiveBrand}`

const fresh = { attempts: 0, next_retry_at: null, server_job_id: null }
