import { setTimeout as delay } from 'node:timers/promises'
import { within } from '../../common/within'
import { log } from '../base/log'
import type { EmbeddedPage } from './embedded-page'

export type TypeMode = 'replace' | 'insert'

export interface TypeResult {
  mode: TypeMode
  /** True when the old content could not be selected in time, so the text was inserted without replacing it. */
  replaceDegraded: boolean
  /** How the old content was selected: with the select-all key or through the field's own API. */
  replaceFallback: 'none' | 'cdp' | 'js'
}

type Clearing = Omit<TypeResult, 'mode'>

const TYPE_CLEAR_TIMEOUT_MS = 2000
const TYPE_SELECT_SETTLE_MS = 30
const CDP_MODIFIER_CTRL = 2
const CDP_MODIFIER_META = 4

const nothingToClear: Clearing = { replaceDegraded: false, replaceFallback: 'none' }
const givenUp: Clearing = { replaceDegraded: true, replaceFallback: 'none' }
const PREFIX = '[BrowserHost] agentType replace 前置清空'

/** Selects the focused field's content so that typing replaces it. It never throws and stops at a deadline. */
export async function selectOldText(page: EmbeddedPage): Promise<Clearing> {
  const deadline = performance.now() + TYPE_CLEAR_TIMEOUT_MS
  const timeout = new Error('timeout')
  try {
    return await within(TYPE_CLEAR_TIMEOUT_MS, selectInStages(page, deadline), () => timeout)
  } catch (error) {
    if (error === timeout) log.warn(`${PREFIX}超时（${TYPE_CLEAR_TIMEOUT_MS}ms），降级为插入语义`)
    else log.warn(`${PREFIX}失败，降级为插入语义:`, error)
    return givenUp
  }
}

/** Selects nothing after the deadline, because the new text is being typed by then. */
async function selectInStages(page: EmbeddedPage, deadline: number): Promise<Clearing> {
  const read = (select: boolean) => page.run('field-selection', { select })
  const isLate = () => performance.now() >= deadline

  const { editable, hasContent, isNativeInput } = await read(false)
  if (!editable || !hasContent) return nothingToClear

  if (isLate()) return givenUp
  await pressSelectAll(page)
  await delay(TYPE_SELECT_SETTLE_MS)
  if ((await read(false)).selectedAll) return { replaceDegraded: false, replaceFallback: 'cdp' }

  if (isLate()) return givenUp
  if (isNativeInput && (await read(true)).selectedAll)
    return { replaceDegraded: false, replaceFallback: 'js' }
  log.warn(`${PREFIX}未生效（isNativeInput=${isNativeInput}），降级为插入语义`)
  return givenUp
}

/**
 * Sends select-all as an editing command, because on macOS the system menu would intercept the key. It omits the
 * native key code, which would make an unhandled key trigger a menu shortcut.
 */
async function pressSelectAll(page: EmbeddedPage) {
  const key = {
    key: 'a',
    code: 'KeyA',
    windowsVirtualKeyCode: 65,
    modifiers: process.platform === 'darwin' ? CDP_MODIFIER_META : CDP_MODIFIER_CTRL,
  }
  await page.sendCdpCommand('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key, commands: ['selectAll'] })
  await page.sendCdpCommand('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
}
