import { randomUUID } from 'node:crypto'
import { AppError } from '../../common/app-error'
import { MS_PER_DAY, parseStoredTime } from '../../common/business-day'
import { errorMessage } from '../../common/error-message'
import type { AnalysisQueue } from '../../common/insights'
import { ANALYSIS_STOPPED, type DeepAnalysisResult } from '../../common/schemas/deep-analysis'
import { log } from '../base/log'
import { ServiceBackoff } from '../base/service-backoff'
import { type AnalysisJob, HAS_EARLIER_RESULT } from '../db/analysis-job-repo'
import { AnalysisPace } from './analysis-pace'
import { buildSubmission } from './analysis-request'
import {
  type DeepAnalysisEndpoint,
  getJob,
  httpStatusOf,
  type JobSubmission,
  NoConnectionError,
  type ServerJob,
  submitJob,
  UnreadableReplyError,
} from './deep-analysis-api'
import type { IndexAggregationService } from './index-aggregation-service'
import { reanalyze } from './reanalyze'
import { RefusedPolls } from './refused-polls'
import type { AnalysisRepositories } from './repositories'
import { calcRetryDelay, classifyError, isAuthError } from './retry-rules'
import { persistAnalysisResult, validateDeepAnalysisResult } from './store-result'
import { withValidToken } from './valid-token'

export interface AnalysisDependencies extends AnalysisRepositories, DeepAnalysisEndpoint {
  indexAggregationService: IndexAggregationService
  getAccessToken(): Promise<string | null>
  /** Discards the stored token first. */
  forceRefreshAccessToken(): Promise<string | null>
  /** Returns the id of the signed-in account. */
  getUserId(): string | null
  /**
   * The local service takes several jobs at once and analyses as many side by side as the model's provider allows. An
   * online one gets a single job, and at most one step in each interval.
   */
  isServiceLocal?: boolean
  /** Called after each tick, whether or not the queue has changed. */
  onTick?(): void
  pollIntervalMs?: number
  reanalysisPollIntervalMs?: number
  maxRetries?: number
}

export const JOB_EXPIRED_MESSAGE = 'JOB_EXPIRED: 任务超过 24 小时分析时效，已放弃'
const IN_FLIGHT_CAP = 1
const LOCAL_IN_FLIGHT_CAP = 10
const LOCAL_POLL_INTERVAL_MS = 2000
const FATAL_POLL_CODES = ['LLM_KEY_NOT_FOUND', 'DEEP_ANALYSIS_VALIDATION_ERROR']
const NAME = '[SearchResultAnalysisService]'

/** Processes the queue of analysis jobs. Each tick polls the submitted jobs and fills the room that was free before. */
export class SearchResultAnalysisService {
  #timerId: NodeJS.Timeout | null = null
  /** Set while the local service is analysing answers, so that the next ones need not wait for the interval to end. */
  #earlyTick?: NodeJS.Timeout
  #isRunning = false
  #isAnalysing = false
  #isStopped = false
  readonly #submitBackoff = new ServiceBackoff()
  readonly #refusedPolls = new RefusedPolls()
  readonly #pace = new AnalysisPace()
  /** Why all jobs have to wait, in the service's words, and what the present tick has found about it so far. */
  #obstacle: string | null = null
  #foundObstacle: string | null = null

  constructor(private readonly dependencies: AnalysisDependencies) {}

