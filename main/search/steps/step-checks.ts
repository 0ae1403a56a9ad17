import type { AppError } from '../../../common/app-error'
import type { WorkflowStep } from '../../../common/schemas/workflows'
import { anomalyError, detectPageAnomaly } from '../anomalies'
import type { RunState } from '../workflows/run-state'
import type { StepBrowser } from '../workflows/step-attempt'
import { hasPostCondition, type PostCondition, selectorText, verifyStepPostCondition } from './post-condition'

/** Throws if an anomaly blocks the page, since that explains more than the step's own error. */
export async function throwIfAnomalous(browser: StepBrowser, state: RunState) {
  const kind = await detectPageAnomaly(browser, state)
  if (kind) throw anomalyError(kind)
}

/** Throws unless the page meets the step's post-condition. */
export async function requirePostCondition(
  { params }: WorkflowStep,
  state: RunState,
  browser: StepBrowser,
  failure: () => AppError,
) {
  if (!hasPostCondition(params) || (await verifyStepPostCondition(browser, params))) return
  await throwIfAnomalous(browser, state)
  throw failure()
}

export function describePostCondition(condition: PostCondition) {
  const { verifyTextContains, verifyMode } = condition
  const selector = selectorText(condition)
  const parts = [
    selector && `verifySelector="${selector}"`,
    verifyTextContains && `verifyTextContains="${verifyTextContains}"`,
  ]
  return parts.filter(Boolean).join(verifyMode === 'any' ? ' 或 ' : ', ')
}
