import type { Protocol } from 'devtools-protocol'
import { Emitter } from '../emitter'
import type { Session } from '../engine/protocol'
import { loadError, loadFailure } from '../load-failure'
import { type AppWindow, type KeyPattern, PAGE_ORIGIN, type WindowEvents, type WindowOptions } from '../types'
import type { FromPage, ToPage } from './messages'
import { OwnPage, type PageContent } from './page'
import type { TargetListener, WindowEngine } from './window-engine'

type WindowState = NonNullable<Protocol.Browser.Bounds['windowState']>
type Size = Pick<WindowOptions, 'width' | 'height' | 'minWidth' | 'minHeight' | 'title'>

/** Answers a request of the window's page; rejects where no handler is registered. */
export type RequestHandler = (window: AppWindow, channel: string, value: unknown) => Promise<unknown>

/** The window manager tells a new state a moment after the page has felt it. */
const stateDelaysMs = [0, 150]
const resizeEndMs = 400

let lastId = 0

export class EngineWindow implements AppWindow {
  readonly id = ++lastId
  readonly page: OwnPage
  readonly hasBridge: boolean
  isDestroyed = false
  url: string
  title = ''
  isLoading = true
  isFocused = false
  readonly #events = new Emitter<WindowEvents>()
  #state: WindowState = 'normal'
  #swallowedKeys: KeyPattern[] = []
  /** The runtime itself replaces the page: no question, no navigation of the page's own. */
  #isReplacing = false
  /** The empty page that a window starts with loads too. */
  #hasLeftStartPage = false
  #resizeEnd: NodeJS.Timeout | undefined

  private constructor(
    private readonly browser: Session,
    private readonly session: Session,
    private readonly targetId: string,
    private readonly windowId: number,
    private readonly size: Size,
    startUrl: string,
    content: PageContent,
    private readonly onRequest: RequestHandler,
  ) {
    this.url = startUrl
    this.hasBridge = content.bridge !== undefined
    this.page = new OwnPage(browser, session, targetId, content, this.#receive, request =>
      this.#mayLoad(request),
    )
  }

