import { log } from '../../base/log'
import { evaluateExpression, readStatePath } from '../workflows/expression'
import type { StepHandler } from '../workflows/run-state'

/** Stores what an expression over the run's state gives. */
export const transform: StepHandler = ({ params: { expression, outputKey } }, state) => {
  log.info('[transform]', expression)
  return { data: { ...state.data, [outputKey]: evaluateExpression(expression, state) } }
}

/** Stores a value as it stands, or the one found under a path such as "{{data.answer}}". */
export const store: StepHandler = ({ params: { key, value } }, state) => {
  log.info('[store]', key)
  const path = typeof value === 'string' ? /^\{\{(.*)\}\}$/s.exec(value)?.[1] : undefined
  const stored = path === undefined ? value : readStatePath(path.trim(), state)
  return { data: { ...state.data, [key]: stored } }
}

/** Goes on with one of two steps; without a step for the outcome the run takes its usual way. */
export const condition: StepHandler = ({ params: { expression, thenStep, elseStep } }, state) => {
  const value = evaluateExpression(expression, state)
  const nextStepId = value ? thenStep : elseStep
  log.info(`[condition] ${expression}:`, value, nextStepId ? `→ ${nextStepId}` : '(no jump)')
  return { nextStepId }
}
