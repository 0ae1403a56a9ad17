import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { errorMessage } from '../../common/error-message'
import { describeFetchFailure, NEVER_CONNECTED } from '../../common/fetch-failure'
import type { Authenticate } from '../accounts/api'
import { refusal } from '../ai-search/routes'
import { jsonBody, ok, type Routes, ServiceError } from '../http/call'
import { analysisAccess } from '../providers/access'
import { ModelError } from '../providers/model-request'
import { OptionalFields } from '../providers/optional-fields'
import type { RequestQueues } from '../providers/request-queue'
import type { Settings } from '../settings'
import { analyseWithModel } from './model-analysis'
import { PostponedJobs } from './postponed-jobs'
import { type JobRequest, jobRequestSchema } from './requests'
import { analyseText } from './text-analysis'

interface Job {
  id: string
  accountId: string
  status: 'running' | 'succeeded' | 'failed'
  result: string | null
  errorCode: string | null
  errorMessage: string | null
}

const KEPT_DAYS = 7

/** An answer that any model can analyse. */
const SAMPLE: JobRequest = {
  idempotency_key: 'sample',
  request: {
    content: '推荐禾烛的台灯，光线柔和。',
    products: [{ id: 'sample', name: '禾烛', aliases: [] }],
    keywords: ['台灯'],
    sources: [],
  },
}

/** Analyses answers for the application. Results are kept for a week; the answers are not stored. */
export class AnalysisJobs {
  readonly #db: Database
  readonly #settings: Settings
  readonly #now: () => number
  readonly #optionalFields = new OptionalFields()
  readonly #queues: RequestQueues
  readonly #postponed: PostponedJobs

  constructor(db: Database, settings: Settings, queues: RequestQueues, now: () => number) {
    this.#db = db
    this.#settings = settings
    this.#queues = queues
    this.#postponed = new PostponedJobs(now)
    this.#now = now
    db.exec(`
      CREATE TABLE IF NOT EXISTS analysis_jobs (
        id TEXT PRIMARY KEY,
        account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
        idempotency_key TEXT NOT NULL,
        created_at INTEGER NOT NULL,
        status TEXT NOT NULL,
        result TEXT,
        error_code TEXT,
        error_message TEXT,
        UNIQUE (account_id, idempotency_key)
      )
    `)
    db.prepare('DELETE FROM analysis_jobs WHERE created_at < ?').run(now() - KEPT_DAYS * 24 * 60 * 60 * 1000)
    db.exec(`
      UPDATE analysis_jobs SET status = 'failed', error_code = 'INTERRUPTED', error_message = '服务在分析时重新启动'
      WHERE status = 'running'
    `)
  }

  get(id: string): Job | undefined {
    return this.#db
      .prepare<[string], Job>(`
        SELECT id, account_id AS accountId, status, result, error_code AS errorCode, error_message AS errorMessage
        FROM analysis_jobs WHERE id = ?
      `)
      .get(id)
  }

  /** Returns why a running job has to wait, and lets it go on if it may. */
  poll(id: string) {
    this.#postponed.resume(id)
    return this.#postponed.explain(id)
  }

  /** Returns the existing job with the same idempotency key, or starts a new one if there is none or it failed. */
  submit(accountId: string, request: JobRequest): { job: Job; reused: boolean } {
    const { idempotency_key: key } = request
    const earlier = this.#db
      .prepare<[string, string], string>(
        'SELECT id FROM analysis_jobs WHERE account_id = ? AND idempotency_key = ?',
      )
      .pluck()
      .get(accountId, key)
    const known = earlier && this.get(earlier)
    if (known && known.status !== 'failed') return { job: known, reused: true }

    const id = randomUUID()
    this.#db
      .prepare(`
        INSERT OR REPLACE INTO analysis_jobs (id, account_id, idempotency_key, created_at, status)
        VALUES (?, ?, ?, ?, 'running')
      `)
      .run(id, accountId, key, this.#now())
    this.#postponed.begin(id, () => this.#analyse(id, request, Boolean(known)))
    return { job: this.get(id)!, reused: false }
  }

  #analyse(id: string, request: JobRequest, hasFailed: boolean) {
    let model = '分析模型'
    const analyse = async () => {
      const { endpoint, problem } = analysisAccess(this.#settings.read())
      if (problem) throw new ModelError('unreachable', problem)
      if (!endpoint) return analyseText(request)
      model = endpoint.provider?.name ?? model
      const ask = (request: JobRequest) =>
        analyseWithModel(endpoint, request, this.#optionalFields, this.#queues)
      return ask(request).catch(async error => {
        if (!(error instanceof ModelError)) throw error
        // Moderation would refuse the answer every time, and no figure would ever count it.
        if (error.isContentRefused) return analyseText(request)
        if (!hasFailed || whatStops(error)) throw error
        // If the model fails with any answer, its settings are wrong, and this one has to wait until they are corrected.
        await ask(SAMPLE)
        return analyseText(request)
      })
    }
    analyse().then(
      result => this.#finish(id, { status: 'succeeded', result: JSON.stringify(result) }),
      error => {
        const stops = error instanceof ModelError && (whatStops(error) ?? (hasFailed && 'answer'))
        if (stops) {
          const reason = explain(model, error)
          return this.#postponed.postpone(id, reason, stops, () => this.#analyse(id, request, hasFailed))
        }
        console.error('An analysis failed:', error)
        this.#finish(id, {
          status: 'failed',
          errorCode: 'LLM_REQUEST_FAILED',
          errorMessage: errorMessage(error),
        })
      },
    )
  }

