/*
 * Turns a brand and an optional list of platform codes into a batch of questions, runs it and
 * condenses the outcome into a reply. A search narrows the platforms to those both active and
 * tracked, builds tasks for them, checks the page gate if a task needs the browser, and hands the
 * rest to an orchestrator. Batches may overlap: one instance keeps their progress in a shared map
 * and broadcasts the whole list on each change. Having no platform to ask gives an ordinary reply
 * with zero counts, not an error.
 */
import type { Database } from 'better-sqlite3'
import type { SearchProgress } from '../../common/platform-search'
import { trackedPlatforms } from '../../common/practice'
import type { TrackablePlatform } from '../../common/schemas/platforms'
import type { Track } from '../../common/usage-events'
import { log } from '../base/log'
import type { Broadcast } from '../base/window-events'
import { ensureBrowserReady, type TriggerSource } from '../browser/browser-readiness'
import type { PageGate } from '../browser/page-gate'
import { BrandRepo } from '../db/brand-repo'
import { PlatformRepo } from '../db/platform-repo'
import type { AiSearchApiService } from './ai-search-api'
import { AnswerStorage } from './answer-storage'
import { activePlatforms, type BrandTaskSelection, buildBrandTasks } from './batch/brand-tasks'
import { type OrchestratorOptions, PlatformQuestionSearchOrchestrator } from './batch/orchestrator'
import type { QuestionSearchTaskResult } from './batch/tasks'
import type { SearchBrowser } from './search-browser'
import { describeUnavailable } from './unavailable-platforms'

interface Dependencies {
  db: Database
  userDataDir: string
  clientVersion: string
  track: Track
  broadcast: Broadcast
  api: AiSearchApiService
  pageGate: PageGate
  /** Throws while there is no embedded page. */
  getBrowser: () => SearchBrowser
  getAccountId: () => string | null
  /** Matches an answer's citations against the brand's published articles. */
  linkCitations: (searchResultId: string) => Promise<unknown>
}

interface BrandQuestionSearchRequest extends BrandTaskSelection {
  brandId: string
  /** The agent run that requested the search. The analysis of each answer is attributed to it. */
  originRunId?: string | null
  /**
   * Passed to the page gate and the browser readiness check, and it also decides the source label
   * of the search.
   */
  triggerSource?: TriggerSource
}

export interface BrandQuestionSearchReply {
  platformCode: string
  /** The summary in Markdown. */
  summary: string
  /**
   * Counts the results that came back, not the tasks that were built.
   */
  totalTasks: number
  succeeded: number
  failed: number
  succeededTasks: Pick<
    QuestionSearchTaskResult,
    'questionId' | 'questionContent' | 'platformCode' | 'platformName'
  >[]
  failedTasks: Omit<QuestionSearchTaskResult, 'success' | 'retryable'>[]
  skippedPlatforms?: string[]
  interrupted?: boolean
}

/** Asks a brand's questions on the AI platforms that it tracks, and stores the answers. */
export class BrandQuestionSearch {
  /**
   * Keyed by the request object itself, so two searches for the same brand keep separate entries
   * as long as each passes its own object.
   */
  readonly #running = new Map<BrandQuestionSearchRequest, SearchProgress>()
  /**
   * Handed to the orchestrator of each batch, so its contents outlive a single search.
   */
  readonly #lastQuestions: OrchestratorOptions['lastQuestions'] = new Map()

  constructor(private readonly dependencies: Dependencies) {}

