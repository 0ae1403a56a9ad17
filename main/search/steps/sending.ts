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

/** Called when the question has been typed. What the page shows by now belongs to earlier parts of the conversation. */
export async function noteDraft(state: RunState, browser: StepBrowser) {
  await browser.expectAnswer()
  state.earlier = (await readDraft(state, browser)).texts
  state.draft = {}
}

/** Returns whether the question has been sent since this step, or another one with the same snapshot, tried to. */
async function isQuestionSent(stepId: string, state: RunState, browser: StepBrowser) {
  const { snapshot, draft } = state
  if (!draft) return false
  const { isTyped, texts } = await readDraft(state, browser)
  const { attempt } = draft
  if (!isTyped) return attempt !== undefined && (attempt.stepId === stepId || attempt.snapshot === snapshot)
  // Older answers may have loaded since the question was typed.
  if (!attempt) state.earlier = texts
  draft.attempt = { stepId, snapshot }
  return false
}

const readDraft = ({ question = '', workflow }: RunState, browser: StepBrowser) =>
  browser.runScript('draft', { question, answerSelectors: answerSelectorsOf(workflow) })
