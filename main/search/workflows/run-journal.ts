import type { WorkflowStep } from '../../../common/schemas/workflows'
import type { Track, TrackingEvent } from '../../../common/usage-events'
import { failureText } from '../blocking-failures'
import type { SearchBrowser } from '../search-browser'
import { findElement } from '../steps/find-element'
import { DiagnosticLog, isDiagnosticLogEnabled } from './diagnostic-log'
import type { RunState } from './run-state'
import type { RunOptions, StepFailure } from './workflow-executor'

/** One attempt to run a step. */
export interface Attempt {
  step: WorkflowStep
  /** The step's parameters with the placeholders filled in. */
  params: Record<string, any>
  startedAt: Date
}

export const stepsOnElements = new Set(['click', 'type', 'press_key'])

/** Records the outcome of each step in the run's log, in usage events and, if enabled, in the diagnostic log. */
export class RunJournal {
  readonly #diagnosticLog: DiagnosticLog | undefined

  constructor(
    private readonly state: RunState,
    private readonly browser: Pick<SearchBrowser, 'getStatus' | 'runScript'>,
    private readonly track: Track,
    private readonly options: RunOptions,
  ) {
    if (isDiagnosticLogEnabled()) this.#diagnosticLog = options.diagnosticLog ?? new DiagnosticLog()
  }

  resumed(stepId: string) {
    this.#track('browser_workflow_retry', { resume_from_step_id: stepId })
  }

  async succeeded(attempt: Attempt, isSelfHealed: boolean) {
    const name = nameOf(attempt.step)
    this.#log(attempt, true, isSelfHealed ? `步骤自愈成功: ${name}（后验条件已达成）` : `步骤完成: ${name}`)
    this.#trackOutcome(attempt, 'success')
    if (!this.#diagnosticLog) return
    const { snapshot } = this.state
    const found =
      snapshot && stepsOnElements.has(attempt.step.type) && findElement(snapshot, attempt.step.params)
    await this.#diagnosticLog.logSuccess({
      ...this.#contextOf(attempt),
      matchedElement: found ? found.element : undefined,
    })
  }

  /** With `isPageStuck` the page is not queried again. */
  async givenUp(attempt: Attempt, error: unknown, isPageStuck: boolean) {
    await this.#diagnosticLog?.logFailure({ ...this.#contextOf(attempt), error, isPageStuck })
    const text = failureText(error)
    const { skipOnFailure } = attempt.step
    if (skipOnFailure) this.#log(attempt, false, `步骤失败但已跳过: ${text}`)
    this.#trackOutcome(attempt, skipOnFailure ? 'skipped' : 'failure', text)
  }

  ended(attempt: Attempt, { error, screenshot_path, snapshot }: StepFailure) {
    this.#log(attempt, false, `步骤失败: ${error}`)
    this.#track('browser_workflow_step_error', {
      step_id: attempt.step.id,
      step_type: attempt.step.type,
      error_message: error,
      has_screenshot: screenshot_path !== undefined,
      has_fresh_snapshot: snapshot !== undefined,
    })
  }

  #log({ step, startedAt }: Attempt, success: boolean, message: string) {
    this.state.logs.push({ stepId: step.id, timestamp: startedAt.toISOString(), message, success })
  }

  #trackOutcome(attempt: Attempt, status: 'success' | 'skipped' | 'failure', error_message?: string) {
    const { id, type, label } = attempt.step
    this.#track('browser_workflow_step', {
      step_id: id,
      step_type: type,
      step_label: label,
      status,
      duration_ms: durationOf(attempt),
      url: this.#url(),
      error_message,
    })
  }

  #track(event: TrackingEvent, properties: Record<string, unknown>) {
    const { brandId, executionId } = this.options
    const { id } = this.state.workflow
    this.track(event, {
      brand_id: brandId || undefined,
      execution_id: executionId,
      workflow_id: id,
      ...properties,
    })
  }

  #url() {
    try {
      return this.browser.getStatus().url
    } catch {
      return undefined
    }
  }

  #contextOf(attempt: Attempt) {
    const { workflow, snapshot } = this.state
    const { browser } = this
    const { step } = attempt
    const platformCode = workflow.platform_code!
    return { platformCode, workflow, step, snapshot, browser, durationMs: durationOf(attempt) }
  }
}

const nameOf = ({ label, type }: WorkflowStep) => label || type
const durationOf = ({ startedAt }: Attempt) => Date.now() - startedAt.getTime()
