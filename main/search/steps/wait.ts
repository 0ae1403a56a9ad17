import { log } from '../../base/log'
import { quotingError } from '../blocking-failures'
import type { RunState, StepHandler } from '../workflows/run-state'
import { type StepBrowser, takenOver } from '../workflows/step-attempt'
import { waitForContentStable } from './content-stable'
import { throwIfAnomalous } from './step-checks'

const DEFAULT_TIMEOUT_MS = 10_000
const STABLE_TIMEOUT_MS = 120_000
const STABLE_SECONDS = 10
const MOST_CONTINUATIONS = 5
const SLEEP_BOUNDS_MS = { least: 1000, most: 60_000 }
/** Longer waits check the page at this interval. */
const CYCLE_MS = 3000
const ONE_ATTEMPT_BELOW_MS = 5000

export const wait: StepHandler = async ({ params }, state, browser) => {
  assertBrowserNotTakenOver(browser)
  const { condition, value, timeout = DEFAULT_TIMEOUT_MS } = params
  switch (condition) {
    case 'stable':
      return waitForAnswer(params, state, browser)
    case 'time':
      return sleep(timeout, browser)
    case 'networkidle': {
      const { success, error } = await browser.agentWait(condition, undefined, timeout)
      if (!success) log.warn('[wait] The network did not fall quiet, going on:', error)
      return
    }
    default:
      if (
        await (timeout < ONE_ATTEMPT_BELOW_MS ? waitOnce : waitInCycles)(
          condition,
          value,
          timeout,
          state,
          browser,
        )
      )
        return
      throw quotingError`等待超时（${timeout}ms）: condition=${condition}, value=${value}`
  }
}

function assertBrowserNotTakenOver(browser: Pick<StepBrowser, 'getState'>) {
  if (browser.getState() === 'user_control') throw takenOver()
}

async function waitForAnswer(params: Record<string, any>, state: RunState, browser: StepBrowser) {
  const { value = '', stableDuration = STABLE_SECONDS, timeout = STABLE_TIMEOUT_MS } = params
  const earlier = state.earlier?.[value]
  try {
    for (let part = 0; part <= MOST_CONTINUATIONS; part++) {
      while (!(await waitForContentStable(browser, value, stableDuration, timeout, earlier))) {
        log.info('[wait] The answer is still being written')
        browser.restartTimeLimit()
      }
      if (!(await browser.runScript('continue-answer', { selector: value }))) break
    }
  } catch (error) {
    await throwIfAnomalous(browser, state)
    throw error
  }
  // From now on, a click can no longer stop the answer.
  return { draft: undefined }
}

async function sleep(timeout: number, browser: StepBrowser) {
  const { least, most } = SLEEP_BOUNDS_MS
  if (timeout > most) log.warn(`[wait] ${timeout} ms are too long, sleeping ${most}`)
  await browser.agentWait('time', undefined, Math.min(Math.max(timeout, least), most))
}

type Wait = (
  condition: string,
  value: string,
  timeout: number,
  state: RunState,
  browser: StepBrowser,
) => Promise<boolean>

const isMet = async (browser: StepBrowser, condition: string, value: string, timeout: number) => {
  try {
    return (await browser.agentWait(condition, value, timeout)).success
  } catch {
    return false
  }
}

const waitOnce: Wait = async (condition, value, timeout, state, browser) => {
  if (await isMet(browser, condition, value, timeout)) return true
  await throwIfAnomalous(browser, state)
  return false
}

const waitInCycles: Wait = async (condition, value, timeout, state, browser) => {
  const deadline = performance.now() + timeout
  while (true) {
    assertBrowserNotTakenOver(browser)
    await throwIfAnomalous(browser, state)
    const cycleEnd = Math.min(performance.now() + CYCLE_MS, deadline)
    if (performance.now() >= deadline) break
    if (await isMet(browser, condition, value, cycleEnd - performance.now())) return true
    await browser.delay(Math.max(cycleEnd - performance.now(), 0))
  }
  const outline = await browser.runScript('page-outline').catch(() => undefined)
  if (outline) log.warn('[wait] Gave up on:', outline.url, outline.title, outline.text)
  return false
}
