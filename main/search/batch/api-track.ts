import type { AiSearchApiService, AiSearchRequest } from '../ai-search-api'
import { type AnswerKeeper, failed, SearchTrack, type TaskOutcome } from './search-track'
import type { QuestionSearchTask } from './tasks'

interface Options {
  api: AiSearchApiService
  /** The request fields shared by all searches of the batch. */
  request: Omit<AiSearchRequest, 'query' | 'signal'>
  concurrency: number
  answers: AnswerKeeper
}

/** Searches several platforms concurrently through the service. */
export class ApiTrack extends SearchTrack {
  constructor(
    private readonly options: Options,
    signal: AbortSignal,
    maxRetryRounds: number,
  ) {
    super(options.answers, signal, maxRetryRounds, 'API')
  }

  run(tasks: readonly QuestionSearchTask[]) {
    return this.runRounds(tasks)
  }

  protected async runRound(tasks: readonly QuestionSearchTask[]) {
    const waiting = tasks.values()
    const work = async () => {
      for (const task of waiting)
        await this.handle(task, () => this.untilConnected(task, () => this.#ask(task)))
    }
    const workers = Math.min(Math.max(this.options.concurrency, 1), tasks.length)
    await Promise.all(Array.from({ length: workers }, work))
  }

  protected override retryCandidates(round: readonly QuestionSearchTask[]) {
    return super.retryCandidates(round).filter(({ platformCode }) => !this.circuits.has(platformCode))
  }

  async #ask(task: QuestionSearchTask): Promise<TaskOutcome | undefined> {
    const { platformCode, questionId, questionContent: query } = task
    const { api, request, answers } = this.options
    const result = await api.search(platformCode, { ...request, query, signal: this.signal })
    if (result.success) return answers.keep(task, { answer: result.answer, sources: result.sources })
    const { error, errorCode, blockingCategory, retryable } = result
    this.log.warn('搜索失败:', platformCode, questionId, errorCode, blockingCategory, retryable, error)
    return failed(error, { retryable, blockingCategory: blockingCategory && 'platform_unavailable' })
  }
}