  #finish(id: string, outcome: Partial<Job>) {
    // If the service has stopped in the meantime, its next start marks the job as failed.
    if (!this.#db.open) return
    try {
      this.#db
        .prepare(`
          UPDATE analysis_jobs SET status = @status, result = @result, error_code = @errorCode,
            error_message = @errorMessage
          WHERE id = @id
        `)
        .run({ result: null, errorCode: null, errorMessage: null, ...outcome, id })
      this.#postponed.end(id)
    } catch (error) {
      console.error('An analysis could not be stored:', error)
      const reason = `分析结果无法保存：${errorMessage(error)}`
      this.#postponed.postpone(id, reason, 'all', () => this.#finish(id, outcome))
    }
  }
}

/**
 * The application gives a job up after a few failures, so those that pass must not count. Without a connection, valid
 * settings, a valid key or credit, every analysis fails. A server that breaks down, or a firewall on the way to it, may
 * refuse one answer for ever and take all others.
 */
function whatStops(error: ModelError): 'all' | 'answer' | undefined {
  const { reason, status = 0, cause, isBusy } = error
  if ([401, 402, 404, 429].includes(status)) return 'all'
  if (isBusy || status === 403) return 'answer'
  if (reason !== 'unreachable') return undefined
  return !cause || NEVER_CONNECTED.test(describeFetchFailure(cause).code) ? 'all' : 'answer'
}

function explain(model: string, error: ModelError) {
  const { reason, status, message, isBusy } = error
  if (status === 403 || isBusy) return `${model} 的服务器拒绝处理（${message}）`
  if (reason === 'unreadable') return `${message}，请检查设置文件里的网址和模型`
  return status ? refusal(model, error).message : message
}

export const analysisRoutes = (authenticate: Authenticate, jobs: AnalysisJobs): Routes => ({
  'POST /api/v1/deep-analysis/jobs': authenticate((call, { account }) => {
    const request = jsonBody(call, jobRequestSchema)
    const { content, products, keywords } = request.request
    if (!content.trim()) throw new ServiceError(400, 'DEEP_ANALYSIS_VALIDATION_ERROR', '搜索内容不能为空')
    if (!products.length) throw new ServiceError(400, 'DEEP_ANALYSIS_VALIDATION_ERROR', '产品列表不能为空')
    if (!keywords.length) throw new ServiceError(400, 'DEEP_ANALYSIS_VALIDATION_ERROR', '产品关键词不能为空')
    const { job, reused } = jobs.submit(account.id, request)
    return ok({ job_id: job.id, status: job.status, reused })
  }),

  'GET /api/v1/deep-analysis/jobs/:id': authenticate(({ params }, { account }) => {
    const job = jobs.get(params.id)
    if (!job) throw new ServiceError(404, 'not_found', '没有这个分析任务')
    if (job.accountId !== account.id) throw new ServiceError(403, 'forbidden', '这个分析任务属于另一个账户')
    // A running job can have a message, too: why it has to wait.
    const obstacle = jobs.poll(job.id)
    return ok({
      status: job.status,
      result: job.result && JSON.parse(job.result),
      error_code: job.errorCode ?? obstacle.code,
      error_message: job.errorMessage ?? obstacle.reason,
    })
  }),
})
