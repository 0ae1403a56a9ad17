import { log } from '../../base/log'
import { answerSelectorsOf } from '../anomalies'
import { classifyBlockingAnomaly } from '../blocking-failures'
import type { RunState, StepHandler } from '../workflows/run-state'
import type { StepBrowser } from '../workflows/step-attempt'

/**
 * Wraps a step that may send the question. Once the question has been sent, the step is done: repeating it could press
 * the button that stops the answer, and a slow platform shows only later what the step expects.
 */
export const untilSent =
  (handler: StepHandler): StepHandler =>
  async (step, state, browser) => {
    if (await isQuestionSent(step.id, state, browser)) return
    try {
      return await handler(step, state, browser)
    } catch (error) {
      if (classifyBlockingAnomaly(error, state.question)) throw error
      if (!(await isQuestionSent(step.id, state, browser))) throw error
      log.info('[sending] The question has been sent:', step.id)
    }
  }

/**
 * Returns whether the question has been sent since this step, or another one with the same snapshot, tried to. What the
 * page shows is noted only before the first try, because some pages go on showing the question in a field.
 */
async function isQuestionSent(stepId: string, state: RunState, browser: StepBrowser) {
  const { question = '', workflow, snapshot, draft } = state
  if (!draft) return false
  const answerSelectors = answerSelectorsOf(workflow)
  const { isTyped, texts } = await browser.runScript('draft', { question, answerSelectors })
  const { attempt } = draft
  if (!isTyped) return attempt !== undefined && (attempt.stepId === stepId || attempt.snapshot === snapshot)
  if (!attempt) {
    await browser.expectAnswer()
    state.earlier = texts
  }
  draft.attempt = { stepId, snapshot }
  return false
}
