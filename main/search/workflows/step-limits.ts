import { AppError } from '../../../common/app-error'
import type { WorkflowStep } from '../../../common/schemas/workflows'
import { failureText } from '../blocking-failures'

const USUAL_LIMIT_MS = 60_000
/** A long answer can take minutes to finish. */
const STABLE_LIMIT_MS = 120_000
const ALLOWANCE_MS = 15_000

/** Returns whether the step waits until the platform has finished its answer. */
export const waitsForAnswer = ({ type, params, condition }: WorkflowStep) =>
  type === 'wait' && [params?.condition, condition].includes('stable')

/**
 * Returns a step's time limit; steps that wait for the user have none. `params` must have its placeholders filled in.
 */
export function timeLimitOf(step: WorkflowStep, params: Record<string, any>): number | undefined {
  if (step.type === 'takeover') return undefined
  const timeout = params.timeout ?? step.timeout
  const base =
    typeof timeout === 'number' && timeout > 0
      ? timeout
      : waitsForAnswer(step)
        ? STABLE_LIMIT_MS
        : USUAL_LIMIT_MS
  return base + ALLOWANCE_MS
}

export const stepTimeout = ({ id, type }: WorkflowStep, limitMs: number) =>
  new AppError('timeout', `单步执行超时（${limitMs / 1000}s）: ${id} (${type})`)

/** Returns how often a failed step is retried. */
export function retryBudgetOf({ retryCount, params }: WorkflowStep): number {
  const budget = retryCount ?? params.retryCount
  return typeof budget === 'number' && budget > 0 ? budget : 0
}

/** Returns whether the error means that further queries to the page would hang too. */
export const isPageStuck = (error: unknown) =>
  error instanceof AppError && error.code === 'timeout' && /CDP|单步执行超时/.test(failureText(error))
