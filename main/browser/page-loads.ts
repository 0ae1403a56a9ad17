import { AppError } from '../../common/app-error'
import type { BrowserState, BrowserStatus } from '../../common/browser-status'
import { errorMessage } from '../../common/error-message'
import { untilAborted } from '../../common/until-aborted'
import type { Track } from '../../common/usage-events'
import type { LoadFailure, Off, WebView } from '../../runtime/types'
import { log } from '../base/log'
import { isBrowserNavigationAllowed, navigationBlocked } from './allowed-url'
import type { EmbeddedPage } from './embedded-page'
import type { Overlay } from './overlay'
import { hasFailed, loadUntilUsable, nextLoadEnd } from './page-waits'
import type { ViewportOverride } from './viewport'

const LOAD_TIMEOUT_MS = 10_000

interface Dependencies {
  page: EmbeddedPage
  overlay: Overlay
  viewport: ViewportOverride
  track: Track
  broadcast(changes?: Partial<BrowserStatus>): void
}

interface Load {
  /** The control state before the load. */
  from: BrowserState
  /** Until the new document is committed, the old one may still report that it has finished loading. */
  hasCommitted: boolean
}

/** Navigates the page and restores the previous control state afterwards. */
export class PageLoads {
  /** The latest load. It is in progress while the state is "opening". */
  #load: Load | undefined
  #equipping = Promise.resolve()
  /** Set while a caller is waiting for a web view in order to open the page. */
  #awaitingView: Promise<WebView> | undefined

  constructor(private readonly dependencies: Dependencies) {}

