import { readFile } from 'node:fs/promises'
import { effectiveWaitMs } from '../../../common/agent/browser-wait'
import type { ScreenshotReply } from '../../../common/agent/domain-methods'
import { errorMessage } from '../../../common/error-message'
import { sliceText } from '../../../common/slice-text'
import { untilAborted } from '../../../common/until-aborted'
import { getScreenshotDir } from '../../base/user-data'
import type { BrowserHost } from '../../browser/browser-host'
import { generateScreenshotPath, toVirtualPath } from '../../search/failure-pictures'
import type { Searches } from '../../search/searches'
import { type AccessRule, allowNavigation, allowScreenshot, requireOpenPage } from './browser-access'
import type { AuditLog, DomainContext, DomainHandlers } from './handlers'

const BROWSER_EVALUATE_RESULT_MAX_LENGTH = 20 * 1024
const DEFAULT_SCROLL_PIXELS = 500
const NO_SCREENSHOT: ScreenshotReply = {
  success: false,
  error: '浏览器当前状态不允许截图，请先确保浏览器处于 Agent 控制状态',
}

export interface BrowserDependencies {
  userDataDir: string
  auditLogger: AuditLog
  searches: Pick<Searches, 'pageGate'>
}

/** Creates the methods that drive the embedded page. Each is logged first, so that refused calls are logged too. */
export function createBrowserHandlers({ userDataDir, auditLogger, searches }: BrowserDependencies) {
  const audit = (type: string, { brandId }: DomainContext, details?: object) =>
    auditLogger.log(type, { brandId, ...details })

  /** Runs an operation while no search and no other call is using the page. */
  async function onPage(
    context: DomainContext,
    operate: (browser: BrowserHost) => Promise<unknown>,
    rule: AccessRule = requireOpenPage,
  ) {
    await rule(context).catch(error => {
      // A navigation that the agent sent together with this call is before it in the queue and opens the page.
      if (context.browserHost.getState() !== 'idle') throw error
    })
    return searches.pageGate.hold(async () => {
      // The user may have taken the page while this call was queued.
      await rule(context)
      context.signal.throwIfAborted()
      return { data: await operate(context.browserHost) }
    }, context)
  }

  return {
    browserNavigate({ url }, context) {
      audit('browser_navigate', context, { url })
      const navigate = async (browser: BrowserHost) => {
        await browser.ensureOpen(url, context.signal)
        return { success: true, state: browser.getState(), url: browser.getStatus().url }
      }
      return onPage(context, navigate, allowNavigation)
    },

    browserSnapshot(_, context) {
      audit('browser_snapshot', context)
      return onPage(context, browser => browser.agentSnapshot())
    },

    browserClick({ ref }, context) {
      audit('browser_click', context, { ref })
      return onPage(context, browser => browser.agentClick(ref, context.signal))
    },

    browserType({ ref, text, mode }, context) {
      audit('browser_type', context, { ref, textLength: text.length, mode })
      return onPage(context, async browser => {
        const typed = await browser.agentType(ref, text, mode, context.signal)
        if (typed.replaceDegraded) audit('browser_type', context, { ref, ...typed, phase: 'degraded' })
        return { success: true }
      })
    },

    browserScroll({ direction, amount }, context) {
      audit('browser_scroll', context, { direction, amount })
      return onPage(context, async browser => {
        await browser.agentScroll(direction, amount ?? DEFAULT_SCROLL_PIXELS)
        return { success: true }
      })
    },

    // A wait only watches the page, so it does not keep others from using it.
    async browserWait(wait, context) {
      const { condition } = wait
      const timeout = effectiveWaitMs(wait)
      audit('browser_wait', context, { condition, timeout })
      if (condition !== 'time') await requireOpenPage(context)
      const value = condition === 'time' ? undefined : wait.value
      return {
        data: await untilAborted(context.browserHost.agentWait(condition, value, timeout), context.signal),
      }
    },

    browserExtract(_, context) {
      audit('browser_extract', context)
      return onPage(context, browser => browser.agentExtract())
    },

    browserEvaluate({ expression }, context) {
      audit('browser_evaluate', context, { expressionLength: expression.length })
      return onPage(context, async browser => {
        const text = JSON.stringify((await browser.evaluateInPage(expression)) ?? null)
        const value = sliceText(text, 0, BROWSER_EVALUATE_RESULT_MAX_LENGTH)
        return { value, truncated: value !== text }
      })
    },

    async browserTakeover({ reason }, context) {
      audit('browser_takeover', context, { reason, phase: 'request' })
      await searches.pageGate.admit(context)
      await requireOpenPage(context)
      const data = await context.browserHost.requestTakeover(reason, { signal: context.signal })
      audit('browser_takeover', context, { url: data.currentUrl, phase: 'complete' })
      return { data }
    },

    browserStatus(_, context) {
      audit('browser_status', context)
      return { data: context.browserHost.getStatus() }
    },

    browserPressKey({ key, ref }, context) {
      audit('browser_press_key', context, { key, ref })
      return onPage(context, browser => browser.agentPressKey(key, ref, context.signal))
    },

    async browserScreenshot(_, context) {
      audit('browser_screenshot', context)
      await allowScreenshot(context)
      if (context.browserHost.getState() !== 'agent_control') return { data: NO_SCREENSHOT }
      const { accountId, brandId } = context.worker
      const folder = getScreenshotDir(userDataDir, accountId, brandId)
      return onPage(context, browser => takeScreenshot(browser, folder, brandId), allowScreenshot)
    },

    browserSetViewport({ width, height }, context) {
      audit('browser_set_viewport', context, { width, height })
      return onPage(context, async browser => {
        await browser.setViewportOverride(width, height)
        return { success: true, viewportSize: { width, height: height ?? 0 } }
      })
    },
  } satisfies DomainHandlers
}

async function takeScreenshot(
  browser: BrowserHost,
  folder: string,
  brandId: string,
): Promise<ScreenshotReply> {
  try {
    const outputPath = generateScreenshotPath(folder, { brandId })
    const { width, height } = await browser.capturePage('manual', { outputPath })
    const screenshot_base64 = await readFile(outputPath, 'base64')
    return {
      success: true,
      screenshot_path: toVirtualPath(outputPath, folder),
      screenshot_base64,
      width,
      height,
    }
  } catch (error) {
    return { success: false, error: errorMessage(error) }
  }
}
