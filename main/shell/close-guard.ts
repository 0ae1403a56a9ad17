import type { Application, AppWindow, Cancellable } from '../../runtime/types'
import { log } from '../base/log'
import { sendToWindow } from '../base/window-events'
import { windowsWithBridge } from './deep-link'

/** Blocks closing and quitting while the visible agent run is streaming, so that the window can ask the user first. */
export class CloseGuard {
  /** True while the window reports that the visible conversation's run is streaming. */
  isAgentRunning = false
  /** True while a quit is waiting for the user's confirmation. */
  isQuitting = false
  /** True once the user has confirmed, which lets the next close and quit through. */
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
    // A crashed page cannot ask the user.
    window.on('pageGone', () => this.#reset())
    window.on('closed', () => this.#reset())
  }

  /** Returns true when the quit has to wait. */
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
