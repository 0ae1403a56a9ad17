import { log } from '../../base/log'
import { evaluateExpression, readStatePath } from '../workflows/expression'
import type { StepHandler } from '../workflows/run-state'

/** Evaluates an expression against the run's state and stores the result. */
export const transform: StepHandler = ({ params: { expression, outputKey } }, state) => {
  log.info('[transform]', expression)
  return { data: { ...state.data, [outputKey]: evaluateExpression(expression, state) } }
}

/** Stores a literal value, or the value found under a path such as "{{data.answer}}". */
export const store: StepHandler = ({ params: { key, value } }, state) => {
  log.info('[store]', key)
  const path = typeof value === 'string' ? /^\{\{(.*)\}\}$/s.exec(value)?.[1] : undefined
  const stored = path === undefined ? value : readStatePath(path.trim(), state)
  return { data: { ...state.data, [key]: stored } }
}

/** Branches to one of two steps. If no step is given for the outcome, the run continues normally. */
export const condition: StepHandler = ({ params: { expression, thenStep, elseStep } }, state) => {
  const value = evaluateExpression(expression, state)
  const nextStepId = value ? thenStep : elseStep
  log.info(`[condition] ${expression}:`, value, nextStepId ? `→ ${nextStepId}` : '(no jump)')
  return { nextStepId }
}
