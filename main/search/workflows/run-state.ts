import type { ViewportSize } from '../../../common/browser-status'
import type { StepLogEntry } from '../../../common/platform-search'
import type { WorkflowDefinition, WorkflowStep } from '../../../common/schemas/workflows'
import type { TakeoverResult } from '../../browser/takeover-request'
import type { PageSnapshot } from '../../browser-scripts/snapshot'
import type { StepBrowser } from './step-attempt'

/** What a run knows so far. Each step's result is laid over it. */
export interface RunState {
  /** Variables, and what the steps have extracted. */
  data: Record<string, unknown>
  logs: StepLogEntry[]
  workflow: WorkflowDefinition
  currentStepId?: string
  snapshot?: PageSnapshot
  viewportSize?: ViewportSize
  scrollPosition?: PageSnapshot['scrollPosition']
  url?: string
  title?: string
  extractedContent?: string
  takeoverResult?: TakeoverResult
  nextStepId?: string
  error?: string
  [field: string]: unknown
}

/** Carries out one step, its placeholders filled in. A `nextStepId` in the result names the step to go on with. */
export type StepHandler = (
  step: WorkflowStep,
  state: RunState,
  browser: StepBrowser,
) => Partial<RunState> | undefined | void | Promise<Partial<RunState> | undefined | void>
