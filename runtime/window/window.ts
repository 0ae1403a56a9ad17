import type { Protocol } from 'devtools-protocol'
import { Emitter } from '../emitter'
import type { Session } from '../engine/protocol'
import { loadError, loadFailure } from '../load-failure'
import { endWhenHung } from '../responsiveness'
import { type AppWindow, type KeyPattern, PAGE_ORIGIN, type WindowEvents, type WindowOptions } from '../types'
import type { FromPage, ToPage } from './messages'
import { OwnPage, type PageContent } from './page'
import { ReloadPauses } from './reload-pauses'
import type { TargetListener, WindowEngine } from './window-engine'
import { WindowFrame } from './window-frame'

/** Handles a request from the window's page. Rejects if the channel has no handler. */
export type RequestHandler = (window: AppWindow, channel: string, value: unknown) => Promise<unknown>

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
  readonly #frame: WindowFrame
  #swallowedKeys: KeyPattern[] = []
  /** True while the runtime itself replaces the page. The close and navigation listeners are not asked then. */
  #isReplacing = false
  /** Used to ignore the load events of the start page. */
  #hasLeftStartPage = false
  readonly #reloadPauses = new ReloadPauses()
  readonly #browser: Session
  readonly #session: Session
  readonly #targetId: string
  readonly #onRequest: RequestHandler

  private constructor(
    browser: Session,
    session: Session,
    targetId: string,
    windowId: number,
    size: WindowOptions,
    startUrl: string,
    content: PageContent,
    onRequest: RequestHandler,
  ) {
    this.#browser = browser
    this.#session = session
    this.#targetId = targetId
    this.#onRequest = onRequest
    this.url = startUrl
    this.hasBridge = content.bridge !== undefined
    this.#frame = new WindowFrame(browser, windowId, size, event => this.#events.emit(event))
    this.page = new OwnPage(browser, session, targetId, content, this.#receive, request =>
      this.#mayLoad(request),
    )
  }

  /** Opens the window and starts loading its page. `equip` can add scripts first, before it waits for anything. */
  static async open(
    engine: WindowEngine,
    size: WindowOptions,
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
    window.#watch()
    // The engine keeps showing a page until the next origin's first paint, but only if it has had a user gesture.
    const ready = Promise.all([equip(window), window.page.prepare(), window.page.touch().catch(() => {})])
    void window.#centre()
    // The engine starts a process for the page while the start page still answers the commands above.
    window.page.holdDocumentUntil(ready)
    window.load(url).catch(() => {})
    // The document follows only after the caller has subscribed to the page's events. If the user closes the window
    // meanwhile, the caller gets it with its "closed" event instead of an error.
    await ready.catch(error => {
      if (!session.isDetached) throw error
    })
    return window
  }

  on<E extends keyof WindowEvents>(event: E, listener: (e: WindowEvents[E]) => void) {
    return this.#events.on(event, listener)
  }

  get isMinimized() {
    return this.#frame.state === 'minimized'
  }

  get isMaximized() {
    return this.#frame.state === 'maximized'
  }

  get isFullScreen() {
    return this.#frame.state === 'fullscreen'
  }

  send(channel: string, value?: unknown) {
    if (this.hasBridge && !this.isDestroyed) this.page.send({ type: 'event', channel, value })
  }

  async load(url: string) {
    const { errorText } = await this.#replace(() => this.#session.send('Page.navigate', { url }))
    if (errorText) {
      const failure = loadFailure(errorText, url)
      this.#events.emit('didFailLoad', failure)
      throw loadError(failure)
    }
    await this.#nextLoad()
  }

  async reload() {
    await this.#replace(async () => {
      // The reply comes before the `beforeunload` dialog, so the load is awaited here too.
      await this.#session.send('Page.reload')
      await this.#nextLoad()
    })
  }

  /** Returns false if a listener keeps the window open. */
  close(): boolean {
    if (this.isDestroyed) return true
    if (!this.#events.ask('close')) return false
    this.destroy()
    return true
  }

  destroy() {
    if (!this.isDestroyed)
      this.#browser.send('Target.closeTarget', { targetId: this.#targetId }).catch(() => {})
  }

  untilResponsive = () => this.page.touch()

  focus() {
    this.#session.send('Page.bringToFront').catch(() => {})
  }

  minimize = () => void this.#frame.setState('minimized')
  maximize = () => void this.#frame.setState('maximized')
  unmaximize = () => void this.#frame.setState('normal')
  restore = () => void this.#frame.setState('normal')

  swallowKeys(patterns: KeyPattern[]) {
    this.#swallowedKeys = patterns
    this.#sendSwallowedKeys()
  }

  /** Nothing to do, because our pages never show the browser's context menu. */
  suppressContextMenu() {}

  readonly #target: TargetListener = {
    crashed: e => {
      this.#events.emit('pageGone', e)
      this.#reloadAfterCrash()
    },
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

  #reloadAfterCrash() {
    const reload = () =>
      this.isDestroyed || (this.#hasLeftStartPage ? this.reload() : this.load(this.url)).catch(() => {})
    setTimeout(reload, this.#reloadPauses.afterCrash()).unref()
  }

  #closed() {
    if (this.isDestroyed) return
    this.isDestroyed = true
    this.isFocused = false
    this.#frame.gone()
    this.#events.emit('closed')
  }

  #watch() {
    const session = this.#session
    session.onDetached(endWhenHung(session, () => this.isLoading))
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== this.#targetId || frame.url.startsWith('data:')) return
      // A frame of another site can send the window there without the page script seeing it.
      if (
        frame.url.startsWith('blob:') &&
        !this.#events.ask('willNavigate', { url: frame.url, isRedirect: false })
      )
        return void this.load(this.url).catch(() => {})
      this.url = frame.url + (frame.urlFragment ?? '')
      // Otherwise the mouse's back button would lead to the empty start page.
      if (!this.#hasLeftStartPage) this.#forgetHistory()
      this.#hasLeftStartPage = true
      this.#events.emit('didNavigate')
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.#targetId) this.url = url
    })
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === this.#targetId) this.isLoading = true
    })
    // A navigation within the document starts like a load but fires no load event.
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === this.#targetId && this.#hasLeftStartPage) this.isLoading = false
    })
    session.on('Page.loadEventFired', () => {
      if (!this.#hasLeftStartPage) return
      this.isLoading = false
      this.page.touch().catch(() => {})
      this.#sendSwallowedKeys()
      this.#events.emit('didFinishLoad')
    })
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return
      const accept = this.#isReplacing || this.#events.ask('close')
      session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {})
    })
    // The engine blocks "file:" navigations itself and reports them only in the log.
    session.on('Log.entryAdded', ({ entry }) => {
      const url = /^Not allowed to load local resource: (.+)/.exec(entry.text)?.[1]
      if (url) this.#events.ask('willNavigate', { url, isRedirect: false })
    })
    session.on('Page.windowOpen', ({ url }) => this.#reportNewWindow(url))
  }

  #receive = (message: FromPage, reply: (message: ToPage) => void) => {
    switch (message.type) {
      case 'request':
        this.#onRequest(this, message.channel, message.value).then(
          value => reply({ type: 'reply', id: message.id, value }),
          error => reply({ type: 'reply', id: message.id, error: error?.message ?? String(error) }),
        )
        break
      case 'dropped-file':
        void this.page
          .call('takeFile', message.id)
          .then(file => this.page.pathOf(file))
          .catch(() => '')
          .then(path => {
            if (path) this.#events.emit('fileDropped', { path })
            reply({ type: 'reply', id: message.id, value: path })
          })
        break
      case 'state':
        this.#focusChanged(message.hasFocus)
        this.#frame.mayHaveChanged()
        break
      case 'title':
        this.title = message.title
        this.#events.emit('titleUpdated', { title: message.title })
        break
      case 'background':
        this.#events.emit('backgroundChanged', { color: message.color })
        break
      case 'new-window':
        this.#reportNewWindow(message.url)
        break
      case 'leave':
        if (this.#events.ask('willNavigate', { url: message.url, isRedirect: false }))
          this.#session.send('Page.navigate', { url: message.url }).catch(() => {})
        break
      case 'close':
        this.close()
    }
  }

  /** The engine refuses while the new document is not yet active. */
  #forgetHistory() {
    this.#session.send('Page.resetNavigationHistory').catch(() => {
      if (!this.#session.isDetached) setTimeout(() => this.#forgetHistory(), 50).unref()
    })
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
      const end = () => {
        for (const stop of stops) stop()
        resolve()
      }
      const stops = [this.#events.on('didFinishLoad', end), this.#events.on('closed', end)]
    })
  }

  #sendSwallowedKeys() {
    this.page.privateChannel('swallowed-keys').send(this.#swallowedKeys)
  }

  #focusChanged(isFocused: boolean) {
    if (isFocused === this.isFocused) return
    this.isFocused = isFocused
    this.#events.emit(isFocused ? 'focus' : 'blur')
  }

  async #centre() {
    const readScreen = () =>
      this.#session.send('Runtime.evaluate', {
        expression:
          '({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })',
        returnByValue: true,
      })
    // A page that is just being replaced does not answer, but the next one does.
    const reply = await readScreen()
      .catch(readScreen)
      .catch(() => undefined)
    if (reply) await this.#frame.centreIn(reply.result.value)
  }
}
