import type { TriggerSource } from '../../common/agent/protocol'
import { AppError } from '../../common/app-error'
import type { BrowserState } from '../../common/browser-status'
import { within } from '../../common/within'
import { log } from '../base/log'
import type { BrowserHost } from './browser-host'

export type { TriggerSource }

const BROWSER_OPEN_TIMEOUT_MS = 15_000
export const BROWSER_USER_CONTROL_WAIT_MS = 120_000

type WatchedBrowser = Pick<BrowserHost, 'getState' | 'on' | 'off'>

/** Resolves when automation may use the page. Only a scheduled run waits for the user to hand it back. */
export async function ensureBrowserReady(
  browser: WatchedBrowser,
  triggerSource?: TriggerSource,
  signal?: AbortSignal,
): Promise<void> {
  await waitWhileOpening(browser, signal)
  if (browser.getState() !== 'user_control') return
  if (triggerSource !== 'cron_job') throw new AppError('validation', '用户正在接管浏览器，无法执行后台任务')
  await waitForHandBack(browser, signal)
}

export async function waitWhileOpening(browser: WatchedBrowser, signal?: AbortSignal) {
  if (browser.getState() !== 'opening') return
  log.info('[BrowserReadiness] The page is still loading')
  const waitMs = BROWSER_OPEN_TIMEOUT_MS
  await waitForState(
    browser,
    ['agent_control', 'user_control', 'idle'],
    waitMs,
    new AppError('timeout', '等待浏览器加载超时', { timeoutMs: waitMs }),
    signal,
  )
}

export async function waitForHandBack(
  browser: WatchedBrowser,
  signal?: AbortSignal,
  waitMs = BROWSER_USER_CONTROL_WAIT_MS,
) {
  if (browser.getState() !== 'user_control') return
  log.info('[BrowserReadiness] The user holds the page, waiting for the hand-back')
  await waitForState(
    browser,
    ['agent_control', 'idle'],
    waitMs,
    new AppError('browser_user_control_timeout', '等待用户交还浏览器超时', { waitMs }),
    signal,
  )
}

async function waitForState(
  browser: WatchedBrowser,
  targets: readonly BrowserState[],
  timeoutMs: number,
  timeoutError: Error,
  signal?: AbortSignal,
): Promise<void> {
  if (targets.includes(browser.getState())) return
  let stopListening = () => {}
  const reached = new Promise<void>((resolve, reject) => {
    const onState = (state: BrowserState) => targets.includes(state) && resolve()
    const onAbort = () => reject(signal!.reason)
    browser.on('stateChanged', onState)
    signal?.addEventListener('abort', onAbort)
    if (signal?.aborted) onAbort()
    stopListening = () => {
      browser.off('stateChanged', onState)
      signal?.removeEventListener('abort', onAbort)
    }
  })
  try {
    await within(timeoutMs, reached, () => timeoutError)
  } finally {
    stopListening()
  }
}
