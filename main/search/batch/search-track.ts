import { AppError } from '../../../common/app-error'
import { untilAborted } from '../../../common/until-aborted'
import { createScopedLogger } from '../../base/log'
import { type BlockingCategory, failureText, formatCircuitBreakerSkipReason } from '../blocking-failures'
import { type QuestionSearchTask, type QuestionSearchTaskResult, resultOf, taskKeyOf } from './tasks'

export type TaskOutcome = Pick<QuestionSearchTaskResult, 'success' | 'error'> &
  Partial<QuestionSearchTaskResult> & { blockingCategory?: BlockingCategory | null }

/** The errors of pages, of the service and of requests to it when there is no connection, so that nobody was asked. */
const lostConnection =
  /ERR_(INTERNET_DISCONNECTED|NETWORK_CHANGED|NETWORK_IO_SUSPENDED|NAME_NOT_RESOLVED|ADDRESS_UNREACHABLE|PROXY_CONNECTION_FAILED)|暂时连接不上：无法连接|API 网络异常: .*(刷新登录凭证失败|ECONNREFUSED|ENOTFOUND|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH)/
export const isConnectionLost = (outcome: TaskOutcome | undefined) =>
  outcome?.success === false && lostConnection.test(outcome.error ?? '')

/**
 * Counted instead of timed, because the computer may sleep meanwhile. A platform that has not answered yet may be out of
 * this network's reach for good.
 */
const MOST_RECONNECTIONS = { afterAnswers: 30, atFirst: 6 }
const RECONNECTION_PAUSE_MS = 10_000

/** Stores the answers of a batch. */
export interface AnswerKeeper {
  /** Gives the task its question as it reads now. Returns false once the question has been deleted. */
  refresh(task: QuestionSearchTask): boolean
  /** Stores the answer and returns the outcome, or undefined if the question has been deleted meanwhile. */
  keep(task: QuestionSearchTask, data: Record<string, unknown>): TaskOutcome | undefined
}

export const failed = (error: string, details: Partial<TaskOutcome> = {}): TaskOutcome => ({
  ...details,
  success: false,
  error,
})

/**
 * Base class for the two ways of running a batch. It runs all tasks once and then retries the transient failures. A
 * platform that blocks a request is not asked again.
 */
export abstract class SearchTrack {
  readonly results = new Map<string, QuestionSearchTaskResult>()
  /** The tasks whose question was deleted during the batch. */
  readonly #leftOut = new Set<string>()
  /** The blocked platforms, each with the reason and the question that revealed it. */
  protected readonly circuits = new Map<string, { category: BlockingCategory; question: string }>()
  protected readonly log
  readonly #failedOnce = new Set<string>()
  /** The platforms that could not be reached for so long that the others must not wait for them again. */
  readonly #unreachable = new Set<string>()
  retryRounds = 0
  /** The number of tasks that succeeded on a retry. */
  rescued = 0
  interrupted = false
  /** Called whenever a task has got its result. */
  onResult?: () => void

  constructor(
    private readonly answers: AnswerKeeper,
    protected readonly signal: AbortSignal,
    private readonly maxRetryRounds: number,
    ...tags: string[]
  ) {
    this.log = createScopedLogger('PlatformQuestionSearch', ...tags)
  }

  get finishedTasks() {
    return this.results.size + this.#leftOut.size
  }

  failAll(tasks: readonly QuestionSearchTask[], error: unknown) {
    const outcome = this.#outcomeOf(error)
    for (const task of tasks) this.#keep(task, outcome)
    this.onResult?.()
  }

  protected abstract runRound(tasks: readonly QuestionSearchTask[]): Promise<void>

  protected async runRounds(tasks: readonly QuestionSearchTask[]) {
    let round = tasks
    while (round.length) {
      await this.runRound(round)
      if (this.signal.aborted) this.interrupted = true
      if (this.interrupted || this.retryRounds >= this.maxRetryRounds) return
      round = this.retryCandidates(round)
      if (round.length) this.log.info('自动重试:', ++this.retryRounds, round.length)
    }
  }

