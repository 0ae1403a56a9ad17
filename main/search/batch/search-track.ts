import { createScopedLogger } from '../../base/log'
import { type BlockingCategory, failureText, formatCircuitBreakerSkipReason } from '../blocking-failures'
import { type QuestionSearchTask, type QuestionSearchTaskResult, resultOf, taskKeyOf } from './tasks'

export type TaskOutcome = Pick<QuestionSearchTaskResult, 'success' | 'error'> &
  Partial<QuestionSearchTaskResult> & { blockingCategory?: BlockingCategory | null }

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
  /** The blocked platforms, each with the reason and the question that revealed it. */
  protected readonly circuits = new Map<string, { category: BlockingCategory; question: string }>()
  protected readonly log
  readonly #failedOnce = new Set<string>()
  retryRounds = 0
  /** The number of tasks that succeeded on a retry. */
  rescued = 0
  interrupted = false
  /** Called whenever a task has got its result. */
  onResult?: () => void

  constructor(
    protected readonly signal: AbortSignal,
    private readonly maxRetryRounds: number,
    ...tags: string[]
  ) {
    this.log = createScopedLogger('PlatformQuestionSearch', ...tags)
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

  /** Tasks of a platform that has not produced any answer are not retried. */
  protected retryCandidates(round: readonly QuestionSearchTask[]): QuestionSearchTask[] {
    const results = [...this.results.values()]
    const answering = new Set(
      results.filter(({ success }) => success).map(({ platformCode }) => platformCode),
    )
    return round.filter(task => {
      const { success, retryable } = this.results.get(taskKeyOf(task))!
      return !success && retryable !== false && answering.has(task.platformCode)
    })
  }

  /** Runs one task and records its result, unless the batch has ended or the platform is blocked. */
  protected async handle(task: QuestionSearchTask, work: () => Promise<TaskOutcome>) {
    let outcome = this.signal.aborted
      ? failed('')
      : (this.#skip(task) ?? (await work().catch(error => this.#outcomeOf(error))))
    if (this.signal.aborted && !outcome.success) {
      this.interrupted = true
      outcome = { ...outcome, error: `整体执行已中止: ${task.platformCode}/${task.questionId}` }
    }
    this.#keep(task, outcome)
    this.onResult?.()
  }

  #skip({ platformCode, questionId }: QuestionSearchTask): TaskOutcome | undefined {
    const circuit = this.circuits.get(platformCode)
    if (!circuit) return
    const { category, question } = circuit
    this.log.info('命中平台熔断，快速跳过任务:', platformCode, questionId, category)
    return failed(formatCircuitBreakerSkipReason(category, question), { retryable: false })
  }

  #outcomeOf(error: unknown): TaskOutcome {
    this.log.error('异常:', error)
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
