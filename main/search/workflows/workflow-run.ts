import { setTimeout as delay, setImmediate as nextTurn } from 'node:timers/promises'
import { AppError } from '../../../common/app-error'
import type { WorkflowDefinition, WorkflowStep } from '../../../common/schemas/workflows'
import { untilAborted } from '../../../common/until-aborted'
import { within } from '../../../common/within'
import { log } from '../../base/log'
import { anomalyError, detectPageAnomaly } from '../anomalies'
import { classifyBlockingAnomaly, failureText, quotingError } from '../blocking-failures'
import { captureFailure } from '../failure-pictures'
import { resolvePlatformCode } from '../platform-code'
import type { SearchBrowser } from '../search-browser'
import { hasPostCondition, verifyStepPostCondition } from '../steps/post-condition'
import { stepHandlers } from '../steps/step-handlers'
import { interpolateParams } from './interpolation'
import { type Attempt, RunJournal, stepsOnElements } from './run-journal'
import type { RunState } from './run-state'
import { attemptStep, failingAfter, takenOver } from './step-attempt'
import { isPageStuck, retryBudgetOf, stepTimeout, timeLimitOf } from './step-limits'
import type { ExecutorOptions, RunOptions, WorkflowExecutionResult } from './workflow-executor'

/** Ends workflows whose jumps form an endless loop. */
const MAX_STEPS = 10_000
const ANOMALY_PROBE_MS = 2000
const POST_CONDITION_MS = 300
const RETRY_PAUSE_MS = 300

const signsOfClosedPage = /browser_closed|target closed|debugger is not attached|object has been destroyed/i
const executionAborted = () => new AppError('aborted', 'Execution aborted')

/** One run of a workflow, from its first step until it finishes or fails. */
export class WorkflowRun {
  readonly state: RunState
  /** Set once a step has failed permanently. */
  failure: Pick<WorkflowExecutionResult, 'failedStep' | 'stepResult'> = {}

  readonly #steps: ReadonlyMap<string, WorkflowStep>
  readonly #retries = new Map<string, number>()
  readonly #signal: AbortSignal
  /** Unusable once the run has been aborted. */
  readonly #browser: SearchBrowser
  readonly #journal: RunJournal
  #wasOpen = false

  constructor(
    private readonly workflow: WorkflowDefinition,
    private readonly executor: ExecutorOptions,
    private readonly options: RunOptions,
  ) {
    const { initialState, steps, name, revision } = workflow
    const platformCode = resolvePlatformCode(workflow, options.platformCode)
    log.info(`[WorkflowExecutor] Starting ${name} on ${platformCode}, revision ${revision}`)
    this.state = {
      ...initialState,
      data: { ...initialState?.data, ...options.inputVariables },
      logs: [],
      workflow: { ...workflow, platform_code: platformCode },
      question: options.question,
    }
    this.#steps = new Map(steps.map(step => [step.id, step]))
    this.#signal = options.signal ?? new AbortController().signal
    this.#browser = failingAfter(this.#signal, executor.browserHost)
    this.#journal = new RunJournal(this.state, this.#browser, executor.track, options)
  }

  firstStep(): WorkflowStep | undefined {
    const { resumeFromStepId: id } = this.options
    if (id === undefined) return this.workflow.steps[0]
    const step = this.#steps.get(id)
    if (!step) throw new AppError('validation', `恢复步骤不存在: ${id}`)
    log.info('[WorkflowExecutor] Resuming from', id)
    this.#journal.resumed(id)
    return step
  }

  /** Resolves when no step is left. Throws if anything ends the run earlier. */
  async run(first: WorkflowStep | undefined) {
    if (this.#signal.aborted) throw executionAborted()
    try {
      await untilAborted(this.#follow(first), this.#signal)
    } catch (error) {
      throw this.#signal.aborted ? this.#abandonPage() : error
    }
  }

  blockingCategory(error: unknown) {
    return classifyBlockingAnomaly(error, this.options.question)
  }

  async #follow(first: WorkflowStep | undefined) {
    let step = first
    for (let count = 0; step; count++) {
      if (count === MAX_STEPS) throw new AppError('validation', `工作流超过 ${MAX_STEPS} 步仍未结束，已停止`)
      await nextTurn()
      step = await this.#visit(step)
    }
  }

  /** Attempts the step once and returns the step to run next, which may be the same one. */
  async #visit(step: WorkflowStep): Promise<WorkflowStep | undefined> {
    this.#requirePage()
    if (!Object.hasOwn(stepHandlers, step.type))
      throw new AppError('validation', `未知的步骤类型: ${step.type}`)
    if (!step.params) throw new AppError('validation', `步骤缺少 params: ${step.id}`)

    this.state.currentStepId = step.id
    const params = interpolateParams(step.params, this.state.data)
    const attempt = { step, params, startedAt: new Date() }
    try {
      const fields = await this.#attempt(attempt)
      Object.assign(this.state, fields)
      return await this.#advanceStepSuccess(attempt, fields?.nextStepId)
    } catch (error) {
      return this.#recover(attempt, error)
    }
  }

  #requirePage() {
    if (this.#browser.getState() === 'user_control') throw takenOver()
    if (this.#isClosed()) throw new AppError('browser_closed', '浏览器已关闭，工作流执行中止')
  }

  /** Returns whether the page was open during the run and has since been closed. */
  #isClosed() {
    const isOpen = this.#browser.getState() !== 'idle'
    this.#wasOpen ||= isOpen
    return this.#wasOpen && !isOpen
  }

