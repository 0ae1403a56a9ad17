import type { PageDebugger } from '../debugger'
import type { Emitter } from '../emitter'
import type { Session } from '../engine/protocol'
import { certificateFailureIn } from '../load-failure'
import { watchResponsiveness } from '../responsiveness'
import type { Off, WebViewEvents } from '../types'
import {
  type Box,
  type ClipboardContent,
  type FromElement,
  longestDialogText,
  type PageReport,
  type ToElement,
  type ViewSize,
} from './messages'
import type { EnginePage } from './page-engine'
import { prepareEveryProcess } from './page-frames'
import { PageInput } from './page-input'
import { PageLoads } from './page-loads'
import { PageReports } from './page-reports'
import { PageStream } from './page-stream'
import type { TakenPicture } from './picture-queue'
import refuseDialogs from './refuse-dialogs.ts?page-script'

export interface WebViewPageDependencies {
  events: Emitter<WebViewEvents>
  debugger: PageDebugger
  /** Sends a message to the view's element. */
  show(message: ToElement): void
  showPicture(picture: TakenPicture): void
  /** Called before a page is left that holds unsaved input. */
  confirmLeave(): Promise<boolean>
  openFiles(options: { many: boolean }): Promise<string[]>
  /** Writes to the engine's clipboard before a paste. */
  fillClipboard(content: ClipboardContent): Promise<void>
  onCertificateError(e: { url: string; error: string }): void
  /** Called when the page's cookies may have changed. */
  onCookies(): void
  /** Returns false if the engine's screen cannot take the view's pixel ratio. */
  matchScreen(size: ViewSize): Promise<boolean>
}

/** A web view's page in the engine. */
export class WebViewPage {
  readonly #events: Emitter<WebViewEvents>
  /** While a dialog is open, the page cannot reply. */
  #isAsking = false
  readonly #loads: PageLoads
  readonly #stream: PageStream
  readonly #input: PageInput
  readonly #reports: PageReports
  readonly #stopWatching: Off
  readonly #dependencies: WebViewPageDependencies

