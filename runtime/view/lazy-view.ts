import { PageDebugger } from '../debugger'
import { Emitter } from '../emitter'
import { loadError, loadFailure } from '../load-failure'
import type { Off, WebView, WebViewEvents } from '../types'
import type { Box, ClipboardContent, FromElement, ViewSize } from './messages'
import type { EnginePage, PageListener } from './page-engine'
import { PictureQueue } from './picture-queue'
import { WebViewPage, type WebViewPageDependencies } from './web-view-page'

interface LazyViewDependencies
  extends Omit<WebViewPageDependencies, 'events' | 'debugger' | 'showPicture' | 'confirmLeave'> {
  /** Opens an empty page whose events go to the listener. */
  openPage(listener: PageListener): Promise<EnginePage>
  /** Returns the user agent for the page if it differs from the engine's. */
  userAgent(): string | undefined
}

/** The events that the element dispatches in its page, with their DOM names. */
const elementEvents = {
  domReady: 'dom-ready',
  didNavigate: 'did-navigate',
  didNavigateInPage: 'did-navigate-in-page',
  titleUpdated: 'title-updated',
  iconUpdated: 'icon-updated',
  didFinishLoad: 'did-finish-load',
  didFailLoad: 'did-fail-load',
  newWindow: 'new-window',
  downloadRefused: 'download-refused',
  dialogRefused: 'dialog-refused',
  crashed: 'crashed',
} as const satisfies Partial<Record<keyof WebViewEvents, string>>

const BLANK = 'about:blank'

/** A web view that has no page in the engine until it needs one, so that the engine runs only while it is used. */
export class LazyWebView implements WebView, PageListener {
  isDestroyed = false
  confirmLeave?: () => Promise<boolean>
  readonly pictures = new PictureQueue()
  readonly debugger = new PageDebugger(
    async () => {
      const page = await this.#wake()
      await page.isWhole()
      return page.target
    },
    async () => this.#page?.emulateRatio().catch(() => {}),
  )
  readonly #events = new Emitter<WebViewEvents>()
  #page: WebViewPage | undefined
  #waking: Promise<WebViewPage> | undefined
  readonly #size: ViewSize
  /** The element's latest messages about its state, which each new page has to know. */
  readonly #elementState = new Map<string, FromElement>()
  #loadCount = 0
  #pendingLoads = 0
  readonly #dependencies: LazyViewDependencies

  constructor(
    readonly id: number,
    size: ViewSize,
    dependencies: LazyViewDependencies,
  ) {
    this.#size = size
    this.#dependencies = dependencies
    const { show, onCookies, onCertificateError } = dependencies
    for (const [event, name] of Object.entries(elementEvents) as [keyof typeof elementEvents, string][])
      this.on(event, detail => show({ type: 'event', name, detail }))
    this.on('didFinishLoad', onCookies)
    this.on('didFailLoad', ({ url, description }) => {
      if (description.startsWith('ERR_CERT')) onCertificateError({ url, error: description })
    })
  }

  on<E extends keyof WebViewEvents>(event: E, listener: (e: WebViewEvents[E]) => void): Off {
    return this.#events.on(event, listener)
  }

  get url() {
    return this.#page?.url ?? BLANK
  }

  get title() {
    return this.#page?.title ?? ''
  }

  get icons() {
    return this.#page?.icons ?? []
  }

  get isLoading() {
    return this.#page?.isLoading ?? this.#waking !== undefined
  }

  get isInUse() {
    return this.#pendingLoads > 0 || this.url !== BLANK || this.isLoading || this.debugger.isInUse
  }

  async load(url: string) {
    const count = ++this.#loadCount
    if (url === BLANK && !this.#waking) return this.#events.emit('domReady')
    this.#pendingLoads++
    try {
      const page = await this.#wake()
      if (count !== this.#loadCount) throw loadError(loadFailure('ERR_ABORTED', url))
      await page.load(url)
    } finally {
      this.#pendingLoads--
    }
  }

  stop() {
    this.#loadCount++
    this.#page?.stop()
  }

  reload = () => this.#page?.reload()
  canGoBack = () => this.#page?.canGoBack() ?? false
  canGoForward = () => this.#page?.canGoForward() ?? false
  goBack = () => this.#page?.goBack()
  goForward = () => this.#page?.goForward()
  clearHistory = async () => this.#page?.clearHistory()

  /** The engine plays no sound at all. */
  setMuted() {}

  async capture(area?: Box) {
    return (await this.#wake()).capture(area)
  }

  evaluateInFrames = async <Result>(expression: string) =>
    (await this.#page?.evaluateInFrames<Result>(expression)) ?? []

  /** Handles a message from the view's element. */
  async receive(message: FromElement) {
    if (message.type === 'load') return this.load(message.url)
    if (['resize', 'seen', 'focus'].includes(message.type)) this.#elementState.set(message.type, message)
    await this.#page?.receive(message)
  }

  copied(content: ClipboardContent) {
    this.#page?.copied(content)
  }

  async applySize() {
    await this.#page?.applySize()
  }

  destroy() {
    this.#page?.close()
    this.closed()
  }

  crashed(e: { reason: string; exitCode: number }) {
    this.#page?.crashed()
    this.#events.emit('crashed', e)
  }

  closed() {
    if (this.isDestroyed) return
    this.isDestroyed = true
    this.rest()
    this.pictures.end()
    this.#events.emit('destroyed')
  }

  rest() {
    this.#page?.ended()
    this.#page = this.#waking = undefined
  }

  #wake(): Promise<WebViewPage> {
    this.#waking ??= this.#openPage().catch(error => {
      this.#waking = undefined
      throw error
    })
    return this.#waking
  }

  async #openPage() {
    const target = await this.#dependencies.openPage(this)
    const page = new WebViewPage(target, {
      ...this.#dependencies,
      events: this.#events,
      debugger: this.debugger,
      confirmLeave: async () => (await this.confirmLeave?.()) ?? true,
      showPicture: picture => this.pictures.add(picture),
    })
    await page.prepare(this.#size, this.#dependencies.userAgent())
    if (this.isDestroyed) {
      page.close()
      throw new Error('The web view has ended')
    }
    this.#page = page
    for (const message of this.#elementState.values()) await page.receive(message)
    return page
  }
}
