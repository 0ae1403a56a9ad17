import { EventEmitter } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { AppError } from '../../common/app-error'
import type { BrowserState, BrowserStatus } from '../../common/browser-status'
import type { Track } from '../../common/usage-events'
import type { AppWindow, Off, WebView, WebViewRegistry } from '../../runtime/types'
import { log } from '../base/log'
import { sendToWindow } from '../base/window-events'
import type { WaitResult } from '../browser-scripts/wait'
import { reportAddress } from './address-reports'
import { isBrowserNavigationAllowed, requireAllowedCommand } from './allowed-url'
import type { CaptureReason, CaptureTarget } from './capture'
import { browserClosed, EmbeddedPage, type EvaluateOptions, settle, viewNotReady } from './embedded-page'
import type { HtmlConverter } from './html-converter'
import { Overlay } from './overlay'
import { PageActions } from './page-actions'
import { type PageDeath, watchForDeath } from './page-life'
import { PageLoads } from './page-loads'
import { measuresOf } from './page-measures'
import type { PageFunctions, PageScripts } from './page-scripts'
import type { HtmlPreprocessConfig } from './preprocess-html'
import { TakeoverRequests, type TakeoverResult } from './takeover-request'
import type { TypeMode } from './typing'
import { type ContainerBounds, ViewportOverride } from './viewport'

const DEFAULT_PARTITION = 'persist:velmora'

interface BrowserHostOptions {
  /** The window that is told about URL changes and when a new web view is needed. */
  mainWindow: AppWindow
  webViews: WebViewRegistry
  scripts: PageScripts
  converter: HtmlConverter
  track: Track
  onStatusChanged?(status: BrowserStatus): void
  onTakeoverRequest?(reason: string): void
  /** Asks the user whether to leave a page that holds unsaved input. */
  confirmLeave?(): Promise<boolean>
}

/** Manages the single embedded page, which is controlled by either automation or the user. */
export class BrowserHost extends EventEmitter<{ stateChanged: [state: BrowserState] }> {
  readonly #options: BrowserHostOptions
  readonly #page: EmbeddedPage
  readonly #overlay: Overlay
  readonly #viewport: ViewportOverride
  readonly #loads: PageLoads
  readonly #actions: PageActions
  readonly #takeovers: TakeoverRequests
  #webContentsId: number | undefined
  #stopWatching: Off[] = []
  #closing: Promise<void> | undefined
  #holderCount = 0
  /** The latest address that the user entered. */
  #entered: { controller: AbortController; opening: Promise<void> } | undefined

