import type { Protocol } from 'devtools-protocol'
import type { Emitter } from '../emitter'
import type { Session } from '../engine/protocol'
import { loadError, loadFailure } from '../load-failure'
import { endHungScript } from '../responsiveness'
import type { LoadFailure, NewWindowKind, WebViewEvents } from '../types'

/** A pending call of `load`. */
interface Load {
  url: string
  /** The loader id of its navigation, once it is known. */
  navigation?: string
  /** The loader id will be that of the next document, because the engine does not return it. */
  isReload?: boolean
  /** The loader ids of the documents committed since the call. Those before its own belong to earlier navigations. */
  documents: string[]
  resolve(): void
  reject(error: Error): void
}

const withoutFragment = (url: string) => url.replace(/#.*/, '')
const opensWindow = (disposition: string) => disposition === 'newTab' || disposition === 'newWindow'

/** Only windows with a size of their own lack a toolbar. A blank window gets its address from the page afterwards. */
function kindOf({ url, windowFeatures, userGesture }: Protocol.Page.WindowOpenEvent): NewWindowKind {
  if (!userGesture) return 'unasked'
  if (windowFeatures.includes('noopener')) return 'tab'
  return windowFeatures.includes('toolbar') && isWebUrl(url) ? 'tab' : 'pop-up'
}

const isWebUrl = (url: string) => /^https?:/.test(url)

/** A page that opens a native application on every load must not be loaded again without end. */
const minReturnIntervalMs = 3000

/** Navigates a page and tracks its address, title, history and loading state. */
export class PageLoads {
  url = 'about:blank'
  title = ''
  icons: string[] = []
  isLoading = false
  /** True while the next document has been requested and no response has arrived. */
  isAwaitingServer = false
  #history: Protocol.Page.NavigationEntry[] = []
  #position = 0
  #reading = Promise.resolve()
  #nextReading: Promise<void> | undefined
  #readingMs = 0
  #historyTimer: NodeJS.Timeout | undefined
  #load: Load | undefined
  /** The address of the navigation that a listener has cancelled. */
  #refusedUrl: string | undefined
  /** True while the engine shows its error page. */
  #showsError = false
  #document: 'loading' | 'finishing' | 'finished' | 'gone' = 'finished'
  /** The errors of recent document requests, by loader id. */
  readonly #errorTexts = new Map<string, string>()
  #reportedFailure: string | undefined
  #returnedAt = -minReturnIntervalMs
  readonly #session: Session
  readonly #mainFrameId: string
  readonly #events: Emitter<WebViewEvents>
  readonly #onChange: () => void

  constructor(session: Session, mainFrameId: string, events: Emitter<WebViewEvents>, onChange: () => void) {
    this.#session = session
    this.#mainFrameId = mainFrameId
    this.#events = events
    this.#onChange = onChange
    const ofMainFrame =
      <E extends { frameId: string }>(listener: (e: E) => void) =>
      (e: E) =>
        e.frameId === mainFrameId && listener(e)
    session.on('Page.frameNavigated', ({ frame }) => frame.id === mainFrameId && void this.#navigated(frame))
    session.on(
      'Page.navigatedWithinDocument',
      ofMainFrame(e => this.#navigatedWithin(e.url)),
    )
    session.on(
      'Page.frameStartedLoading',
      ofMainFrame(() => this.#setLoading(true)),
    )
    session.on(
      'Page.frameStoppedLoading',
      ofMainFrame(() => this.#setLoading(false)),
    )
    session.on('Page.domContentEventFired', () => this.#showsError || events.emit('domReady'))
    session.on('Page.loadEventFired', () => void this.#finish())
    session.on('Page.frameRequestedNavigation', ofMainFrame(this.#requested))
    session.on('Network.loadingFailed', ({ requestId, errorText, type }) => {
      if (type === 'Document') this.#errorTexts.set(requestId, errorText)
    })
  }

  /** Reports the new windows that the session's frames ask for. */
  watchNewWindows(session: Session) {
    session.on('Page.windowOpen', request =>
      this.#events.emit('newWindow', { kind: kindOf(request), url: request.url }),
    )
    // A click with a modifier or the middle button
    session.on('Page.frameRequestedNavigation', ({ url, disposition }) => {
      if (opensWindow(disposition)) this.#events.emit('newWindow', { kind: 'tab', url })
    })
  }

  /** Holds every document of the session's frames before it is requested and again before it is shown. */
  intercept(session: Session) {
    session.on('Fetch.requestPaused', request => {
      const { requestId } = request
      const reply = this.#mayContinue(request)
        ? session.send('Fetch.continueRequest', { requestId })
        : // With any other reason an error page would replace the current one.
          session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      reply.catch(() => {})
    })
    session.on('Fetch.authRequired', ({ requestId }) => {
      const authChallengeResponse = { response: 'CancelAuth' } as const
      session.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => {})
    })
    return session.send('Fetch.enable', {
      handleAuthRequests: true,
      patterns: [
        { resourceType: 'Document', requestStage: 'Request' },
        { resourceType: 'Document', requestStage: 'Response' },
      ],
    })
  }

  get canGoBack() {
    return this.#position > 0
  }

  get canGoForward() {
    return this.#position < this.#history.length - 1
  }

  /** Resolves when the page has loaded, following any redirects. Rejects if it fails or another load replaces it. */
  load(url: string): Promise<void> {
    this.#abort()
    return new Promise((resolve, reject) => {
      this.#load = { url, documents: [], resolve, reject }
      void this.#start(this.#load)
    })
  }

  stop() {
    this.#session.send('Page.stopLoading').catch(() => {})
    this.#abort()
  }

  async reload() {
    await this.#letGo()
    this.#session.send('Page.reload').catch(() => {})
  }

  async step(distance: 1 | -1) {
    await this.#letGo()
    await this.#readHistory()
    const entry = this.#history[this.#position + distance]
    if (entry) this.#session.send('Page.navigateToHistoryEntry', { entryId: entry.id }).catch(() => {})
  }

  async clearHistory() {
    await this.#session.send('Page.resetNavigationHistory')
    await this.#readHistory()
  }

  /** Called when the user has decided not to leave the page. */
  stay() {
    this.#abort()
  }

  setHead({ title, icons }: { title?: string; icons?: string[] }) {
    if (this.#showsError) return
    if (icons) {
      this.icons = icons
      if (icons.length) this.#events.emit('iconUpdated', { icons })
    }
    if (title !== undefined) this.#setTitle(title)
  }

  /** Called when the page has crashed or closed. */
  ended() {
    this.isLoading = false
    this.isAwaitingServer = false
    this.#document = 'gone'
    this.#abort()
  }

  async #letGo() {
    if (!this.isAwaitingServer && this.#document !== 'gone') await endHungScript(this.#session)
  }

  async #start(load: Load) {
    const { url } = load
    await this.#letGo()
    if (load !== this.#load) return
    // A navigation to the page's own address stays within the document if the address has a fragment.
    if (url === this.url && url.includes('#') && !this.#showsError) {
      load.isReload = true
      return void this.#session.send('Page.reload').catch(() => {})
    }
    try {
      const { errorText, loaderId } = await this.#session.send('Page.navigate', { url })
      load.navigation = loaderId
      // If the page has crashed, that event follows this reply. One more round trip lets it arrive first.
      if (errorText === 'net::ERR_ABORTED') await this.#readHistory()
      // The error page takes over after this reply.
      else if (errorText) this.url = url
      if (errorText) this.#fail(loadFailure(errorText, url), loaderId, load)
      // Without a loader id the navigation stayed within the document.
      else if (loaderId) this.#settle()
      else load.resolve()
    } catch (error) {
      const isInvalid = /invalid URL/.test(String(error))
      this.#fail(loadFailure(isInvalid ? 'ERR_INVALID_URL' : 'ERR_FAILED', url), undefined, load)
    }
  }

  #setLoading(isLoading: boolean) {
    this.isLoading = isLoading
    if (isLoading) return
    this.isAwaitingServer = false
    // A page that stops its own loading fires no load event.
    void this.#finish()
  }

  async #navigated({ url, urlFragment = '', unreachableUrl, loaderId }: Protocol.Page.Frame) {
    // A sandboxed page or a frame of another site can get past the companion script.
    if (url.startsWith('blob:')) this.#session.send('Page.navigate', { url: 'about:blank' }).catch(() => {})
    if (unreachableUrl && this.#returnFromApplicationLink(unreachableUrl)) return
    this.#showsError = unreachableUrl !== undefined
    this.#document = this.#showsError ? 'finished' : 'loading'
    this.url = unreachableUrl ?? url + urlFragment
    this.title = ''
    this.icons = []
    if (this.#load?.isReload) this.#load.navigation ??= loaderId
    this.#load?.documents.push(loaderId)
    if (unreachableUrl === undefined) this.#events.emit('didNavigate', { url: this.url })
    else {
      const failure = loadFailure(this.#errorTexts.get(loaderId) ?? 'ERR_FAILED', this.url)
      this.#fail(failure, loaderId, this.#hasCome(this.#load) ? this.#load : undefined)
    }
    this.#errorTexts.clear()
    await this.#readHistory()
  }

  /**
   * A frame of another site can send the whole page to a native application, which no script or interception can
   * cancel. The engine's error page is then replaced with the page that was there. Returns false for other errors.
   */
  #returnFromApplicationLink(link: string) {
    const isRepeated = performance.now() - this.#returnedAt < minReturnIntervalMs
    if (isWebUrl(link) || !isWebUrl(this.url) || this.#load || isRepeated) return false
    this.#returnedAt = performance.now()
    this.#showsError = true
    this.#document = 'gone'
    const expression = `location.replace(${JSON.stringify(this.url)})`
    this.#session.send('Runtime.evaluate', { expression }).catch(() => {})
    return true
  }

  /** A page can do this many times a second with a history of 100 MB, so the readings leave time for other work. */
  #navigatedWithin(url: string) {
    this.url = url
    this.#events.emit('didNavigateInPage', { url })
    this.#historyTimer ??= setTimeout(() => {
      this.#historyTimer = undefined
      void this.#readHistory()
    }, this.#readingMs * 5).unref()
  }

  async #finish() {
    // The engine refuses to tell the history while an error page takes over.
    if (this.#showsError) return this.#readHistory()
    if (this.#document !== 'loading') return
    this.#document = 'finishing'
    // Reads the title first, because listeners will ask for it.
    await this.#readHistory()
    if (this.#document !== 'finishing') return
    this.#document = 'finished'
    this.#events.emit('didFinishLoad')
    this.#settle()
  }

  /** Calls during a reading share the next one. */
  #readHistory(): Promise<void> {
    const start = () => {
      this.#nextReading = undefined
      this.#reading = this.#readHistoryOnce()
      return this.#reading
    }
    this.#nextReading ??= this.#reading.then(start, start)
    return this.#nextReading
  }

  async #readHistoryOnce() {
    const startedAt = performance.now()
    const history = await this.#session.send('Page.getNavigationHistory').catch(() => undefined)
    this.#readingMs = performance.now() - startedAt
    if (!history) return
    const entry = history.entries[history.currentIndex]
    // Every view starts on a blank page, to which the back button must not lead.
    this.#history = history.entries.filter(({ url }, index) => index > 0 || url !== 'about:blank')
    this.#position = this.#history.indexOf(entry)
    if (entry?.title && entry.url === this.url && !this.#showsError) this.#setTitle(entry.title)
    this.#onChange()
  }

  #setTitle(title: string) {
    if (title === this.title) return
    this.title = title
    this.#events.emit('titleUpdated', { title })
    this.#onChange()
  }

  /**
   * Asks the listeners when the page starts a navigation. A cancelled one is aborted when its request is intercepted.
   */
  #requested = ({ url, disposition }: Protocol.Page.FrameRequestedNavigationEvent) => {
    if (opensWindow(disposition)) return
    this.#refusedUrl = undefined
    if (!this.#events.ask('willNavigate', { url })) this.#refusedUrl = withoutFragment(url)
  }

  #mayContinue({ request, frameId, ...response }: Protocol.Fetch.RequestPausedEvent): boolean {
    const { responseStatusCode = 0, responseHeaders, responseErrorReason } = response
    const isMainFrame = frameId === this.#mainFrameId
    if (isMainFrame) this.isAwaitingServer = !responseStatusCode && !responseErrorReason
    if (!responseStatusCode) return !isMainFrame || withoutFragment(request.url) !== this.#refusedUrl

    const location = responseHeaders?.find(({ name }) => name.toLowerCase() === 'location')?.value
    const isRedirect = responseStatusCode >= 300 && responseStatusCode <= 399
    if (!isRedirect || !location || !URL.canParse(location, request.url)) return true
    const url = new URL(location, request.url).href
    return (!isMainFrame || this.#events.ask('willRedirect', { url })) && isWebUrl(url)
  }

  #hasCome = (load: Load | undefined) =>
    load?.navigation !== undefined && load.documents.includes(load.navigation)

  #settle() {
    if (this.#document !== 'finished' || !this.#hasCome(this.#load)) return
    this.#load!.resolve()
    this.#load = undefined
  }

  #abort() {
    const load = this.#load
    this.#load = undefined
    load?.reject(loadError(loadFailure('ERR_ABORTED', load.url)))
  }

  /** Reports a failure once, although both the reply to `load` and the error page announce it. */
  #fail(failure: LoadFailure, navigation: string | undefined, load: Load | undefined) {
    if (load && load === this.#load) this.#load = undefined
    if (!navigation || navigation !== this.#reportedFailure) this.#events.emit('didFailLoad', failure)
    this.#reportedFailure = navigation
    load?.reject(loadError(failure))
  }
}