  constructor(
    readonly target: EnginePage,
    dependencies: WebViewPageDependencies,
  ) {
    this.#dependencies = dependencies
    this.#events = dependencies.events
    const { session, targetId } = target
    this.#loads = new PageLoads(session, targetId, this.#events, () => this.#showState())
    this.#stream = new PageStream(session, dependencies.debugger, dependencies.showPicture, () =>
      this.#restoreSize(),
    )
    this.#input = new PageInput(session, this.#stream, dependencies.fillClipboard)
    this.#reports = new PageReports({
      mainFrameId: targetId,
      mainSession: session,
      onPressInFrame: box => this.#input.confineDrag(box),
      lastPress: () => this.#input.lastPress,
      onReport: report => this.#reported(report),
    })
    this.#stopWatching = watchResponsiveness(
      session,
      () => this.#loads.isAwaitingServer || this.#isAsking,
      isResponsive => this.#events.emit(isResponsive ? 'responsive' : 'unresponsive'),
    )
    session.on('Page.javascriptDialogOpening', ({ type, message }) => {
      if (type !== 'beforeunload')
        this.#events.emit('dialogRefused', { kind: type, text: message.slice(0, longestDialogText) })
      this.#answerDialog(type).catch(() => {})
    })
    session.on('Log.entryAdded', ({ entry }) => {
      const error = certificateFailureIn(entry.text)
      if (error) dependencies.onCertificateError({ url: entry.url ?? '', error })
    })
    session.on('Network.responseReceivedExtraInfo', ({ headers }) => {
      if ('set-cookie' in headers || 'Set-Cookie' in headers) dependencies.onCookies()
    })
  }

  /** Must be called before the first load. */
  async prepare(size: ViewSize, userAgent: string | undefined) {
    const { connection, session } = this.target
    await Promise.all([
      prepareEveryProcess(connection, session, session => this.#prepareProcess(session)),
      session.send('Log.enable'),
      // Response bodies are never read, so none are buffered.
      session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      // Keeps the page focused and visible, whatever other views and pop-ups do.
      session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      userAgent && session.send('Emulation.setUserAgentOverride', { userAgent }),
      this.#resize(size),
    ])
  }

  #prepareProcess(session: Session) {
    session.on('Page.fileChooserOpened', e => void this.#chooseFiles(session, e).catch(() => {}))
    session.on('Page.downloadWillBegin', ({ url }) => {
      if (this.#input.isInUse) this.#events.emit('downloadRefused', { url })
    })
    return Promise.all([
      session.send('Page.enable'),
      session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: refuseDialogs }),
      this.#loads.watchNewWindows(session),
      this.#loads.intercept(session),
      this.#reports.prepare(session),
    ])
  }

  get url() {
    return this.#loads.url
  }

  get title() {
    return this.#loads.title
  }

  get icons() {
    return this.#loads.icons
  }

  get isLoading() {
    return this.#loads.isLoading
  }

  load = (url: string) => this.#loads.load(url)
  reload = () => void this.#loads.reload()
  stop = () => this.#loads.stop()
  canGoBack = () => this.#loads.canGoBack
  canGoForward = () => this.#loads.canGoForward
  goBack = () => void this.#loads.step(-1)
  goForward = () => void this.#loads.step(1)
  clearHistory = () => this.#loads.clearHistory()

  /** Resolves when no picture of a part of the page is being taken. */
  isWhole = () => this.#stream.whole()

  async capture(area?: Box): Promise<Uint8Array> {
    return this.#stream.screenshot(area && { ...area, ...(await this.#scrolledBy(area)), scale: 1 })
  }

  evaluateInFrames = <Result>(expression: string) => this.#reports.evaluateInFrames<Result>(expression)

  close() {
    this.ended()
    this.target.connection.browser
      .send('Target.closeTarget', { targetId: this.target.targetId })
      .catch(() => {})
  }

  ended() {
    this.#stopWatching()
    this.#loads.ended()
  }

  /** A crashed page can load again. */
  crashed() {
    this.#loads.ended()
  }

  /** Passes copied content on to the user's clipboard, but only if the user has just worked in this view. */
  copied(content: ClipboardContent) {
    if (this.#input.isInUse) this.#dependencies.show({ type: 'copied', content })
  }

  async receive(message: FromElement) {
    switch (message.type) {
      case 'open':
      case 'close':
        return
      case 'resize':
        return this.#resize(message.size)
      case 'seen':
        return this.#stream.setOn(message.isSeen)
      case 'focus':
        return this.#reports.setFocus(message.hasFocus)
      case 'pick':
        return this.#reports.pick(message.value)
      case 'load':
        return this.load(message.url)
      case 'step':
        return this[message.step]()
      default:
        return this.#input.act(message)
    }
  }

  #reported({ field, cursor, picker, refusedUrl, refusedDialog, hasNewCookies, ...head }: PageReport) {
    if (hasNewCookies) this.#dependencies.onCookies()
    this.#loads.setHead(head)
    if (cursor) this.#dependencies.show({ type: 'cursor', cursor })
    if (refusedDialog && this.#input.isInUse) this.#events.emit('dialogRefused', refusedDialog)
    if (refusedUrl) this.#events.ask('willNavigate', { url: refusedUrl })
    if (picker === null || (picker && this.#input.isInUse))
      this.#dependencies.show({ type: 'picker', picker })
    if (field === undefined) return
    this.#stream.field = field
    if (field) this.#dependencies.show({ type: 'caret', box: field.caret })
  }

  #showState() {
    const { url, title } = this
    this.#dependencies.show({
      type: 'state',
      state: { url, title, canGoBack: this.canGoBack(), canGoForward: this.canGoForward() },
    })
  }

  async #resize(size: ViewSize) {
    this.#stream.size = size
    const emulatedRatio = (await this.#dependencies.matchScreen(size)) ? undefined : size.ratio
    await this.applySize()
    if (emulatedRatio === this.#stream.emulatedRatio) return
    this.#stream.emulatedRatio = emulatedRatio
    await this.emulateRatio()
  }

  async #restoreSize() {
    const { width, height } = this.#stream.size
    await this.emulateRatio()
    // The engine ignores a size that its window already has. At a fractional scale, one more pixel can be the same size.
    await this.applySize({ width: width + 4, height })
    await this.applySize()
  }

  async applySize({ width, height }: Pick<ViewSize, 'width' | 'height'> = this.#stream.size) {
    const { connection, windowId } = this.target
    await connection.browser.send('Browser.setContentsSize', { windowId, width, height })
  }

  /** Overrides only the ratio: the page's size is left to its browser window and to debuggers. */
  async emulateRatio() {
    const { session } = this.target
    const deviceScaleFactor = this.#stream.emulatedRatio
    await session.send('Emulation.clearDeviceMetricsOverride')
    if (deviceScaleFactor)
      await session.send('Emulation.setDeviceMetricsOverride', {
        width: 0,
        height: 0,
        deviceScaleFactor,
        mobile: false,
      })
  }

  /** The engine measures a screenshot's area from the top of the document, not of the viewport. */
  async #scrolledBy({ x, y }: Box) {
    const { cssVisualViewport } = await this.target.session.send('Page.getLayoutMetrics')
    return { x: x + cssVisualViewport.pageX, y: y + cssVisualViewport.pageY }
  }

  /** Any dialog but "Leave this page?" is dismissed. */
  async #answerDialog(type: string) {
    this.#isAsking = true
    const accept = type === 'beforeunload' && (await this.#dependencies.confirmLeave())
    this.#isAsking = false
    if (type === 'beforeunload' && !accept) this.#loads.stay()
    await this.target.session.send('Page.handleJavaScriptDialog', { accept })
  }

  async #chooseFiles(session: Session, { mode, backendNodeId }: { mode: string; backendNodeId?: number }) {
    if (!this.#input.isInUse || !backendNodeId) return
    const files = await this.#dependencies.openFiles({ many: mode === 'selectMultiple' })
    if (files.length) await session.send('DOM.setFileInputFiles', { files, backendNodeId })
  }
}
