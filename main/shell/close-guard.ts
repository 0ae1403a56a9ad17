import type { Application, AppWindow, Cancellable } from '../../runtime/types'
import { log } from '../base/log'
import { sendToWindow } from '../base/window-events'
import { windowsWithBridge } from './deep-link'

/** Holds a close or a quit back while an agent run streams that the user watches, and lets the window ask. */
export class CloseGuard {
  /** The window says that the visible conversation's run streams. */
  isAgentRunning = false
  /** A quit waits for the user's answer. */
  isQuitting = false
  /** The user has agreed: the next close and quit pass. */
  forceClose = false

  constructor(
    private readonly application: Application,
    private readonly isOn = process.env.DISABLE_CLOSE_CONFIRM !== 'true',
  ) {}

  watch(window: AppWindow) {
    window.on('close', event => {
      if (!this.#holds()) return
      event.preventDefault()
      sendToWindow(window, 'window:close-request', undefined)
    })
    // A page that is gone can't answer.
    window.on('pageGone', () => this.#reset())
    window.on('closed', () => this.#reset())
  }

  /** True when the quit has to wait. */
  holdsQuit(quit: Cancellable): boolean {
    if (!this.#holds()) return false
    quit.preventDefault()
    if (!this.isQuitting)
      sendToWindow(windowsWithBridge(this.application)[0], 'window:close-request', undefined)
    this.isQuitting = true
    return true
  }

  confirm(window: AppWindow) {
    const wasQuitting = this.isQuitting
    this.isAgentRunning = false
    this.forceClose = true
    if (!window.isDestroyed) window.close()
    if (wasQuitting) this.application.quit()
  }

  cancel() {
    this.isQuitting = false
    this.forceClose = false
    log.info('[index] cancelClose: reset isQuitting and forceClose to false')
  }

  #holds() {
    return this.isOn && this.isAgentRunning && !this.forceClose
  }

  #reset() {
    this.isAgentRunning = false
    this.isQuitting = false
    this.forceClose = false
  }
}
