import { randomUUID } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import { PRACTICE_PLATFORM } from '../../../common/practice'
import type { WorkflowDefinition } from '../../../common/schemas/workflows'
import { untilAborted } from '../../../common/until-aborted'
import type { Track } from '../../../common/usage-events'
import { type TriggerSource, waitForHandBack } from '../../browser/browser-readiness'
import type { PageGate } from '../../browser/page-gate'
import { askOnPage } from '../ask-on-page'
import { classifyBlockingAnomaly, failureText } from '../blocking-failures'
import { captureFailure } from '../failure-pictures'
import { groupFailureReports, reportWorkflowFailure, type WorkflowFailureReport } from '../failure-reports'
import type { SearchBrowser } from '../search-browser'
import { DiagnosticLog, isDiagnosticLogEnabled } from '../workflows/diagnostic-log'
import { interpolateWorkflow } from '../workflows/interpolation'
import { type WorkflowExecutionResult, WorkflowExecutor } from '../workflows/workflow-executor'
import { preflightLoginCheck } from './login-preflight'
import { type AnswerKeeper, failed, isConnectionLost, SearchTrack, type TaskOutcome } from './search-track'
import { interleaveTasksByPlatform, type QuestionSearchTask, taskKeyOf } from './tasks'

/** A user who takes the page between two questions may need it for some minutes. */
const HAND_BACK_LIMIT_MS = 10 * 60_000

interface LastQuestion {
  batch: object
  endedAt: number
}

export interface BrowserTrackOptions {
  browser: SearchBrowser
  track: Track
  pageGate: PageGate
  triggerSource?: TriggerSource
  ensureBrowserReady: (signal: AbortSignal) => Promise<void>
  brandId: string
  accountId: string
  userDataDir: string
  clientVersion?: string
  /** The time limit of one question. */
  workerTimeoutMs?: number
  /** The last question that any batch has asked on each platform. */
  lastQuestions: Map<string, LastQuestion>
  /** Returns the pause between two questions on the same platform. */
  throttleDelayMs: () => number
  answers: AnswerKeeper
}

/** Asks the questions one at a time on the platforms' web pages. */
export class BrowserTrack extends SearchTrack {
  skippedPlatforms: string[] = []
  readonly pauses = { count: 0, totalMs: 0 }
  readonly #reports = new Map<string, WorkflowFailureReport>()
  readonly #diagnosticLog = isDiagnosticLogEnabled() ? new DiagnosticLog() : undefined
  #lastPlatform = ''
  /** Set when the user does not hand the page back. Otherwise every remaining question would wait for that, too. */
  #keptByUser: unknown

  constructor(
    private readonly options: BrowserTrackOptions,
    signal: AbortSignal,
    maxRetryRounds: number,
  ) {
    super(options.answers, signal, maxRetryRounds)
  }

