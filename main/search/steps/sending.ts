import { answerSelectorsOf } from '../anomalies'
import { quotingError } from '../blocking-failures'
import type { RunState, StepHandler } from '../workflows/run-state'
import type { StepBrowser } from '../workflows/step-attempt'
import { describePostCondition, requirePostCondition } from './step-checks'

/**
 * Wraps a step that may send the question, so that it does nothing once the question has been sent: the same button or
 * key may stop the answer by then.
 */
export const unlessSent =
  (handler: StepHandler): StepHandler =>
  async (step, state, browser) => {
    if (!(await isQuestionSent(step.id, state, browser))) return handler(step, state, browser)
    const expected = describePostCondition(step.params)
    await requirePostCondition(
      step,
      state,
      browser,
      () => quotingError`问题已发送，但页面未出现预期状态 (${expected})`,
    )
  }

/**
 * Returns whether the question has been sent since this step, or another one with the same snapshot, tried to. Until
 * then, notes what the page shows.
 */
async function isQuestionSent(stepId: string, state: RunState, browser: StepBrowser) {
  const { question, workflow, snapshot, draft } = state
  if (!question) return false
  const answerSelectors = answerSelectorsOf(workflow)
  const { isTyped, texts } = await browser.runScript('draft', { question, answerSelectors })
  if (!isTyped) return draft !== undefined && (draft.stepId === stepId || draft.snapshot === snapshot)
  await browser.expectAnswer()
  state.draft = { stepId, snapshot }
  state.earlier = texts
  return false
}
