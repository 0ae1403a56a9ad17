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
  /** The account whose folder receives the failure screenshots. */
  accountId: string
  userDataDir: string
  track: Track
}

export interface RunOptions {
  signal?: AbortSignal
  platformCode?: string
  brandId?: string
  /** Identifies the run in usage events and screenshot file names. */
  executionId?: string
  /** Merged into the workflow's initial data. */
  inputVariables?: Record<string, unknown>
  resumeFromStepId?: string
  /** A batch shares one log between all its runs. */
  diagnosticLog?: DiagnosticLog
  /** Removed from a failure's text before classification, because the question may mention captchas itself. */
  question?: string
  /** The caller's time limit. It is paused while the user signs in. */
  limit?: TimeLimit
}

export interface WorkflowExecutionResult {
  success: boolean
  finalState: RunState
  durationMs: number
  error?: string
  /** The reason why a retry would not help. */
  blockingCategory?: BlockingCategory | null
  /** The failed step as defined in the workflow, with its placeholders unfilled. */
  failedStep?: WorkflowStep
  stepResult?: StepFailure
}

export interface StepFailure {
  stepId: string
  status: 'failed'
  /** The start time of the last attempt. */
  startedAt: string
  error: string
  snapshot?: PageSnapshot
  /** The path in the agent's file system: "/screenshots/…". */
  screenshot_path?: string
}

/** Runs workflows step by step on the embedded page. Callers must ensure that no other run is using the page. */
export class WorkflowExecutor {
  constructor(private readonly options: ExecutorOptions) {}

  /** Throws only when the step to resume from does not exist. All other failures are reported in the result. */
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
