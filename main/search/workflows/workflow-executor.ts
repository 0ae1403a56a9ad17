import type { WorkflowDefinition, WorkflowStep } from '../../../common/schemas/workflows'
import type { Track } from '../../../common/usage-events'
import { log } from '../../base/log'
import type { PageSnapshot } from '../../browser-scripts/snapshot'
import { type BlockingCategory, failureText } from '../blocking-failures'
import type { SearchBrowser } from '../search-browser'
import type { TimeLimit } from '../time-limit'
import type { DiagnosticLog } from './diagnostic-log'
import type { RunState } from './run-state'
import { WorkflowRun } from './workflow-run'

export interface ExecutorOptions {
  browserHost: SearchBrowser
  /** Whose folder gets the pictures of failures. */
  accountId: string
  userDataDir: string
  track: Track
}

export interface RunOptions {
  signal?: AbortSignal
  platformCode?: string
  brandId?: string
  /** Names the run in usage events and picture files. */
  executionId?: string
  /** Laid over the data that the workflow begins with. */
  inputVariables?: Record<string, unknown>
  resumeFromStepId?: string
  /** A batch keeps one for all its runs. */
  diagnosticLog?: DiagnosticLog
  /** Left out where a failure's text is judged: it may speak of captchas itself. */
  question?: string
  /** The caller's own limit; it stands still while the user signs in. */
  limit?: TimeLimit
}

export interface WorkflowExecutionResult {
  success: boolean
  finalState: RunState
  durationMs: number
  error?: string
  /** Why a second try would be of no use. */
  blockingCategory?: BlockingCategory | null
  /** As the workflow has it, its placeholders not filled in. */
  failedStep?: WorkflowStep
  stepResult?: StepFailure
}

export interface StepFailure {
  stepId: string
  status: 'failed'
  /** Of the last attempt. */
  startedAt: string
  error: string
  snapshot?: PageSnapshot
  /** As the agent sees it: "/screenshots/…". */
  screenshot_path?: string
}

/** Runs workflows step by step on the embedded page. Callers see to it that no other run uses the page. */
export class WorkflowExecutor {
  constructor(private readonly options: ExecutorOptions) {}

  /** Fails only when the step to resume from doesn't exist; everything else is in the result. */
  async execute(workflow: WorkflowDefinition, options: RunOptions = {}): Promise<WorkflowExecutionResult> {
    const startedAt = Date.now()
    const run = new WorkflowRun(workflow, this.options, options)
    const first = run.firstStep()
    const result = (success: boolean) => ({
      success,
      finalState: run.state,
      durationMs: Date.now() - startedAt,
    })
    try {
      await run.run(first)
      log.info(`[WorkflowExecutor] Finished in ${Date.now() - startedAt} ms: ${workflow.name}`)
      return result(true)
    } catch (error) {
      const text = failureText(error)
      log.error(`[WorkflowExecutor] Run ended: ${workflow.name}:`, text)
      return { ...result(false), error: text, blockingCategory: run.blockingCategory(error), ...run.failure }
    }
  }
}
