import { setTimeout as delay } from 'node:timers/promises'
import { within } from '../../common/within'
import { log } from '../base/log'
import type { EmbeddedPage } from './embedded-page'
import type { PageScripts } from './page-scripts'

/** A hanging page, or one whose next page's server does not answer, holds commands back. */
const PATIENCE_MS = 2000

/** Blocks user input while automation works in the page, and shows which brand a scheduled run is working for. */
export class Overlay {
  /** Set only while a scheduled run has exclusive use of the browser. */
  brand: string | null = null

  /** Where automation has left the mouse pointer. */
  pointer = { x: 0, y: 0 }

  constructor(
    private readonly page: EmbeddedPage,
    private readonly scripts: PageScripts,
  ) {}

  /** Injects the overlay. This is harmless if it is already there. */
  async inject() {
    const known = { __velmora_brandName: this.brand, __velmora_pointer: this.pointer }
    await this.page.sendCdpCommand('Runtime.evaluate', {
      expression: `Object.assign(globalThis, ${JSON.stringify(known)}); ${this.scripts.load('overlay-inject')}`,
    })
  }

  /** Injects the overlay without waiting for a page that holds the command back. It then follows by itself. */
  async restore() {
    const injection = this.inject()
    injection.catch(error => log.debug('[BrowserHost] The overlay follows with the next page:', error))
    await Promise.race([injection, delay(PATIENCE_MS)])
  }

  async remove() {
    await this.page.sendCdpCommand('Runtime.evaluate', { expression: this.scripts.load('overlay-remove') })
  }

  /**
   * Removes the overlay after the user has taken over. Automation can no longer send commands, so nothing restores
   * it. A hanging page does not delay the takeover.
   */
  async leave() {
    const { view } = this.page
    await this.page.attachDebugger()
    const removal = view?.debugger.send('Runtime.evaluate', {
      expression: this.scripts.load('overlay-remove'),
    })
    await within(PATIENCE_MS, Promise.resolve(removal), () => new Error('The page hangs')).catch(() => {})
  }

  /** Removes the overlay while `work` sends input, and always restores it afterwards. */
  async lift<T>(work: () => Promise<T>): Promise<T> {
    await this.remove()
    try {
      return await work()
    } finally {
      // The input has been sent, and a click on a link may have ended the page.
      await this.restore().catch(() => {})
    }
  }

  async setBrand(name: string | null) {
    this.brand = name
    if (this.page.state === 'user_control') return
    // If automation controls no page now, the next page will show the name.
    await this.inject().catch(error => log.debug('[BrowserHost] The banner follows later:', error))
  }
}