  watch(view: WebView): Off[] {
    return [
      view.on('didNavigate', () => {
        if (this.#load) this.#load.hasCommitted = true
      }),
      view.on('didFinishLoad', () => this.#finished()),
      view.on('didFailLoad', failure => this.#failed(failure)),
    ]
  }

  /** The state of control that does not change during a load. */
  get controlState(): BrowserState {
    const { state } = this.dependencies.page
    return state === 'opening' ? this.#load!.from : state
  }

  /** Gives the page to the user. Returns whether it is still loading, which can take minutes. */
  leaveToUser(): boolean {
    const { page } = this.dependencies
    const isLoading = page.state === 'opening'
    if (isLoading) this.#load!.from = 'user_control'
    else {
      page.requireState('agent_control')
      page.state = 'user_control'
    }
    return isLoading
  }

  async open(url: string, signal?: AbortSignal) {
    const { page, broadcast } = this.dependencies
    const report = this.#reportsOf('open', url)
    this.dependencies.track('browser_open_start', { url })
    page.requireState('idle')
    report.requireAllowed()
    const { view, load } = await this.#beginWithView(signal)
    await report.outcomeOf(async visit => {
      try {
        await this.#loadUntilAborted(view, url, signal)
      } catch (error) {
        if (!visit.aborted && load === this.#load) {
          page.state = 'idle'
          // The engine keeps running as long as it shows a page, even if that is only an error.
          await view.load('about:blank').catch(() => {})
          if (load === this.#load) broadcast({ url: '', title: '' })
        }
        throw error
      }
      this.#restore(load)
      await view.clearHistory().catch(error => log.warn('[BrowserHost] The history stays:', error))
      await this.#equipping
      if (!visit.aborted && page.state === 'agent_control') broadcast()
    })
  }

  async navigate(url: string, signal?: AbortSignal) {
    const { page, broadcast } = this.dependencies
    const report = this.#reportsOf('navigate', url)
    this.dependencies.track('browser_navigate_start', { url, from_state: page.state })
    page.requireState('agent_control', 'user_control')
    report.requireAllowed()

    const load = this.#begin()
    await report.outcomeOf(async visit => {
      try {
        await this.#loadUntilAborted(page.requireView(), url, signal)
      } catch (error) {
        if (!visit.aborted && load === this.#load) {
          this.#restore(load)
          broadcast()
        }
        throw error
      }
      this.#restore(load)
      await this.#equipping
    })
  }

  /** Waits for other navigations to finish and then opens the URL. A page that was closed meanwhile stays closed. */
  async ensureOpen(url: string, signal?: AbortSignal) {
    const { page } = this.dependencies
    while (this.#awaitingView)
      await untilAborted(
        this.#awaitingView.catch(() => {}),
        signal,
      )
    if (page.state === 'idle') return this.open(url, signal)
    const { visit } = page
    while (page.state === 'opening') await this.untilEnd(signal)
    visit.throwIfAborted()
    signal?.throwIfAborted()
    return this.navigate(url, signal)
  }

  /** Waits for the load in progress. Throws if it fails. */
  async untilEnd(signal?: AbortSignal) {
    const load = this.#load!
    const end = await untilAborted(nextLoadEnd(this.dependencies.page.view, LOAD_TIMEOUT_MS), signal)
    if (typeof end === 'object')
      throw new AppError('browser_navigation_failed', `页面加载失败: ${end.code} - ${end.description}`, {
        errorCode: end.code,
        errorDescription: end.description,
      })
    this.#restore(load)
  }

  /** Drops the pending waits of the previous page, so that they do not block the next one. */
  forget() {
    this.#equipping = Promise.resolve()
  }

  async #loadUntilAborted(view: WebView, url: string, signal?: AbortSignal) {
    const load = this.#load
    try {
      await untilAborted(loadUntilUsable(view, url, LOAD_TIMEOUT_MS), signal)
    } catch (error) {
      if (signal?.aborted && load === this.#load && !view.isDestroyed) view.stop()
      throw error
    }
  }

  async #beginWithView(signal?: AbortSignal) {
    this.#awaitingView = untilAborted(this.dependencies.page.viewReady(), signal)
    try {
      const view = await this.#awaitingView
      this.dependencies.page.requireState('idle')
      return { view, load: this.#begin() }
    } finally {
      this.#awaitingView = undefined
    }
  }

  #begin(): Load {
    this.#load = { from: this.dependencies.page.state, hasCommitted: false }
    this.dependencies.page.state = 'opening'
    return this.#load
  }

  #finished() {
    const { state } = this.dependencies.page
    if (state === 'opening' && this.#load?.hasCommitted) this.#restore(this.#load)
    // The page navigated by itself or went back in its history.
    if (state === 'agent_control') this.#equip()
  }

  #failed(failure: LoadFailure) {
    const { page, broadcast } = this.dependencies
    if (page.state !== 'opening' || !hasFailed(failure)) return
    page.state = this.#load!.from
    broadcast({ url: failure.url, title: '' })
  }

  #restore(load: Load) {
    const { page, broadcast } = this.dependencies
    if (page.state !== 'opening' || load !== this.#load) return
    page.state = load.from === 'user_control' ? 'user_control' : 'agent_control'
    broadcast()
    if (page.state === 'agent_control') this.#equip()
  }

  /** Applies the overlay and the viewport again, since a new document has neither. */
  #equip() {
    const { page, overlay, viewport } = this.dependencies
    const equip = async (before: Promise<void>) => {
      await before
      if (page.state !== 'agent_control') return
      await page.attachDebugger()
      await overlay.inject()
      await viewport.apply()
    }
    this.#equipping = equip(this.#equipping).catch(error => {
      const level = page.state === 'agent_control' ? 'error' : 'debug'
      log[level]('[BrowserHost] Failed to prepare the page for automation:', error)
    })
  }

  #reportsOf(kind: 'open' | 'navigate', url: string) {
    const { page, track } = this.dependencies
    const startedAt = Date.now()
    const duration = () => ({ url, duration_ms: Date.now() - startedAt })
    const failed = (error: unknown) => {
      track(`browser_${kind}_failed`, { ...duration(), error_message: errorMessage(error) })
      return error
    }
    return {
      requireAllowed() {
        if (!isBrowserNavigationAllowed(url)) throw failed(navigationBlocked(url))
      },
      /** A page that was closed or crashed during the load counts as not loaded, whatever the engine reports. */
      async outcomeOf(load: (visit: AbortSignal) => Promise<void>) {
        const { visit } = page
        try {
          await load(visit)
          visit.throwIfAborted()
        } catch (error) {
          throw failed(visit.aborted ? visit.reason : error)
        }
        track(`browser_${kind}_complete`, {
          ...duration(),
          ...(kind === 'navigate' && { to_state: page.state }),
        })
      },
    }
  }
}