  #attempt({ step, params }: Attempt) {
    const limitMs = timeLimitOf(step, params)
    return attemptStep(browser => stepHandlers[step.type]({ ...step, params }, this.state, browser), {
      browser: this.executor.browserHost,
      signal: this.#signal,
      limitMs,
      timeoutError: () => stepTimeout(step, limitMs!),
      runLimit: this.options.limit,
    })
  }

  /** Records the step as successful, even if only its post-condition showed that, and returns the next step. */
  async #advanceStepSuccess(attempt: Attempt, jumpTo?: string, isSelfHealed = false) {
    const { step } = attempt
    this.#isClosed()
    await this.#journal.succeeded(attempt, isSelfHealed)
    if (isSelfHealed) await this.#refreshSnapshot()

    const next = jumpTo || step.nextStep
    const target = next ? this.#steps.get(next) : this.#stepAfter(step)
    if (next && !target) throw quotingError`跳转目标步骤不存在: ${next}`
    if (next) log.info(`[WorkflowExecutor] ${step.id} → ${next}`)
    // A failed jump counts as a failure of the step, so the retries are reset only now.
    this.#retries.delete(step.id)
    return target
  }

  #stepAfter({ id }: WorkflowStep): WorkflowStep | undefined {
    const { steps } = this.workflow
    return steps[steps.findIndex(step => step.id === id) + 1]
  }

  /** Decides whether a failed attempt ends the run, is retried or is skipped. */
  async #recover(attempt: Attempt, failure: unknown): Promise<WorkflowStep | undefined> {
    const { step, params } = attempt
    if (this.#hasLostPage(failure)) throw this.#abandonPage()
    if (this.#browser.getState() === 'user_control') throw takenOver()
    // Repeating or skipping the step would accept the incomplete answer.
    if (failure instanceof AppError && failure.code === 'answer_incomplete') throw failure

    const error = this.blockingCategory(failure) ? failure : await this.#explain(failure)
    const retries = this.#retries.get(step.id) ?? 0
    const budget = retryBudgetOf(step)
    if (this.blockingCategory(error) || retries >= budget) return this.#giveUp(attempt, error)

    if (hasPostCondition(params) && (await verifyStepPostCondition(this.#browser, params, POST_CONDITION_MS)))
      return this.#advanceStepSuccess(attempt, undefined, true)

    this.#retries.set(step.id, retries + 1)
    log.warn(`[WorkflowExecutor] ${step.id}, retry ${retries + 1} of ${budget}:`, failureText(error))
    await delay(RETRY_PAUSE_MS)
    if (stepsOnElements.has(step.type) || step.type === 'scroll') await this.#refreshSnapshot()
    return step
  }

  #hasLostPage(failure: unknown) {
    const wasAborted = failure instanceof AppError && failure.code === 'aborted'
    return wasAborted || this.#isClosed() || signsOfClosedPage.test(failureText(failure))
  }

  #abandonPage() {
    log.info('[WorkflowExecutor] The run was aborted or its page closed:', this.workflow.name)
    this.executor.browserHost.stop()
    return executionAborted()
  }

  /** Prefers an anomaly that blocks the page to the step's own error, since it explains more. */
  async #explain(failure: unknown): Promise<unknown> {
    const probe = detectPageAnomaly(this.#browser, this.state)
    const kind = await within(ANOMALY_PROBE_MS, probe, () => new Error('No answer')).catch(() => null)
    if (!kind) return failure
    log.warn(`[WorkflowExecutor] The page shows ${kind}`)
    return anomalyError(kind)
  }

  async #giveUp(attempt: Attempt, error: unknown): Promise<WorkflowStep | undefined> {
    const { step, startedAt } = attempt
    const isStuck = isPageStuck(error)
    const text = failureText(error)
    await this.#journal.givenUp(attempt, error, isStuck)
    if (step.skipOnFailure) {
      log.warn(`[WorkflowExecutor] ${step.id} is skipped:`, text)
      return this.#stepAfter(step)
    }

    // The run ends here, and its reason must not be replaced by a timeout while the page is recorded.
    this.options.limit?.stop()
    if (isStuck) log.warn('[WorkflowExecutor] No picture and no snapshot of a page that does not answer')
    const screenshot_path = isStuck ? undefined : await this.#captureFailure(step)
    if (!isStuck) await this.#refreshSnapshot()
    const stepResult = {
      stepId: step.id,
      status: 'failed' as const,
      startedAt: startedAt.toISOString(),
      error: text,
      snapshot: this.state.snapshot,
      screenshot_path,
    }
    this.#journal.ended(attempt, stepResult)
    this.failure = { failedStep: step, stepResult }
    this.state.error = text
    throw error
  }

  async #captureFailure({ id }: WorkflowStep) {
    const { userDataDir, accountId } = this.executor
    const { brandId = 'unknown', executionId } = this.options
    try {
      const names = { executionId, stepId: id }
      return await captureFailure(this.#browser, { userDataDir, accountId, brandId }, names)
    } catch (error) {
      log.error('[WorkflowExecutor] No picture of the failure:', error)
    }
  }

  /** Keeps the previous snapshot if a new one cannot be taken. */
  async #refreshSnapshot() {
    try {
      this.state.snapshot = await this.#browser.agentSnapshot()
    } catch (error) {
      log.warn('[WorkflowExecutor] No new snapshot:', error)
    }
  }
}
