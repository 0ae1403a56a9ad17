import { AppError } from '../../../common/app-error'
import type { WorkflowStep } from '../../../common/schemas/workflows'
import { failureText } from '../blocking-failures'

const USUAL_LIMIT_MS = 60_000
/** Long answers take their time. */
const STABLE_LIMIT_MS = 120_000
const ALLOWANCE_MS = 15_000

/** How long a step may take; the user may take any time. `params` are those with the placeholders filled in. */
export function timeLimitOf(step: WorkflowStep, params: Record<string, any>): number | undefined {
  if (step.type === 'takeover') return undefined
  const waitsForAnswer = step.type === 'wait' && [step.params.condition, step.condition].includes('stable')
  const timeout = params.timeout ?? step.timeout
  const base =
    typeof timeout === 'number' && timeout > 0 ? timeout : waitsForAnswer ? STABLE_LIMIT_MS : USUAL_LIMIT_MS
  return base + ALLOWANCE_MS
}

export const stepTimeout = ({ id, type }: WorkflowStep, limitMs: number) =>
  new AppError('timeout', `单步执行超时（${limitMs / 1000}s）: ${id} (${type})`)

/** How often a failed step is run again. */
export function retryBudgetOf({ retryCount, params }: WorkflowStep): number {
  const budget = retryCount ?? params.retryCount
  return typeof budget === 'number' && budget > 0 ? budget : 0
}

/** Whoever asks the page again would be held up in the same way. */
export const isPageStuck = (error: unknown) =>
  error instanceof AppError && error.code === 'timeout' && /CDP|单步执行超时/.test(failureText(error))