  constructor(options: BrowserHostOptions) {
    super()
    const { scripts, converter, track } = options
    this.#options = options
    this.#page = new EmbeddedPage(scripts)
    const measure = measuresOf(this.#page, track)
    this.#overlay = new Overlay(this.#page, scripts)
    this.#viewport = new ViewportOverride(this.#page, measure)
    this.#actions = new PageActions(this.#page, this.#overlay, converter, measure)
    this.#takeovers = new TakeoverRequests(this.#page, track)
    this.#loads = new PageLoads({
      page: this.#page,
      overlay: this.#overlay,
      viewport: this.#viewport,
      track,
      broadcast: changes => this.#broadcast(changes),
    })
  }

  get state(): BrowserState {
    return this.#page.state
  }

  /** The state by which automation decides. A page that the user replaces with another one stays the user's. */
  getState = (): BrowserState => (this.#loads.controlState === 'user_control' ? 'user_control' : this.state)

  getStatus(): BrowserStatus {
    const { state, url, title } = this.#page
    return {
      state,
      url,
      title,
      partition: DEFAULT_PARTITION,
      viewportOverride: this.#viewport.inEffect,
      ...this.#takeovers.status,
    }
  }

  // Web view registration

  /** Throws if the view does not exist, in which case the window retries. */
  registerWebview(id: number) {
    const { webViews, track } = this.#options
    if (id === this.#webContentsId) return
    const view = webViews.get(id)
    if (!view) throw viewNotReady()
    const isRebuild = this.#webContentsId !== undefined
    if (isRebuild) {
      track('browser_webview_rebuild', {
        reason: 'crash_recovery',
        old_web_contents_id: this.#webContentsId,
      })
      this.unregisterWebview()
    }
    this.#webContentsId = id
    this.#page.view = view
    view.setMuted(true)
    view.confirmLeave = async () => !this.#isUsersPage || (this.#options.confirmLeave?.() ?? true)
    this.#stopWatching = this.#watch(view)
    track('browser_webview_register', { web_contents_id: id, is_rebuild: isRebuild })
  }

  unregisterWebview() {
    const id = this.#webContentsId
    this.#webContentsId = undefined
    this.#dropView(browserClosed())
    this.#broadcast()
    if (id !== undefined) this.#options.track('browser_webview_unregister', { web_contents_id: id })
  }

  /** Called when the browser tab has opened or changed its size. */
  updateContainerBounds(bounds: ContainerBounds) {
    this.#options.webViews.prepare()
    this.#viewport.updateContainer(bounds)
  }

  // Navigation

  async open(url: string) {
    await this.#closing
    return this.#loads.open(url)
  }

  navigate(url: string) {
    return this.#loads.navigate(url)
  }

  /** Shows the URL regardless of the page's current state. Callers should normally use this method. */
  async ensureOpen(url: string, signal?: AbortSignal) {
    await this.#closing
    return this.#loads.ensureOpen(url, signal)
  }

  /** Shows an address that the user entered. It replaces the one they entered before if that is still loading. */
  async openEntered(url: string) {
    const before = this.#entered
    const entered = new AbortController()
    const opening = (async () => {
      before?.controller.abort(new AppError('browser_closed', '已改为打开另一个网址'))
      await before?.opening.catch(() => {})
      entered.signal.throwIfAborted()
      await this.ensureOpen(url, entered.signal)
    })()
    this.#entered = { controller: entered, opening }
    return opening
  }

  stop() {
    try {
      this.#page.view?.stop()
    } catch (error) {
      log.warn('[BrowserHost] Failed to stop the page:', error)
    }
  }

  goBack() {
    this.#viewForHistory().goBack()
  }

  goForward() {
    this.#viewForHistory().goForward()
  }

  /** Holds back automatic closes until the returned function is called. The last holder's call closes the page. */
  keepOpen() {
    this.#holderCount++
    return () => {
      this.#holderCount--
      if (this.#isInUse) return
      this.close().catch(error => log.warn('[BrowserHost] Failed to close the page after a run:', error))
    }
  }

  /** With `preserveIfUserControl`, the page stays open while the user or a run needs it. */
  async close({ preserveIfUserControl = false }: { preserveIfUserControl?: boolean } = {}) {
    const { state } = this.#page
    if (state === 'idle') return this.#closing
    const isNeeded = this.#isInUse || this.#overlay.brand !== null
    if (preserveIfUserControl && isNeeded) return log.info(`[BrowserHost] The page stays open in ${state}`)
    this.#closing ??= this.#close().finally(() => {
      this.#closing = undefined
    })
    return this.#closing
  }

  // Switching control between automation and the user

  async takeover() {
    const startedAt = Date.now()
    // Set the state first, so that nothing injects the overlay again.
    const isLoading = this.#loads.leaveToUser()
    await this.#overlay.leave()
    await this.#page.detachDebugger()
    this.#broadcast(isLoading ? { state: this.#loads.controlState } : {})
    this.#reportHandOver('browser_takeover_complete', startedAt)
  }

  async release() {
    // The page may still be loading.
    while (this.#page.state === 'opening' && this.getState() === 'user_control')
      await this.#loads.untilEnd().catch(() => {})
    this.#page.requireState('user_control')
    const startedAt = Date.now()
    this.#page.state = 'agent_control'
    await this.#page.attachDebugger()
    try {
      await this.#overlay.restore()
    } finally {
      await settle(this.#viewport.apply())
      this.#takeovers.resolve()
      this.#broadcast()
    }
    this.#reportHandOver('browser_release_complete', startedAt)
  }

  /** Resolves when the user hands the page back. An aborted signal withdraws the request. */
  async requestTakeover(reason: string, { signal }: { signal?: AbortSignal } = {}): Promise<TakeoverResult> {
    this.#page.requireState('agent_control')
    signal?.throwIfAborted()
    const handedBack = this.#takeovers.add(reason, signal)
    this.#options.onTakeoverRequest?.(reason)
    this.#broadcast()
    try {
      return await handedBack
    } finally {
      if (signal?.aborted) this.#broadcast()
    }
  }

  // Automation commands

  delay = (milliseconds: number) => delay(milliseconds)

  async sendCdpCommand(method: string, params?: object, timeoutMs?: number) {
    requireAllowedCommand(method, params)
    return this.#page.sendCdpCommand(method, params, timeoutMs)
  }

  evaluateInPage<Result = any>(source: string, args?: Record<string, unknown>, options?: EvaluateOptions) {
    return this.#page.evaluate<Result>(source, args, options)
  }

  runScript<Name extends keyof PageFunctions>(name: Name, ...args: Parameters<PageFunctions[Name]>) {
    return this.#page.run(name, ...args)
  }

  agentSnapshot() {
    return this.#actions.snapshot()
  }

  /** `earlier` lists the texts of matches to leave out. */
  agentExtract(selector?: string, preprocess?: HtmlPreprocessConfig, earlier?: readonly string[]) {
    return this.#actions.extract(selector, preprocess, earlier)
  }

  agentClick(ref: string, signal?: AbortSignal) {
    return this.#actions.click(ref, signal)
  }

  agentScroll(direction: 'up' | 'down', amount = 500) {
    return this.#actions.scroll(direction, amount)
  }

  agentType(ref: string, text: string, mode: TypeMode = 'replace', signal?: AbortSignal) {
    return this.#actions.type(ref, text, mode, signal)
  }

  agentPressKey(key: string, ref?: string, signal?: AbortSignal) {
    return this.#actions.pressKey(key, ref, signal)
  }

  agentWait(condition: string, value?: string, timeout?: number): Promise<WaitResult> {
    return this.#actions.wait(condition, value, timeout)
  }

  async expectAnswer() {
    await this.#actions.expectAnswer()
  }

  waitForAnswer(options: Parameters<PageActions['waitForAnswer']>[0]) {
    return this.#actions.waitForAnswer(options)
  }

  getLoginState() {
    return this.#actions.loginState()
  }

  capturePage(reason: CaptureReason, target?: CaptureTarget) {
    return this.#actions.capture(reason, target)
  }

  setViewportOverride(width: number, height?: number) {
    return this.#viewport.set(width, height)
  }

  clearViewportOverride() {
    return this.#viewport.clear()
  }

  /** Sets the brand of the scheduled run that has exclusive use of the browser, or null if there is none. */
  setOverlayBrand(name: string | null) {
    return this.#overlay.setBrand(name)
  }

  #watch(view: WebView): Off[] {
    return [
      ...reportAddress(view, this.#options.mainWindow),
      ...this.#loads.watch(view),
      ...watchForDeath(view, death => this.#recover(death)),
      view.on('willNavigate', refuseForbidden),
      view.on('willRedirect', refuseForbidden),
      view.on('didNavigate', () => void this.#leaveStrayPage(view)),
      // Links to a new tab open in the same view.
      view.on('newWindow', ({ kind, url }) => {
        const opens = kind === 'tab' && this.#isUsersPage && isBrowserNavigationAllowed(url)
        if (opens) view.load(url).catch(error => log.debug('[BrowserHost] The link did not load:', error))
      }),
      // The window's page was reloaded or navigated away. Its next page will register a new view.
      view.on('destroyed', () => {
        this.#dropView(browserClosed())
        this.#broadcast()
      }),
    ]
  }

  get #isInUse() {
    return this.#holderCount > 0 || this.#isUsersPage || this.#takeovers.isPending
  }

  /** True while the user works in the page or loads another one, but not once they have closed it. */
  get #isUsersPage() {
    return this.#loads.controlState === 'user_control' && !this.#closing
  }

  #viewForHistory() {
    this.#page.requireState('agent_control', 'user_control')
    return this.#page.requireView()
  }

  async #close() {
    const { state, view } = this.#page
    const startedAt = Date.now()
    // The overlay needs no clean-up, since it disappears with the page.
    await settle(this.#viewport.clear())
    await this.#page.detachDebugger()
    this.#viewport.forget()
    this.#end(browserClosed())
    if (view) await settle(view.load('about:blank').then(() => view.clearHistory()))
    this.#broadcast({ url: '', title: '' })
    this.#options.track('browser_close_complete', { duration_ms: Date.now() - startedAt, was_state: state })
  }

  /** A page that is redirecting itself while it is closed can replace the blank page. */
  async #leaveStrayPage(view: WebView) {
    await this.#closing
    if (this.state === 'idle' && view.url !== 'about:blank') await settle(view.load('about:blank'))
  }

  /** Asks the window to create a new web view. There is no view until the window registers it. */
  #recover({ reason, crashReason, exitCode }: PageDeath) {
    const { mainWindow, track } = this.#options
    const { url } = this.#page
    log.error(`[BrowserHost] The page is gone: ${reason} (${crashReason}, exit code ${exitCode})`)
    track('sys_browserview_crash', {
      reason: crashReason || reason,
      exit_code: exitCode,
      current_url: URL.canParse(url) ? new URL(url).hostname : undefined,
      session_duration_sec: 0,
      domain_request_count: 0,
    })
    this.#viewport.forget()
    this.#dropView(new AppError('browser_crashed', `浏览器渲染进程崩溃或无响应（${reason}）`, { reason }))
    sendToWindow(mainWindow, 'browser:webviewCrashed', { reason })
    this.#broadcast()
  }

  #dropView(reason: AppError) {
    void this.#page.detachDebugger()
    for (const stop of this.#stopWatching) stop()
    this.#stopWatching = []
    this.#page.view = undefined
    this.#end(reason)
  }

  #end(reason: AppError) {
    this.#takeovers.reject(reason)
    this.#loads.forget()
    this.#page.endVisit(reason)
  }

  #broadcast(changes: Partial<BrowserStatus> = {}) {
    const status = { ...this.getStatus(), ...changes }
    // The load broadcasts the state that it ends in.
    if (status.state === 'opening') return
    this.emit('stateChanged', status.state)
    this.#options.onStatusChanged?.(status)
  }

  #reportHandOver(event: 'browser_takeover_complete' | 'browser_release_complete', startedAt: number) {
    this.#options.track(event, { url: this.#page.url, duration_ms: Date.now() - startedAt })
  }
}

function refuseForbidden({ url, preventDefault }: { url: string; preventDefault(): void }) {
  if (!isBrowserNavigationAllowed(url)) preventDefault()
}