  start() {
    if (this.#timerId) return
    const { pollIntervalMs = 30_000 } = this.dependencies
    log.info(`${NAME} 启动轮询，间隔:`, pollIntervalMs, 'ms')
    this.#timerId = setInterval(() => this.processNext(), pollIntervalMs)
  }

  stop() {
    if (this.#timerId) clearInterval(this.#timerId)
    clearTimeout(this.#earlyTick)
    this.#timerId = null
    this.#isStopped = true
    log.info(`${NAME} 已停止`)
  }

  reanalyze(searchResultId: string) {
    return reanalyze(this.dependencies, searchResultId)
  }

  async processNext() {
    if (this.#isRunning) return
    this.#isRunning = true
    clearTimeout(this.#earlyTick)
    const { isServiceLocal } = this.dependencies
    try {
      let hasProgressed: boolean
      do {
        hasProgressed = await this.#handleTick()
        this.dependencies.onTick?.()
      } while (isServiceLocal && hasProgressed && !this.#isStopped)
      if (this.#timerId && isServiceLocal && this.#isAnalysing)
        this.#earlyTick = setTimeout(() => this.processNext(), LOCAL_POLL_INTERVAL_MS)
    } catch (error) {
      log.error(`${NAME} tick 异常:`, error)
    } finally {
      this.#isRunning = false
    }
  }

  /** Returns whether a job has ended or been submitted, so that another tick may find more to do. */
  async #handleTick() {
    const { jobRepo, isServiceLocal } = this.dependencies
    const cap = isServiceLocal ? LOCAL_IN_FLIGHT_CAP : IN_FLIGHT_CAP
    const submitted = jobRepo.listProcessingWithServerJob()
    const inFlight = submitted.filter(job => !this.#refusedPolls.isSetAside(job)).slice(0, cap)
    const polled = [...inFlight, ...this.#refusedPolls.nextSetAside(submitted, cap)]
    this.#foundObstacle = null
    for (const job of polled) await this.#pollServerJob(job)
    this.#obstacle = this.#foundObstacle
    let hasProgressed = polled.some(job => !jobRepo.isStillSubmitted(job))

    for (let room = cap - inFlight.length; room > 0 && !this.#obstacle; room--) {
      if (this.#submitBackoff.isWaiting || !jobRepo.isAnyDue()) break
      // Get the token first, so that jobs stay pending while there is none.
      const token = await this.dependencies.getAccessToken()
      if (!token) {
        log.debug(`${NAME} 无可用 token，任务继续等待`)
        break
      }
      const job = jobRepo.acquireNextPending()
      if (job && (await this.#submitJob(job, token))) hasProgressed = true
    }
    const isWorking = hasProgressed || inFlight.some(job => !this.#refusedPolls.has(job))
    this.#isAnalysing = isWorking && !this.#obstacle
    if (!this.#isAnalysing) this.#pace.end()
    return hasProgressed
  }

  async #pollServerJob(job: AnalysisJob) {
    const { jobRepo } = this.dependencies
    const token = await this.#findTokenForPoll(job)
    if (!token) return
    const poll = (token: string) => getJob(this.dependencies, token, job.server_job_id!)
    const isTokenRefused = (error: unknown) => {
      const status = httpStatusOf(error) ?? 500
      return status < 500 && status !== 403 && status !== 404 && isAuthError(error)
    }
    try {
      const reply = await withValidToken(this.dependencies, job, token, poll, isTokenRefused)
      if (reply && jobRepo.isStillSubmitted(job)) this.#handleReply(job, reply)
    } catch (error) {
      if (jobRepo.isStillSubmitted(job)) this.#handlePollError(job, error)
    }
  }

  async #findTokenForPoll({ id: jobId }: AnalysisJob) {
    try {
      const token = await this.dependencies.getAccessToken()
      if (!token) log.warn(`${NAME} 无可用 token，跳过本轮轮询:`, { jobId })
      return token
    } catch (error) {
      log.warn(`${NAME} 获取 token 异常，保持 processing:`, { jobId, error })
    }
  }

  #handleReply(job: AnalysisJob, reply: ServerJob) {
    const { status, errorCode, errorMessage: reason } = reply
    if (status === 'succeeded') return this.#handleSucceededPoll(job, reply)
    if (status !== 'pending' && status !== 'running') return this.#handleFailedPoll(job, reply)
    if (errorCode === ANALYSIS_STOPPED) this.#foundObstacle = reason
    else if (reason) this.#refusedPolls.note(job, reason)
    // The local service always finishes, but an answer may have waited for credit or its turn for longer than a day.
    else if (this.#isStale(job) && !this.dependencies.isServiceLocal) this.#noteRefusal(job)
    else this.#refusedPolls.forget(job)
  }

  #handlePollError(job: AnalysisJob, error: unknown) {
    const jobId = job.id
    const status = error instanceof UnreadableReplyError && error.isServerError ? 500 : httpStatusOf(error)
    if (status === 404) {
      log.warn(`${NAME} 轮询 404，将重新提交:`, { jobId })
      return this.#handleRetryableOrFailed(job, new Error('深度分析服务端任务不存在，将重新提交'))
    }
    if (status === undefined || status >= 500)
      log.warn(`${NAME} 轮询异常，保持 processing:`, { jobId, error })
    else if (status === 403) log.warn(`${NAME} 轮询 403 归属不符，保持 processing:`, { jobId })
    else log.warn(`${NAME} 轮询未知 HTTP 状态，保持 processing:`, { jobId, status })
    if (status !== undefined) this.#noteRefusal(job)
  }

  /**
   * Gives up a job that the service keeps refusing a day after its submission. One refusal is not enough, since the
   * computer may have been off in between.
   */
  #noteRefusal(job: AnalysisJob) {
    this.#refusedPolls.note(job)
    if (!this.#refusedPolls.isSetAside(job) || !this.#isStale(job)) return
    this.dependencies.jobRepo.markFailed(job.id, JOB_EXPIRED_MESSAGE)
    log.warn(`${NAME} 任务超 TTL 放弃:`, { jobId: job.id })
  }

  #handleSucceededPoll(job: AnalysisJob, reply: ServerJob) {
    const jobId = job.id
    let result: DeepAnalysisResult
    try {
      result = validateDeepAnalysisResult(reply.result)
    } catch (error) {
      log.warn(`${NAME} 轮询结果校验失败（死信）:`, { jobId })
      return this.dependencies.jobRepo.markFailed(jobId, `validation: ${errorMessage(error)}`)
    }
    try {
      persistAnalysisResult(this.dependencies, this.dependencies.indexAggregationService, job, result, {
        deaggregateFirst: job.last_error === HAS_EARLIER_RESULT,
      })
      this.#pace.noteAnalysed()
      log.info(`${NAME} 分析完成:`, { jobId, geoSearchResultId: result.geo_search_result_id ?? null })
    } catch (error) {
      log.error(`${NAME} 本地持久化失败，保持 processing 下 tick 重试:`, { jobId, error })
      this.#refusedPolls.note(job)
    }
  }

  #handleFailedPoll(job: AnalysisJob, { errorCode, errorMessage }: ServerJob) {
    const code = errorCode ?? 'UNKNOWN'
    const message = `${code}: ${errorMessage ?? ''}`
    // The local service starts anew with the application, which says nothing about the answer.
    if (code === 'INTERRUPTED') return this.dependencies.jobRepo.markRetry(job.id, job.attempts, 0)
    if (!FATAL_POLL_CODES.includes(code)) return this.#handleRetryableOrFailed(job, new Error(message))
    this.dependencies.jobRepo.markFailed(job.id, message)
    log.warn(`${NAME} 轮询失败（死信）:`, { jobId: job.id, code })
  }

  /** Returns whether the service has accepted the job. */
  async #submitJob(job: AnalysisJob, token: string): Promise<boolean> {
    const { jobRepo, getUserId } = this.dependencies
    let submission: JobSubmission
    // For the job's id, the service would return the earlier result of an answer that is analysed again.
    const key = job.last_error === HAS_EARLIER_RESULT ? randomUUID() : job.id
    try {
      submission = buildSubmission(job, key, getUserId(), this.dependencies)
    } catch (error) {
      log.error(`${NAME} 提交前置步骤异常:`, { jobId: job.id, error })
      this.#handleRetryableOrFailed(job, error)
      return false
    }
    try {
      const submit = (token: string) => submitJob(this.dependencies, token, submission)
      const accepted = await withValidToken(this.dependencies, job, token, submit, isAuthError)
      if (!accepted) return false
      this.#submitBackoff.clear()
      this.#pace.begin()
      jobRepo.markSubmitted(job.id, accepted.jobId)
      log.info(`${NAME} 任务已提交:`, { jobId: job.id, serverJobId: accepted.jobId })
      return true
    } catch (error) {
      this.#handleSubmitError(job, error)
      return false
    }
  }

  /** If the service is unreachable or not accepting jobs, retries later without counting an attempt against the job. */
  #handleSubmitError(job: AnalysisJob, error: unknown) {
    const status = httpStatusOf(error)
    const isUnavailable = status === 503 || status === 404 || status === 501
    if (isUnavailable || error instanceof NoConnectionError) {
      const reason = isUnavailable ? `http-${status}` : 'no-connection'
      log.warn(`${NAME} 提交熔断，退避:`, reason, this.#submitBackoff.noteFailure())
      if (status === 404 || status === 501)
        log.error(`${NAME} 提交端点缺失（版本/部署异常），已熔断排队:`, { jobId: job.id, status })
      return this.dependencies.jobRepo.markRetry(job.id, job.attempts, 0)
    }
    this.#handleRetryableOrFailed(job, error)
    log.error(`${NAME} 提交失败:`, { jobId: job.id, error })
  }

  #handleRetryableOrFailed(job: AnalysisJob, error: unknown) {
    const { jobRepo, maxRetries = 5 } = this.dependencies
    const isRetryable = classifyError(error)
    const attempts = job.attempts + 1
    if (isRetryable && attempts < maxRetries) {
      const retryDelayMs = calcRetryDelay(attempts)
      jobRepo.markRetry(job.id, attempts, retryDelayMs)
      log.info(`${NAME} 将重试:`, { jobId: job.id, attempts, retryDelayMs })
    } else {
      jobRepo.markFailed(job.id, errorMessage(error))
      log.warn(`${NAME} 任务失败（死信）:`, { jobId: job.id, attempts, isRetryable })
    }
  }

  describeQueue(): AnalysisQueue {
    const waiting = this.dependencies.jobRepo.countOpenByBrand()
    const refused = this.#refusedPolls.countByBrand()
    const sum = (counts: (number | undefined)[]) => counts.reduce<number>((sum, count = 0) => sum + count, 0)
    const rest = sum(Object.values(waiting)) - sum(Object.values(refused).map(entry => entry?.count))
    return { waiting, obstacle: this.#obstacle, refused, minutesLeft: this.#pace.estimateMinutes(rest) }
  }

  /** Only the time since the submission counts. An answer may wait for it as long as the application is closed. */
  #isStale({ updated_at: submittedAt }: AnalysisJob) {
    return Date.now() - parseStoredTime(submittedAt) > MS_PER_DAY
  }
}

let runner: SearchResultAnalysisService | undefined

/** Starts the runner. Does nothing if one is already running. */
export function startSearchResultAnalysisService(dependencies: AnalysisDependencies) {
  if (runner) return
  runner = new SearchResultAnalysisService(dependencies)
  runner.start()
}

export function stopSearchResultAnalysisService() {
  runner?.stop()
  runner = undefined
}

export const readAnalysisQueue = ({ jobRepo }: Pick<AnalysisRepositories, 'jobRepo'>): AnalysisQueue =>
  runner?.describeQueue() ?? {
    waiting: jobRepo.countOpenByBrand(),
    obstacle: null,
    refused: {},
    minutesLeft: null,
  }

export function getSearchResultAnalysisService(): SearchResultAnalysisService {
  if (runner) return runner
  throw new AppError('internal', 'SearchResultAnalysisService is not running')
}
