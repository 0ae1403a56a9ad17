import { AppError } from '../../../common/app-error'
import { groupBy } from '../../../common/group-by'
import { isDiskFull } from '../../base/disk-full'
import { log } from '../../base/log'
import type { AiSearchApiService, SearchLabel } from '../ai-search-api'
import { type AnswerStorage, extractStringFromData } from '../answer-storage'
import { failureText } from '../blocking-failures'
import type { SearchBrowser } from '../search-browser'
import { isDiagnosticLogEnabled } from '../workflows/diagnostic-log'
import { ApiTrack } from './api-track'
import { BrowserTrack, type BrowserTrackOptions } from './browser-track'
import { type AnswerKeeper, failed } from './search-track'
import { buildSummary } from './summary'
import {
  type QuestionSearchTask,
  type QuestionSearchTaskResult,
  resolveTaskExecutionMode,
  taskKeyOf,
} from './tasks'

const DEFAULT_MAX_RETRY_ROUNDS = 1
const DEFAULT_API_CONCURRENCY = 5
const SAME_PLATFORM_THROTTLE_MIN_MS = 60_000
const SAME_PLATFORM_THROTTLE_MAX_MS = 120_000

export interface OrchestratorOptions
  extends Omit<BrowserTrackOptions, 'browser' | 'answers' | 'throttleDelayMs'> {
  /** Called only when a platform's page is needed. */
  getBrowser: () => SearchBrowser
  api: AiSearchApiService
  storage: AnswerStorage
  searchSource?: SearchLabel
  /** The agent run that asked for the batch. */
  originRunId?: string
  /** Called for each answer after it has been stored. */
  onSearchResultPersisted?: (searchResultId: string, brandId: string) => void
  /** Called at the start and after each task. */
  onProgress?: (finishedTasks: number, totalTasks: number) => void
  maxRetryRounds?: number
  throttleDelayMs?: () => number
  apiConcurrency?: number
}

interface OrchestrationResult {
  results: QuestionSearchTaskResult[]
  summary: string
  succeededTasks: QuestionSearchTaskResult[]
  failedTasks: QuestionSearchTaskResult[]
  /** The platforms on which the user is not signed in. Their tasks have no result. */
  skippedPlatforms: string[]
  /** True when the batch was interrupted. Tasks that never ran then count as failed. */
  interrupted: boolean
}

/** Runs one batch of questions, through the service and on the platforms' pages at the same time. */
export class PlatformQuestionSearchOrchestrator {
  /** Aborts when the disk is full, because every further answer would be lost. */
  readonly #diskFull = new AbortController()

  constructor(private readonly options: OrchestratorOptions) {}

  /**
   * Failed tasks are reported in the result. The batch itself fails only when all of its tasks need the embedded page
   * and that page is unavailable.
   */
  async execute(
    tasks: readonly QuestionSearchTask[],
    callerSignal?: AbortSignal,
  ): Promise<OrchestrationResult> {
    const signal = AbortSignal.any([this.#diskFull.signal, ...(callerSignal ? [callerSignal] : [])])
    const distinct = [...groupBy(tasks, taskKeyOf).values()].map(([task]) => task)
    const byMode = groupBy(distinct, resolveTaskExecutionMode)
    const api = byMode.has('server_api') ? this.#apiTrack(signal) : undefined
    const browser = byMode.has('browser') ? this.#browserTrack(signal) : undefined
    const reportProgress = () =>
      this.options.onProgress?.((api?.finishedTasks ?? 0) + (browser?.finishedTasks ?? 0), distinct.length)
    const tracks = [api, browser].filter(track => track !== undefined)
    for (const track of tracks) track.onResult = reportProgress
    reportProgress()
    const onPages = byMode.get('browser') ?? []
    await Promise.all([
      api?.run(byMode.get('server_api')!),
      browser?.run(onPages).catch(error => {
        if (!api) throw error
        // The caller must learn which questions the service has answered, or it would ask them again.
        browser.failAll(onPages, error)
      }),
    ])

    const results = distinct.flatMap(task => {
      const key = taskKeyOf(task)
      return api?.results.get(key) ?? browser?.results.get(key) ?? []
    })
    const isDiskFull = this.#diskFull.signal.aborted
    const course = {
      isDiskFull,
      // The agent asks again what an interruption has left, which would fail on a full disk.
      interrupted: !isDiskFull && Boolean(api?.interrupted || browser?.interrupted),
      skippedPlatforms: browser?.skippedPlatforms ?? [],
      pauses: browser?.pauses ?? { count: 0, totalMs: 0 },
      retryRounds: Math.max(api?.retryRounds ?? 0, browser?.retryRounds ?? 0),
      rescued: (api?.rescued ?? 0) + (browser?.rescued ?? 0),
    }
    return {
      results,
      summary: buildSummary(results, course),
      succeededTasks: results.filter(({ success }) => success),
      failedTasks: results.filter(({ success }) => !success),
      skippedPlatforms: course.skippedPlatforms,
      interrupted: course.interrupted,
    }
  }

  #apiTrack(signal: AbortSignal) {
    const { api, brandId, searchSource, originRunId, apiConcurrency = DEFAULT_API_CONCURRENCY } = this.options
    const request = { brandId, source: searchSource, runId: originRunId }
    return new ApiTrack(
      { api, request, concurrency: apiConcurrency, answers: this.#answers },
      signal,
      this.#maxRetryRounds,
    )
  }

  #browserTrack(signal: AbortSignal) {
    const { getBrowser, throttleDelayMs = randomPause } = this.options
    return new BrowserTrack(
      {
        ...this.options,
        /** Looked up on every use, because a reopened window has a new browser host. */
        get browser() {
          return getBrowser()
        },
        throttleDelayMs,
        answers: this.#answers,
      },
      signal,
      this.#maxRetryRounds,
    )
  }

  /** There are no retry rounds while diagnostic logging is on, so that each failure is recorded once. */
  get #maxRetryRounds() {
    return this.options.maxRetryRounds ?? (isDiagnosticLogEnabled() ? 0 : DEFAULT_MAX_RETRY_ROUNDS)
  }

  readonly #answers: AnswerKeeper = {
    refresh: task => {
      const question = this.options.storage.findQuestion(task.questionId)
      if (question)
        Object.assign(task, { questionContent: question.question_content, productId: question.product_id })
      return question !== undefined
    },

    keep: (task, data) => {
      if (!extractStringFromData(data, 'answer')) return failed('未提取到答案')
      const { storage, brandId, originRunId, onSearchResultPersisted } = this.options
      const { platformCode, questionId, questionContent: query } = task
      const search = { data, brandId, platformCode, questionId, query, originRunId }
      let id: string | undefined
      try {
        id = storage.persistSearchResult(search)
      } catch (error) {
        log.error('[PlatformQuestionSearch] An answer could not be stored:', error)
        if (isDiskFull(error)) this.#diskFull.abort(new AppError('disk_full', '磁盘空间不足，回答无法保存'))
        // The platform has answered and been paid. Another answer could not be stored either.
        return failed(failureText(error), { retryable: false })
      }
      if (!id) return undefined
      try {
        onSearchResultPersisted?.(id, brandId)
      } catch (error) {
        log.error('[PlatformQuestionSearch] After storing an answer:', error)
      }
      return { success: true, error: null }
    },
  }
}

const randomPause = () =>
  SAME_PLATFORM_THROTTLE_MIN_MS +
  Math.random() * (SAME_PLATFORM_THROTTLE_MAX_MS - SAME_PLATFORM_THROTTLE_MIN_MS)
