import type { ViewportSize } from '../../../common/browser-status'
import type { StepLogEntry } from '../../../common/platform-search'
import type { WorkflowDefinition, WorkflowStep } from '../../../common/schemas/workflows'
import type { TakeoverResult } from '../../browser/takeover-request'
import type { PageSnapshot } from '../../browser-scripts/snapshot'
import type { StepBrowser } from './step-attempt'

/** The current state of a run. Each step's result is merged into it. */
export interface RunState {
  /** The variables and the data that the steps have extracted. */
  data: Record<string, unknown>
  logs: StepLogEntry[]
  workflow: WorkflowDefinition
  question?: string
  currentStepId?: string
  snapshot?: PageSnapshot
  viewportSize?: ViewportSize
  scrollPosition?: PageSnapshot['scrollPosition']
  url?: string
  title?: string
  extractedContent?: string
  takeoverResult?: TakeoverResult
  nextStepId?: string
  /** Set from typing the question until its answer is complete, with the latest step that may have sent it. */
  draft?: { attempt?: { stepId: string; snapshot?: PageSnapshot } }
  /** The texts that the answer's selectors matched before the question was sent. */
  earlier?: Record<string, string[]>
  error?: string
  [field: string]: unknown
}

/** Runs one step whose placeholders are filled in. A `nextStepId` in the result selects the next step. */
export type StepHandler = (
  step: WorkflowStep,
  state: RunState,
  browser: StepBrowser,
) => Partial<RunState> | undefined | void | Promise<Partial<RunState> | undefined | void>