  get #answeringPlatforms() {
    const answers = [...this.results.values()].filter(({ success }) => success)
    return new Set(answers.map(({ platformCode }) => platformCode))
  }

  /** Tasks of a platform that has not produced any answer are not retried. */
  protected retryCandidates(round: readonly QuestionSearchTask[]): QuestionSearchTask[] {
    const answering = this.#answeringPlatforms
    return round.filter(task => {
      const result = this.results.get(taskKeyOf(task))
      return result?.success === false && result.retryable !== false && answering.has(task.platformCode)
    })
  }

  /**
   * Runs one task and records its result, unless the batch has ended or the platform is blocked. A task whose question
   * has been deleted gets no result.
   */
  protected async handle(task: QuestionSearchTask, work: () => Promise<TaskOutcome | undefined>) {
    let outcome = await this.#run(task, work).catch(error => this.#outcomeOf(error))
    if (this.signal.aborted && outcome?.success === false) {
      this.interrupted = true
      const { reason } = this.signal
      const cause =
        reason instanceof AppError && reason.code === 'disk_full' ? reason.message : '整体执行已中止'
      outcome = { ...outcome, error: `${cause}: ${task.platformCode}/${task.questionId}` }
    }
    if (outcome) this.#keep(task, outcome)
    else {
      this.results.delete(taskKeyOf(task))
      this.#leftOut.add(taskKeyOf(task))
    }
    this.onResult?.()
  }

  async #run(task: QuestionSearchTask, work: () => Promise<TaskOutcome | undefined>) {
    if (!this.answers.refresh(task)) return undefined
    if (this.signal.aborted) return failed('')
    return this.#skip(task) ?? work()
  }

  /** Repeats a task while the connection is lost, or else all remaining ones would fail within seconds. */
  protected async untilConnected(
    { platformCode }: QuestionSearchTask,
    work: () => Promise<TaskOutcome | undefined>,
  ) {
    for (let attempt = 0; ; attempt++) {
      const outcome = await work()
      if (!isConnectionLost(outcome)) return outcome
      const limit = this.#answeringPlatforms.has(platformCode) ? 'afterAnswers' : 'atFirst'
      if (attempt >= MOST_RECONNECTIONS[limit]) this.#unreachable.add(platformCode)
      if (this.#unreachable.has(platformCode)) return outcome
      this.log.warn('网络中断，稍后重试:', platformCode, outcome?.error)
      await untilAborted(new Promise(resolve => setTimeout(resolve, RECONNECTION_PAUSE_MS)), this.signal)
    }
  }

  #skip({ platformCode, questionId }: QuestionSearchTask): TaskOutcome | undefined {
    const circuit = this.circuits.get(platformCode)
    if (!circuit) return
    const { category, question } = circuit
    this.log.info('命中平台熔断，快速跳过任务:', platformCode, questionId, category)
    return failed(formatCircuitBreakerSkipReason(category, question), { retryable: false })
  }

  #outcomeOf(error: unknown): TaskOutcome {
    if (!this.signal.aborted) this.log.error('异常:', error)
    return failed(failureText(error))
  }

  #keep(task: QuestionSearchTask, { blockingCategory: category, ...outcome }: TaskOutcome) {
    const { platformCode, questionId, questionContent } = task
    const key = taskKeyOf(task)
    if (category && !this.circuits.has(platformCode)) {
      this.circuits.set(platformCode, { category, question: questionContent })
      this.log.warn(
        `触发平台级熔断 [${platformCode}]: ${category}, 首个触发问题: ${questionId} (${questionContent})`,
      )
    }
    this.results.set(key, resultOf(task, category ? { ...outcome, retryable: false } : outcome))
    if (!outcome.success) this.#failedOnce.add(key)
    else if (this.#failedOnce.has(key)) this.rescued++
  }
}
