import type { LoadFailure, WebView } from '../../runtime/types'
import type { WaitResult } from '../browser-scripts/wait'
import type { EmbeddedPage } from './embedded-page'

const ABORTED = -3
const QUIET_MS = 500
/** They may stay open as long as the page lives. */
const lastingRequests = ['WebSocket', 'EventSource', 'Media']
const noPage: WaitResult = { success: false, error: 'WebContents 不可用' }

/** An aborted load is no failure: another one takes its place. */
export const hasFailed = ({ code, isMainFrame }: LoadFailure) => isMainFrame && code !== ABORTED

type LoadEnd = 'loaded' | 'unfinished' | LoadFailure

/** Waits for the load under way; answers how it ended, or that it hasn't in time. */
export function nextLoadEnd(view: WebView | undefined, timeoutMs: number) {
  return new Promise<LoadEnd>(resolve => {
    const stops = [
      view?.on('didFinishLoad', () => end('loaded')),
      view?.on('didFailLoad', failure => hasFailed(failure) && end(failure)),
      view?.on('crashed', () => end('unfinished')),
      view?.on('destroyed', () => end('unfinished')),
    ]
    const timer = setTimeout(() => end('unfinished'), timeoutMs)
    function end(outcome: LoadEnd) {
      clearTimeout(timer)
      for (const stop of stops) stop?.()
      resolve(outcome)
    }
  })
}

/** Waits for the page to have loaded or to have become quiet. Never fails: the answer tells. */
export class PageWaits {
  /** Who watches the network now; the last one switches its events off. */
  #networkWatchers = 0

  constructor(private readonly page: EmbeddedPage) {}

  async forLoad(timeout: number): Promise<WaitResult> {
    const { view } = this.page
    if (!view) return noPage
    if (view.isLoading)
      return (await nextLoadEnd(view, timeout)) === 'loaded'
        ? { success: true }
        : { success: false, error: '主页面加载超时或失败' }
    // A page that can't be asked is on its way to another one, or not under automation.
    const isComplete = await this.page.run('page-complete', { timeout }).catch(() => true)
    return isComplete ? { success: true } : { success: false, error: '等待页面 complete 状态超时' }
  }

  /** Talks to the debugger directly: it works whoever holds the page. */
  async forQuietNetwork(timeoutMs: number, quietMs = QUIET_MS): Promise<WaitResult> {
    const { view } = this.page
    if (!view) return noPage
    await this.page.attachDebugger()
    this.#networkWatchers++
    await view.debugger.send('Network.enable').catch(() => {})
    const result = await quietNetwork(view, timeoutMs, quietMs)
    if (!--this.#networkWatchers && view.debugger.isAttached)
      await view.debugger.send('Network.disable').catch(() => {})
    return result
  }
}

function quietNetwork(view: WebView, timeoutMs: number, quietMs: number) {
  return new Promise<WaitResult>(resolve => {
    const inFlight = new Set<string>()
    let quietTimer: NodeJS.Timeout | undefined
    const deadline = setTimeout(
      () =>
        end({
          success: false,
          error: `网络未在 ${timeoutMs}ms 内完全静默（当前待收包请求数: ${inFlight.size}）`,
        }),
      timeoutMs,
    )
    const stops = [
      view.debugger.onEvent((method, { requestId, type }) => {
        if (method === 'Network.requestWillBeSent' && !lastingRequests.includes(type)) inFlight.add(requestId)
        else if (method === 'Network.loadingFinished' || method === 'Network.loadingFailed')
          inFlight.delete(requestId)
        else return
        checkForQuiet()
      }),
      view.debugger.onDetach(() =>
        end(view.isDestroyed ? { success: false, error: '浏览器已关闭' } : { success: true }),
      ),
    ]
    checkForQuiet()

    function checkForQuiet() {
      if (!inFlight.size) quietTimer ??= setTimeout(() => end({ success: true }), quietMs)
      else {
        clearTimeout(quietTimer)
        quietTimer = undefined
      }
    }
    function end(result: WaitResult) {
      clearTimeout(deadline)
      clearTimeout(quietTimer)
      for (const stop of stops) stop()
      resolve(result)
    }
  })
}
