import type { Application, AppWindow, Cancellable } from '../../runtime/types'
import { log } from '../base/log'
import { sendToWindow } from '../base/window-events'
import { windowsWithBridge } from './deep-link'

/** A busy page may take seconds to react. One that stays silent for longer cannot be closed any other way. */
const REACTION_TIMEOUT_MS = 10_000

/**
 * Blocks closing and quitting while the visible agent run is streaming, an article is being posted or the page holds
 * unsaved text, so that the window can save the text and ask the user first.
 */
export class CloseGuard {
  /** True while the window reports that the visible conversation's run is streaming. */
  isAgentRunning = false
  /** True while the window reports text that is not in its file yet, or files that are being imported. */
  hasUnsavedText = false
  /** True while an article is being posted, which only the main process knows. */
  isPublishing = false
  /** True while a quit is waiting for the user's confirmation. */
  isQuitting = false
  /** True once the user has confirmed, which lets the next close and quit through. */
  forceClose = false
  #reactionTimer: NodeJS.Timeout | undefined

  constructor(
    private readonly application: Application,
    private readonly isOn = process.env.DISABLE_CLOSE_CONFIRM !== 'true',
  ) {}

  watch(window: AppWindow) {
    window.on('close', event => {
      if (!this.#holds()) return
      event.preventDefault()
      this.#ask(window)
    })
    // A crashed page cannot ask the user.
    window.on('pageGone', () => this.#reset())
    window.on('closed', () => this.#reset())
  }

  /** Returns true when the quit has to wait. */
  holdsQuit(quit: Cancellable): boolean {
    const [window] = windowsWithBridge(this.application)
    if (!window || !this.#holds()) return false
    quit.preventDefault()
    if (!this.isQuitting) this.#ask(window)
    this.isQuitting = true
    return true
  }

  /**
   * The page has received the request. From now on it may take as long as the user needs, but a hung page must not keep
   * the window open.
   */
  noteReaction(window: AppWindow) {
    this.#stopWaiting()
    this.#reactionTimer = setTimeout(() => {
      const timer = this.#closeAfterTimeout(window)
      window.untilResponsive().then(
        () => this.#reactionTimer === timer && this.noteReaction(window),
        () => {}, // The page is gone.
      )
    }, REACTION_TIMEOUT_MS)
  }

  confirm(window: AppWindow) {
    this.#stopWaiting()
    const wasQuitting = this.isQuitting
    this.isAgentRunning = false
    this.forceClose = true
    if (!window.isDestroyed) window.close()
    if (wasQuitting) this.application.quit()
  }

  cancel() {
    this.#stopWaiting()
    this.isQuitting = false
    this.forceClose = false
    log.info('[index] cancelClose: reset isQuitting and forceClose to false')
  }

  #ask(window: AppWindow) {
    sendToWindow(window, 'window:close-request', undefined)
    if (!this.#reactionTimer) this.#closeAfterTimeout(window)
  }

  #closeAfterTimeout(window: AppWindow) {
    this.#reactionTimer = setTimeout(() => {
      log.warn('[index] The page does not react to the close request, closing without it')
      this.confirm(window)
    }, REACTION_TIMEOUT_MS)
    return this.#reactionTimer
  }

  #stopWaiting() {
    clearTimeout(this.#reactionTimer)
    this.#reactionTimer = undefined
  }

  #holds() {
    const isBusy = this.isAgentRunning || this.hasUnsavedText || this.isPublishing
    return this.isOn && isBusy && !this.forceClose
  }

  #reset() {
    this.#stopWaiting()
    this.isAgentRunning = false
    this.hasUnsavedText = false
    this.isQuitting = false
    this.forceClose = false
  }
}