  async run(tasks: readonly QuestionSearchTask[]) {
    await this.options.ensureBrowserReady(this.signal).catch(error => {
      // After an abort the round below reports every task as interrupted.
      if (!this.signal.aborted) throw error
    })
    this.skippedPlatforms = await preflightLoginCheck(tasks, this.options.browser, this.#onPage, this.signal)
    await this.runRounds(tasks.filter(({ platformCode }) => !this.skippedPlatforms.includes(platformCode)))
    for (const report of groupFailureReports([...this.#reports.values()])) void reportWorkflowFailure(report)
  }

  protected async runRound(tasks: readonly QuestionSearchTask[]) {
    for (const [index, task] of tasks.entries()) {
      await this.handle(task, () => this.untilConnected(task, () => this.#takeTurn(task)))
      if (this.results.get(taskKeyOf(task))?.success !== false) this.#reports.delete(taskKeyOf(task))
      if (!this.#keptByUser) continue
      this.interrupted = true
      return this.failAll(tasks.slice(index + 1), this.#keptByUser)
    }
  }

  /** A scheduled run that begins during the batch has the page to itself until it ends. */
  #onPage = <T>(work: () => Promise<T>) => {
    const { pageGate, triggerSource } = this.options
    return pageGate.holdWhenAvailable(work, { triggerSource, signal: this.signal })
  }

  protected override retryCandidates(round: readonly QuestionSearchTask[]) {
    return interleaveTasksByPlatform(super.retryCandidates(round))
  }

  /** Asks the question once its platform has been left in peace, also by other batches. */
  async #takeTurn(task: QuestionSearchTask): Promise<TaskOutcome | undefined> {
    const { lastQuestions } = this.options
    const { platformCode, workflowJson } = task
    // Without a workflow the platform is not asked.
    if (!workflowJson) return this.#onPage(() => this.#execute(task))
    for (;;) {
      const last = lastQuestions.get(platformCode)
      if (last) await this.#leaveInPeace(platformCode, last)
      const turn = await this.#onPage(async () => {
        if (last !== lastQuestions.get(platformCode)) return
        const outcome = await this.#execute(task)
        if (!isConnectionLost(outcome)) {
          this.#lastPlatform = platformCode
          // Only the practice platform needs no pauses.
          if (platformCode !== PRACTICE_PLATFORM)
            lastQuestions.set(platformCode, { batch: this, endedAt: performance.now() })
        }
        return { outcome }
      })
      if (turn) return turn.outcome
    }
  }

  /** Questions in quick succession look automated. */
  async #leaveInPeace(platformCode: string, { batch, endedAt }: LastQuestion) {
    const isOwn = batch === this
    if (isOwn && platformCode !== this.#lastPlatform) return
    const pauseMs = this.options.throttleDelayMs()
    if (!isOwn && endedAt + pauseMs <= performance.now()) return
    this.log.info('同平台连续任务，限流避让等待:', platformCode, Math.round(pauseMs))
    await delay(pauseMs, undefined, { signal: this.signal })
    this.pauses.count++
    this.pauses.totalMs += Math.round(pauseMs)
  }

  async #execute(task: QuestionSearchTask): Promise<TaskOutcome | undefined> {
    await waitForHandBack(this.options.browser, this.signal, HAND_BACK_LIMIT_MS).catch(error => {
      if (!this.signal.aborted) this.#keptByUser = error
      throw error
    })
    // The user may have edited or deleted the question during the pause before it.
    if (!this.options.answers.refresh(task)) return undefined
    let workflow: WorkflowDefinition
    try {
      workflow = readWorkflow(task)
    } catch (error) {
      this.log.error('任务输入损坏，跳过执行与重试:', task.platformCode, task.questionId, error)
      return failed(failureText(error), { retryable: false, ...(await this.#picture(true)) })
    }
    try {
      return await this.#ask(task, workflow)
    } catch (error) {
      this.log.error('异常:', error)
      const blockingCategory = classifyBlockingAnomaly(error, task.questionContent)
      return failed(failureText(error), { blockingCategory, ...(await this.#picture(!isAbortError(error))) })
    } finally {
      await this.#clearViewport()
    }
  }

  async #ask(task: QuestionSearchTask, workflow: WorkflowDefinition): Promise<TaskOutcome | undefined> {
    const { browser: browserHost, accountId, userDataDir, track } = this.options
    const { brandId, workerTimeoutMs, answers } = this.options
    const { platformCode, questionId, questionContent: question } = task
    const run = await askOnPage(
      new WorkflowExecutor({ browserHost, accountId, userDataDir, track }),
      workflow,
      {
        label: `${platformCode}/${questionId}`,
        limitMs: workerTimeoutMs,
        signal: this.signal,
        brandId,
        platformCode,
        question,
        diagnosticLog: this.#diagnosticLog,
      },
    )
    if (this.signal.aborted && !run.success) return failed(run.error!)

    if (run.success) {
      const outcome = answers.keep(task, run.finalState.data)
      return outcome?.success === false ? { ...outcome, ...(await this.#picture(true)) } : outcome
    }
    const { error = 'Unknown error', blockingCategory, isTimeout } = run
    if (blockingCategory)
      this.log.warn(
        `检测到阻断型异常 [${blockingCategory}]，该问题不进行自动重试: ${platformCode}/${questionId}`,
      )
    this.log.warn('工作流失败:', platformCode, questionId, error, isTimeout, blockingCategory)
    this.#collectReport(task, workflow, run, error)
    return failed(error, { blockingCategory, ...(await this.#picture(!isTimeout)) })
  }

  async #clearViewport() {
    try {
      await this.options.browser.clearViewportOverride()
    } catch (error) {
      this.log.error('清除 viewport override 失败:', error)
    }
  }

  /** While the user controls the page, it must not be inspected. */
  get #isWithUser() {
    return this.options.browser.getState() === 'user_control'
  }

  #collectReport(
    task: QuestionSearchTask,
    workflow: WorkflowDefinition,
    { failedStep, stepResult }: WorkflowExecutionResult,
    error: string,
  ) {
    if (this.#isWithUser) return
    const { brandId, accountId, userDataDir, clientVersion } = this.options
    const { platformCode, questionId, questionContent } = task
    this.#reports.set(taskKeyOf(task), {
      workflowId: workflow.id,
      revision: typeof workflow.revision === 'number' ? workflow.revision : undefined,
      brandId,
      accountId,
      userDataDir,
      clientVersion,
      executionId: randomUUID(),
      platformCode,
      questionId,
      questionContent,
      failedStep,
      stepResult,
      error,
    })
  }

  async #picture(isReliable: boolean): Promise<Partial<TaskOutcome>> {
    if (this.signal.aborted || this.#isWithUser) return {}
    const { browser, userDataDir, accountId, brandId } = this.options
    try {
      const picture = captureFailure(browser, { userDataDir, accountId, brandId }, { brandId })
      // After an abort the page is no longer this batch's, so the clean-up cannot wait for the picture.
      const path = await untilAborted(picture, this.signal)
      return { screenshot_path: path, screenshot_reliable: isReliable }
    } catch (error) {
      this.log.warn('失败截图捕获失败:', error)
      return {}
    }
  }
}

/** Returns the platform's workflow with the question filled in. */
function readWorkflow({
  workflowJson,
  platformCode,
  questionId,
  questionContent,
  productId,
}: QuestionSearchTask) {
  if (!workflowJson) throw new Error(`未提供平台 [${platformCode}] 对应的浏览器自动化工作流定义`)
  return interpolateWorkflow(JSON.parse(workflowJson), {
    query: questionContent,
    question_id: questionId,
    ...(productId && { product_id: productId }),
  })
}

/** After an abort or a timeout, the page may no longer show the state in which the step failed. */
const isAbortError = (error: unknown) => /abort|timeout/i.test(failureText(error))
