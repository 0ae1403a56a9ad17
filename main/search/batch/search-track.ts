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
 * One of the two ways in which a batch is worked off: in a first round, then once more for failures that may pass. A
 * platform that refuses is not asked again.
 */
export abstract class SearchTrack {
  readonly results = new Map<string, QuestionSearchTaskResult>()
  /** The platforms that are given up, with the reason and the question that showed it. */
  protected readonly circuits = new Map<string, { category: BlockingCategory; question: string }>()
  protected readonly log
  readonly #failedOnce = new Set<string>()
  retryRounds = 0
  /** Tasks that failed first and then succeeded. */
  rescued = 0
  interrupted = false

  constructor(
    protected readonly signal: AbortSignal,
    private readonly maxRetryRounds: number,
    ...tags: string[]
  ) {
    this.log = createScopedLogger('PlatformQuestionSearch', ...tags)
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

  /** A platform that has answered nothing so far won't do better the second time. */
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

  /** Does one task, unless the batch is over or its platform is given up, and keeps what comes of it. */
  protected async handle(task: QuestionSearchTask, work: () => Promise<TaskOutcome>) {
    let outcome = this.signal.aborted
      ? failed('')
      : (this.#skip(task) ?? (await work().catch(error => this.#outcomeOf(error))))
    if (this.signal.aborted && !outcome.success) {
      this.interrupted = true
      outcome = { ...outcome, error: `整体执行已中止: ${task.platformCode}/${task.questionId}` }
    }
    this.#keep(task, outcome)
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
