import { AppError } from '../../common/app-error'
import type { LoadFailure, WebView } from '../../runtime/types'
import type contentStable from '../browser-scripts/content-stable'
import type { WaitResult } from '../browser-scripts/wait'
import { AnswerResponses, ResponseHabits } from './answer-responses'
import type { EmbeddedPage } from './embedded-page'

const ABORTED = -3
const QUIET_MS = 500
/** A sign-in leads over a few pages, each of which sends the browser on by a script. */
const MOST_REDIRECTS = 10
/** Requests of these types may stay open for the lifetime of the page. */
const lastingRequests = ['WebSocket', 'EventSource', 'Media']
const noPage: WaitResult = { success: false, error: 'WebContents 不可用' }

/** An aborted load is not a failure, because another load replaces it. */
export const hasFailed = ({ code, isMainFrame }: LoadFailure) => isMainFrame && code !== ABORTED

type LoadEnd = 'loaded' | 'unfinished' | LoadFailure

/** Waits for the current load and returns its outcome, or that it timed out. */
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

/**
 * Loads the URL. A page whose document has been complete for the given time, or has been arriving for twice as long,
 * counts as loaded, because a blocked tracker or script can keep it loading for minutes. Throws if pages have sent each
 * other on for that time, and if the server does not answer at all for twelve times as long.
 */
export function loadUntilUsable(view: WebView, url: string, patienceMs: number) {
  return new Promise<void>((resolve, reject) => {
    let pageCount = 0
    let deadline = 0
    const giveUp = (reason: string) => {
      reject(new AppError('browser_navigation_failed', `页面加载失败: ${reason}`))
      view.stop()
    }
    // The engine itself waits for ever.
    let timer = setTimeout(giveUp, 12 * patienceMs, '服务器没有响应')
    const endIn = (ms: number) => {
      clearTimeout(timer)
      const end = () => (pageCount > MOST_REDIRECTS ? giveUp('网页不停地跳转') : resolve())
      timer = setTimeout(end, Math.min(ms, deadline - performance.now()))
    }
    const stops = [
      view.on('didNavigate', () => {
        if (++pageCount === 1) deadline = performance.now() + 2 * patienceMs
        endIn(2 * patienceMs)
      }),
      view.on('domReady', () => {
        if (pageCount) endIn(patienceMs)
      }),
    ]
    view
      .load(url)
      .finally(() => {
        for (const stop of stops) stop()
        clearTimeout(timer)
      })
      .then(resolve, reject)
  })
}

/** Waits for the page to load or its network to become idle. The methods never throw; they return the outcome. */
export class PageWaits {
  /** The number of active network watchers. The last one to finish disables network events. */
  #networkWatchers = 0
  /** Set from the moment before a question is sent until its answer is complete. */
  #responses: AnswerResponses | undefined
  readonly #responseHabits = new ResponseHabits()
  /** The latest complete answer and its page, where the platform may continue it on request. */
  #complete = { url: '', length: 0 }

  constructor(private readonly page: EmbeddedPage) {}

  async forLoad(timeout: number): Promise<WaitResult> {
    const { view } = this.page
    if (!view) return noPage
    if (view.isLoading)
      return (await nextLoadEnd(view, timeout)) === 'loaded'
        ? { success: true }
        : { success: false, error: '主页面加载超时或失败' }
    // The script fails if the page is navigating or is not under automation.
    const isComplete = await this.page.run('page-complete', { timeout }).catch(() => true)
    return isComplete ? { success: true } : { success: false, error: '等待页面 complete 状态超时' }
  }

  /** Uses the debugger directly, so that it also works while the user controls the page. */
  async forQuietNetwork(timeoutMs: number, quietMs = QUIET_MS): Promise<WaitResult> {
    const { view } = this.page
    if (!view) return noPage
    return this.#withNetworkEvents(view, () => quietNetwork(view, timeoutMs, quietMs))
  }

  /** Called before a question is sent, so that `forAnswer` knows from the start which responses are open. */
  async expectAnswer(earlierLength = 0): Promise<AnswerResponses> {
    const view = this.page.requireView()
    this.#responses?.end()
    const responses = new AnswerResponses(new URL(view.url).host, this.#responseHabits, earlierLength)
    this.#responses = responses
    const disableEvents = await this.#enableNetworkEvents(view)
    await followWorkers(view, true)
    const stops = [
      view.debugger.onEvent((method, params) => responses.note(method, params)),
      view.on('didNavigate', () => responses.forget()),
      view.on('destroyed', () => responses.end()),
    ]
    responses.onEnd = () => {
      if (this.#responses === responses) this.#responses = undefined
      for (const stop of stops) stop()
      void followWorkers(view, false)
      void disableEvents()
    }
    return responses
  }

  /**
   * Runs the script "content-stable". The text also stops changing when the connection is lost, which is an error, and
   * while the platform thinks or the connection stalls. So the wait is repeated while the answer's response is open, but
   * not for ever.
   */
  async forAnswer(options: Parameters<typeof contentStable>[0]): Promise<boolean> {
    const deadline = performance.now() + options.maxWaitMs
    const earlierLength = this.#complete.url === this.page.url ? this.#complete.length : 0
    const responses = this.#responses ?? (await this.expectAnswer(earlierLength))
    let isBeingWritten = false
    try {
      for (let maxWaitMs = options.maxWaitMs; maxWaitMs > 0; maxWaitMs = deadline - performance.now()) {
        const length = await this.page.run('content-stable', { ...options, maxWaitMs })
        if (length === false) break
        this.#complete = { url: this.page.url, length }
        if (!responses.mayContinue(length)) return true
      }
      isBeingWritten = true
      return false
    } finally {
      if (!isBeingWritten) responses.end()
    }
  }

  async #withNetworkEvents<Result>(view: WebView, watch: () => Promise<Result>): Promise<Result> {
    const disableEvents = await this.#enableNetworkEvents(view)
    try {
      return await watch()
    } finally {
      await disableEvents()
    }
  }

  async #enableNetworkEvents(view: WebView) {
    await this.page.attachDebugger()
    this.#networkWatchers++
    await view.debugger.send('Network.enable').catch(() => {})
    return async () => {
      if (!--this.#networkWatchers && view.debugger.isAttached)
        await view.debugger.send('Network.disable').catch(() => {})
    }
  }
}

/** Some pages receive their answers in a worker. */
const followWorkers = (view: WebView, autoAttach: boolean) =>
  view.debugger
    .send('Target.setAutoAttach', {
      autoAttach,
      waitForDebuggerOnStart: false,
      flatten: true,
      // The engine refuses to stop with a filter.
      ...(autoAttach && { filter: [{ type: 'worker' }] }),
    })
    .catch(() => {})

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