  /** The progress of every running batch. */
  get progress() {
    return [...this.#running.values()]
  }

  async search(
    request: BrandQuestionSearchRequest,
    signal?: AbortSignal,
    /** Lets tests shorten the pauses. */
    timing: Pick<OrchestratorOptions, 'throttleDelayMs' | 'workerTimeoutMs'> = {},
  ): Promise<BrandQuestionSearchReply> {
    const { db, pageGate } = this.dependencies
    const { brandId, platformCodes } = request
    const wanted = activePlatforms(db, platformCodes)
    const offered = new PlatformRepo(db).listTrackable()
    const tracked = trackedPlatforms(new BrandRepo(db).get(brandId), offered)
    // With active platforms a and b and tracked platforms b and c, only b is asked.
    const platforms = wanted.filter(({ code }) => tracked.includes(code))
    const platformCode = platformCodes?.join(',') ?? 'all'
    // Returning here comes before the page gate and the orchestrator, so an empty selection needs
    // no page and broadcasts no progress.
    if (!platforms.length)
      return {
        platformCode,
        summary: whyNothingIsAsked(tracked, request, offered),
        totalTasks: 0,
        succeeded: 0,
        failed: 0,
        succeededTasks: [],
        failedTasks: [],
      }

    // Requested codes that are not among the active platforms. If a and b are requested and only b
    // is active, this holds a, which is then appended to the summary. Without requested codes it
    // is undefined and nothing is appended.
    const missing = platformCodes?.filter(code => !wanted.some(platform => platform.code === code))
    const tasks = buildBrandTasks(db, brandId, platforms, request)
    // The gate applies only if at least one task runs in the browser. It comes before the
    // orchestrator starts, so a throw here rejects the search with no progress entry left behind.
    if (tasks.some(({ executionMode }) => executionMode === 'browser'))
      pageGate.requireAvailable(request.triggerSource)
    const orchestrator = new PlatformQuestionSearchOrchestrator({
      ...this.#optionsFor(request),
      ...timing,
      onProgress: (finishedTasks, totalTasks) =>
        this.#setProgress(request, { brandId, finishedTasks, totalTasks }),
    })
    // The cleanup runs whether the batch resolves or rejects. Without it, a failed batch would
    // stay listed as running.
    const { results, summary, succeededTasks, failedTasks, skippedPlatforms, interrupted } =
      await orchestrator.execute(tasks, signal).finally(() => this.#setProgress(request, undefined))
    return {
      platformCode,
      summary: missing?.length ? `${summary}\n- 未提问: ${describeUnavailable(missing, offered)}` : summary,
      totalTasks: results.length,
      succeeded: succeededTasks.length,
      failed: failedTasks.length,
      skippedPlatforms,
      interrupted,
      succeededTasks: succeededTasks.map(({ questionId, questionContent, platformCode, platformName }) => ({
        questionId,
        questionContent,
        platformCode,
        platformName,
      })),
      failedTasks: failedTasks.map(({ success, retryable, ...task }) => task),
    }
  }

  /**
   * Passing undefined ends the entry. Updating an existing key keeps its place in the map, so
   * running batches hold their order in the list.
   */
  #setProgress(request: BrandQuestionSearchRequest, progress: SearchProgress | undefined) {
    if (progress) this.#running.set(request, progress)
    else this.#running.delete(request)
    // Sends the full list, so a receiver can replace its copy instead of merging changes.
    this.dependencies.broadcast('search:progress-changed', this.progress)
  }

  #optionsFor(request: BrandQuestionSearchRequest): OrchestratorOptions {
    const { brandId, originRunId, triggerSource } = request
    const { db, api, pageGate, track, userDataDir, clientVersion, getBrowser, getAccountId } =
      this.dependencies
    // Applies only when the trigger is not a cron job: a cron job with an origin run is still
    // labelled scheduled_task.
    const chatLabel = originRunId ? 'agent_chat' : 'platform_question_search'
    return {
      api,
      pageGate,
      triggerSource,
      track,
      userDataDir,
      clientVersion,
      getBrowser,
      brandId,
      lastQuestions: this.#lastQuestions,
      storage: new AnswerStorage(db),
      accountId: getAccountId() ?? 'system',
      // The browser is fetched when this callback runs, not when the options are built, because
      // fetching it throws while no page is embedded.
      ensureBrowserReady: signal => ensureBrowserReady(getBrowser(), triggerSource, signal),
      originRunId: originRunId ?? undefined,
      searchSource: triggerSource === 'cron_job' ? 'scheduled_task' : chatLabel,
      // Linking is not awaited, so a slow or rejected link does not hold up the caller. The
      // rejection is logged here because nothing else would handle it.
      onSearchResultPersisted: searchResultId => {
        this.dependencies
          .linkCitations(searchResultId)
          .catch(error =>
            log.error(`[agent-domain] Failed to link citations for search result ${searchResultId}:`, error),
          )
      },
    }
  }
}

/**
 * Expects that no platform is left to ask. The order matters: a brand that tracks nothing gets
 * that reason even if codes were requested. Otherwise requested codes mean none of them is usable
 * for this brand, and without them the tracked platforms themselves are described as unavailable.
 */
function whyNothingIsAsked(
  tracked: readonly string[],
  { platformCodes }: BrandTaskSelection,
  offered: readonly TrackablePlatform[],
) {
  if (!tracked.length) return '品牌未启用任何 AI 平台跟踪，请在品牌配置中启用至少一个平台'
  return platformCodes?.length ? '指定的平台均未被品牌启用' : describeUnavailable(tracked, offered)
}
