import { sliceText } from '../../../common/slice-text'
import { log } from '../../base/log'
import { quotingError } from '../blocking-failures'
import type { StepHandler } from '../workflows/run-state'
import type { StepBrowser } from '../workflows/step-attempt'
import { findElement } from './find-element'
import { selectorText } from './post-condition'
import { noteDraft, untilSent } from './sending'
import { describePostCondition, requirePostCondition } from './step-checks'

const READINESS_LIMIT_MS = 2000
const READINESS_PAUSE_MS = 100
const AFTER_TYPING_MS = 150
const QUOTED_PAGE_TEXT = 300

export const click = untilSent(async (step, state, browser) => {
  const { params } = step
  if (!state.snapshot) throw quotingError`click 步骤需要先执行 snapshot`
  // Ignore the placeholder locator, which is only for fields to type into.
  const found = findElement(state.snapshot, { ...params, placeholder: undefined })
  if (!found) {
    const pageText = sliceText(state.snapshot.visibleText, 0, QUOTED_PAGE_TEXT)
    throw quotingError`click 步骤未找到元素: ${JSON.stringify(params)}。页面可见文本摘要: "${pageText}"`
  }
  await waitUntilReady(browser, found.ref)
  await browser.agentClick(found.ref)
  const expected = selectorText(params) || params.verifyTextContains
  await requirePostCondition(
    step,
    state,
    browser,
    () =>
      quotingError`click 步骤点击后验证失败: 点击了元素 ref=${found.ref}，但页面中未出现预期元素 "${expected}"。可能原因：点击未生效（元素不可交互/被遮挡）、或点击后页面结构已变化`,
  )
})

/** A button may stay disabled until the page has processed the input. After the timeout the click is tried anyway. */
async function waitUntilReady(browser: StepBrowser, ref: string) {
  const deadline = performance.now() + READINESS_LIMIT_MS
  while (!(await browser.runScript('click-readiness', { ref }).catch(() => undefined))?.ready) {
    if (performance.now() >= deadline)
      return log.warn('[click] The element is still not ready, clicking anyway:', ref)
    await browser.delay(READINESS_PAUSE_MS)
  }
}

export const type: StepHandler = async (step, state, browser) => {
  const { params } = step
  if (!state.snapshot) throw quotingError`type 步骤需要先执行 snapshot`
  const found = findElement(state.snapshot, params)
  if (!found) throw quotingError`type 步骤未找到元素: ${JSON.stringify(params)}`
  const mode = params.mode === 'insert' ? 'insert' : 'replace'
  const { replaceDegraded, replaceFallback } = await browser.agentType(found.ref, params.text, mode)
  if (replaceDegraded) log.warn('[type] The old text could not be cleared first:', replaceFallback)
  if (state.question) await noteDraft(state, browser)
  await browser.delay(AFTER_TYPING_MS)
  await requirePostCondition(
    step,
    state,
    browser,
    () =>
      quotingError`type 步骤输入后验证失败: 已向元素 ref=${found.ref} 输入文本，但页面未出现预期状态 (${describePostCondition(params)})。可能原因：输入未生效、编辑器未正确触发状态变更、或目标元素不可交互`,
  )
}

export const pressKey = untilSent(async (step, state, browser) => {
  const { key, ref, selector, textMatch, tag, role } = step.params
  const target =
    ref ||
    (state.snapshot && findElement(state.snapshot, { selector, textMatch, tag, role })?.ref) ||
    undefined
  await browser.agentPressKey(key, target)
  await requirePostCondition(
    step,
    state,
    browser,
    () =>
      quotingError`press_key 步骤按键后验证失败: 已向元素${target ? ` ref=${target}` : ''}发送按键 "${key}"，但页面未出现预期状态 (${describePostCondition(step.params)})。可能原因：按键未生效、编辑器未进入提交状态、或目标元素未聚焦`,
  )
})
