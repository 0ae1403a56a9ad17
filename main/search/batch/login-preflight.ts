import { AppError } from '../../../common/app-error'
import type { BrowserState } from '../../../common/browser-status'
import { parseJson } from '../../../common/parse-json'
import type { WorkflowDefinition } from '../../../common/schemas/workflows'
import { log } from '../../base/log'
import { waitForHandBack } from '../../browser/browser-readiness'
import { requestLogin } from '../login-request'
import type { SearchBrowser } from '../search-browser'
import { SUFFICIENT_CONFIDENCE } from '../steps/navigate'
import { failingAfter } from '../workflows/step-attempt'
import type { QuestionSearchTask } from './tasks'

const QUIET_NETWORK_MS = 5000

interface Platform {
  code: string
  name: string
  url: string
}

/** Lets the user sign in where necessary before the first question. Returns the platforms to skip. */
export async function preflightLoginCheck(
  tasks: readonly QuestionSearchTask[],
  browser: SearchBrowser,
  onPage: (check: () => Promise<boolean>) => Promise<boolean>,
  signal: AbortSignal,
): Promise<string[]> {
  const skipped: string[] = []
  for (const platform of platformsWithLogin(tasks))
    try {
      if (await onPage(() => isSignedInAfterHandBack(platform, browser, signal))) continue
      log.warn('[PlatformQuestionSearch] 接管后仍未登录，跳过该平台:', platform.name)
      skipped.push(platform.code)
    } catch (error) {
      if (signal.aborted) break
      log.error('[PlatformQuestionSearch] 前置检查异常:', platform.code, error)
      // Any other failure says nothing about the sign-in, and each task reports it by itself.
      if (isClosed(error)) skipped.push(platform.code)
      // The user keeps the page, and the next check would wait for it, too.
      if (error instanceof AppError && error.code === 'browser_user_control_timeout') break
    }
  return skipped
}

function platformsWithLogin(tasks: readonly QuestionSearchTask[]): Iterable<Platform> {
  const platforms = new Map<string, Platform>()
  for (const { platformCode: code, platformName: name, workflowJson } of tasks) {
    if (!workflowJson || platforms.has(code)) continue
    const { targetUrl: url, requireLogin } = parse(workflowJson)
    if (url && requireLogin) platforms.set(code, { code, name, url })
  }
  return platforms.values()
}

const parse = (json: string): Partial<WorkflowDefinition> => parseJson(json) ?? {}

/** A user who closes the page does not want to sign in. */
const isClosed = (error: unknown) => error instanceof AppError && error.code === 'browser_closed'

/** Checks again whenever the user took the page over in the middle of the check. */
async function isSignedInAfterHandBack(platform: Platform, browser: SearchBrowser, signal: AbortSignal) {
  for (;;) {
    await waitForHandBack(browser, signal)
    let wasTakenOver = false
    const onState = (state: BrowserState) => {
      wasTakenOver ||= state === 'user_control'
    }
    browser.on('stateChanged', onState)
    try {
      return await isSignedIn(platform, failingAfter(signal, browser), signal)
    } catch (error) {
      if (signal.aborted || !wasTakenOver || isClosed(error)) throw error
    } finally {
      browser.off('stateChanged', onState)
    }
  }
}

async function isSignedIn({ code, name, url }: Platform, browser: SearchBrowser, signal: AbortSignal) {
  await browser.ensureOpen(url)
  await browser.agentWait('networkidle', undefined, QUIET_NETWORK_MS).catch(() => {})
  const before = await browser.getLoginState()
  log.info('[PlatformQuestionSearch] 前置登录态检查:', code, before)
  if (before.isLoggedIn && before.confidence >= SUFFICIENT_CONFIDENCE) return true

  signal.throwIfAborted()
  log.warn('[PlatformQuestionSearch] 平台未登录，请求用户接管:', name)
  const reason = `平台「${name}」未登录，请接管浏览器完成登录后交还控制权`
  if (!(await requestLogin(browser, reason, signal))) return false
  const after = await browser.getLoginState()
  log.info('[PlatformQuestionSearch] 接管后登录态:', code, after)
  return after.isLoggedIn
}
