import { log } from '../../base/log'
import { quotingError } from '../blocking-failures'
import { isNoAnswer } from '../platform-notices'
import type { StepHandler } from '../workflows/run-state'
import { extractReferences } from './references'
import { throwIfAnomalous } from './step-checks'

const LEAST_WIDTH = 320
const LEAST_HEIGHT = 240
const AFTER_RESIZE_MS = 500
const LOGGED_TEXT = 300

export const snapshot: StepHandler = async (_, state, browser) => {
  const snapshot = await browser.agentSnapshot()
  log.info(`[snapshot] ${snapshot.interactiveElements.length} elements`)
  await browser.runScript('page-outline').then(
    outline => log.info('[snapshot] Page:', outline),
    error => log.debug('[snapshot] The page could not be described:', error),
  )
  await throwIfAnomalous(browser, state)
  const { viewportSize, scrollPosition } = snapshot
  return { snapshot, viewportSize, scrollPosition }
}

export const scroll: StepHandler = async ({ params: { direction = 'down', amount } }, _, browser) => {
  const reply = await browser.agentScroll(direction === 'down' ? 'down' : 'up', amount)
  log.info('[scroll]', JSON.stringify(reply))
}

export const resize: StepHandler = async ({ params: { width, height } }, _, browser) => {
  if (!(width >= LEAST_WIDTH))
    throw quotingError`resize 步骤参数不合法: width=${width}（要求 width >= ${LEAST_WIDTH}）`
  if ((height ?? LEAST_HEIGHT) < LEAST_HEIGHT)
    throw quotingError`resize 步骤参数不合法: height=${height}（要求 height >= ${LEAST_HEIGHT} 或省略）`
  if (browser.getState() === 'idle') await browser.ensureOpen('about:blank')
  await browser.setViewportOverride(width, height ?? undefined)
  // Give the page time to lay itself out again.
  await browser.delay(AFTER_RESIZE_MS)
  return { viewportSize: { width, height: height ?? 0 } }
}

export const extract: StepHandler = async ({ params }, state, browser) => {
  const { data, earlier } = state
  const { extractType, selector, preprocess, extractFields, expandSelectors, expandTexts } = params
  const key = params.storeKey || 'extractedContent'
  if (extractType === 'references') {
    const references = await extractReferences(browser, {
      selector: selector ?? 'body',
      earlier,
      extractFields,
      expandSelectors: Array.isArray(expandSelectors) ? expandSelectors : undefined,
      expandTexts: Array.isArray(expandTexts) ? expandTexts : undefined,
    })
    log.info(`[extract] ${references.length} references as ${key}`)
    return { data: { ...data, [key]: references } }
  }
  if (Array.isArray(selector))
    throw quotingError`extract 步骤的 selector 数组仅支持 references 模式；markdown/html 模式请使用字符串选择器`
  const { html, markdown } = await browser.agentExtract(selector, preprocess, earlier?.[selector])
  const content = extractType === 'html' ? html : markdown
  log.info(`[extract] ${content.length} characters as ${key}:`, content.slice(0, LOGGED_TEXT))
  // A login dialog or a captcha may have appeared in the middle. After a whole answer they don't matter.
  if (key === 'answer' && isNoAnswer(content)) await throwIfAnomalous(browser, state)
  return { extractedContent: content, data: { ...data, [key]: content } }
}

export const takeover: StepHandler = async ({ params }, _, browser) => {
  const takeoverResult = await browser.requestTakeover(params.reason)
  return { takeoverResult, url: takeoverResult.currentUrl, title: takeoverResult.currentTitle }
}