  /** Opens the window and begins to load its page; `equip` may add scripts before. */
  static async open(
    engine: WindowEngine,
    size: Size,
    url: string,
    content: PageContent,
    onRequest: RequestHandler,
    equip: (window: EngineWindow) => Promise<void>,
  ): Promise<EngineWindow> {
    const { engine: running, targetId } = await engine.openTarget()
    const { browser } = running.connection
    const [session, { windowId }] = await Promise.all([
      running.connection.attach(targetId),
      browser.send('Browser.getWindowForTarget', { targetId }),
    ])
    const window = new EngineWindow(browser, session, targetId, windowId, size, url, content, onRequest)
    engine.listen(targetId, window.#target)
    await Promise.all([window.#place(), equip(window)])
    window.#watch()
    await window.page.prepare()
    // Whoever opens the window gets it before the first event of its page.
    window.load(url).catch(() => {})
    return window
  }

  on<E extends keyof WindowEvents>(event: E, listener: (e: WindowEvents[E]) => void) {
    return this.#events.on(event, listener)
  }

  get isMinimized() {
    return this.#state === 'minimized'
  }

  get isMaximized() {
    return this.#state === 'maximized'
  }

  get isFullScreen() {
    return this.#state === 'fullscreen'
  }

  send(channel: string, value?: unknown) {
    if (this.hasBridge && !this.isDestroyed) this.page.send({ type: 'event', channel, value })
  }

  async load(url: string) {
    const { errorText } = await this.#replace(() => this.session.send('Page.navigate', { url }))
    if (errorText) {
      const failure = loadFailure(errorText, url)
      this.#events.emit('didFailLoad', failure)
      throw loadError(failure)
    }
    await this.#nextLoad()
  }

  async reload() {
    await this.#replace(async () => {
      // Answered before the page is asked to leave.
      await this.session.send('Page.reload')
      await this.#nextLoad()
    })
  }

  /** Answers false when the window stays. */
  close(): boolean {
    if (this.isDestroyed) return true
    if (!this.#events.ask('close')) return false
    this.destroy()
    return true
  }

  destroy() {
    if (!this.isDestroyed)
      this.browser.send('Target.closeTarget', { targetId: this.targetId }).catch(() => {})
  }

  focus() {
    this.session.send('Page.bringToFront').catch(() => {})
  }

  minimize = () => this.#setState('minimized')
  maximize = () => this.#setState('maximized')
  unmaximize = () => this.#setState('normal')
  restore = () => this.#setState('normal')

  swallowKeys(patterns: KeyPattern[]) {
    this.#swallowedKeys = patterns
    this.#tellSwallowedKeys()
  }

  /** Our pages never show the engine's menu; their own menus stay. */
  suppressContextMenu() {}

  readonly #target: TargetListener = {
    crashed: e => this.#events.emit('pageGone', e),
    strayWindow: url => this.#reportNewWindow(url),
    closed: () => this.#closed(),
    engineGone: ({ code, signal }) => {
      this.#events.emit('pageGone', {
        reason: signal ? 'engine killed' : 'engine ended',
        exitCode: code ?? 1,
      })
      this.#closed()
    },
  }

  #closed() {
    if (this.isDestroyed) return
    this.isDestroyed = true
    this.isFocused = false
    clearTimeout(this.#resizeEnd)
    this.#events.emit('closed')
  }

  #watch() {
    const { session } = this
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== this.targetId || frame.url.startsWith('data:')) return
      this.url = frame.url + (frame.urlFragment ?? '')
      this.#hasLeftStartPage = true
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.targetId) this.url = url
    })
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === this.targetId) this.isLoading = true
    })
    // A step within the document begins like a load, but ends without its event.
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === this.targetId && this.#hasLeftStartPage) this.isLoading = false
    })
    session.on('Page.loadEventFired', () => {
      if (!this.#hasLeftStartPage) return
      this.isLoading = false
      this.page.touch().catch(() => {})
      this.#tellSwallowedKeys()
      this.#events.emit('didFinishLoad')
    })
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return
      const accept = this.#isReplacing || this.#events.ask('close')
      session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {})
    })
    // The engine itself refuses these, and tells it only in the page's log.
    session.on('Log.entryAdded', ({ entry }) => {
      const url = /^Not allowed to load local resource: (.+)/.exec(entry.text)?.[1]
      if (url) this.#events.ask('willNavigate', { url, isRedirect: false })
    })
    session.on('Page.windowOpen', ({ url }) => this.#reportNewWindow(url))
  }

  #receive = (message: FromPage, answer: (message: ToPage) => void) => {
    switch (message.type) {
      case 'request':
        this.onRequest(this, message.channel, message.value).then(
          value => answer({ type: 'answer', id: message.id, value }),
          error => answer({ type: 'answer', id: message.id, error: error?.message ?? String(error) }),
        )
        break
      case 'dropped-file':
        this.page
          .call('takeFile', message.id)
          .then(file => this.page.pathOf(file))
          .then(value => answer({ type: 'answer', id: message.id, value }))
          .catch(() => answer({ type: 'answer', id: message.id, value: '' }))
        break
      case 'state':
        this.#focusChanged(message.hasFocus)
        for (const delay of stateDelaysMs) setTimeout(() => void this.#readState().catch(() => {}), delay)
        break
      case 'title':
        this.title = message.title
        this.#events.emit('titleUpdated', { title: message.title })
        break
      case 'new-window':
        this.#reportNewWindow(message.url)
        break
      case 'leave':
        if (this.#events.ask('willNavigate', { url: message.url, isRedirect: false }))
          this.session.send('Page.navigate', { url: message.url }).catch(() => {})
        break
      case 'close':
        this.close()
    }
  }

  #reportNewWindow(url: string) {
    // Addresses of our own pages mean nothing outside this window.
    if (!url.startsWith(PAGE_ORIGIN)) this.#events.emit('newWindow', { url })
  }

  #mayLoad({ request, redirectedRequestId }: Protocol.Fetch.RequestPausedEvent) {
    if (this.#isReplacing) return true
    return this.#events.ask('willNavigate', {
      url: request.url,
      isRedirect: redirectedRequestId !== undefined,
    })
  }

  async #replace<T>(start: () => Promise<T>): Promise<T> {
    this.#isReplacing = true
    this.isLoading = true
    try {
      return await start()
    } finally {
      this.#isReplacing = false
    }
  }

  #nextLoad() {
    return new Promise<void>(resolve => {
      const stop = this.#events.on('didFinishLoad', () => {
        stop()
        resolve()
      })
    })
  }

  #tellSwallowedKeys() {
    this.page.privateChannel('swallowed-keys').send(this.#swallowedKeys)
  }

  #focusChanged(isFocused: boolean) {
    if (isFocused === this.isFocused) return
    this.isFocused = isFocused
    this.#events.emit(isFocused ? 'focus' : 'blur')
  }

  async #readState() {
    if (this.isDestroyed) return
    const { bounds } = await this.browser.send('Browser.getWindowBounds', { windowId: this.windowId })
    const before = this.#state
    this.#state = bounds.windowState ?? 'normal'
    for (const event of stateEvents(before, this.#state)) this.#events.emit(event)
    this.#keepMinimumSize(bounds)
  }

  /** The engine knows no minimum size: a window that was drawn smaller grows back when the user lets go. */
  #keepMinimumSize({ width = 0, height = 0 }: Protocol.Browser.Bounds) {
    clearTimeout(this.#resizeEnd)
    const { minWidth = 0, minHeight = 0 } = this.size
    if (this.#state !== 'normal' || (width >= minWidth && height >= minHeight)) return
    this.#resizeEnd = setTimeout(
      () => this.#setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) }),
      resizeEndMs,
    )
  }

  async #place() {
    const { result } = await this.session.send('Runtime.evaluate', {
      expression:
        '({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })',
      returnByValue: true,
    })
    await this.#setBounds(centred(this.size, result.value))
  }

  #setState(windowState: WindowState) {
    void this.#setBounds({ windowState }).then(() => this.#readState().catch(() => {}))
  }

  async #setBounds(bounds: Protocol.Browser.Bounds) {
    await this.browser.send('Browser.setWindowBounds', { windowId: this.windowId, bounds }).catch(() => {})
  }
}

type StateEvent = 'minimize' | 'restore' | 'maximize' | 'unmaximize'

export function stateEvents(before: WindowState, after: WindowState): StateEvent[] {
  if (before === after) return []
  if (after === 'minimized') return ['minimize']
  if (before === 'minimized') return ['restore']
  if (after === 'maximized') return ['maximize']
  return before === 'maximized' ? ['unmaximize'] : []
}

interface Area {
  left: number
  top: number
  width: number
  height: number
}

/** In the middle of the screen's free area, and never larger than that. */
export function centred({ width, height }: { width: number; height: number }, free: Area): Area {
  const size = { width: Math.min(width, free.width), height: Math.min(height, free.height) }
  return {
    left: free.left + Math.floor((free.width - size.width) / 2),
    top: free.top + Math.floor((free.height - size.height) / 2),
    ...size,
  }
}
