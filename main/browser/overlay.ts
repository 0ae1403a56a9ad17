import { within } from '../../common/within'
import { log } from '../base/log'
import type { EmbeddedPage } from './embedded-page'
import type { PageScripts } from './page-scripts'

const LEAVE_LIMIT_MS = 2000

/** Keeps the user's hands off the page while automation works in it, and names the brand that a scheduled run serves. */
export class Overlay {
  /** Set exactly while a scheduled run has the browser to itself. */
  brand: string | null = null

  constructor(
    private readonly page: EmbeddedPage,
    private readonly scripts: PageScripts,
  ) {}

  /** Does no harm when it is there already. */
  async inject() {
    const brandName = JSON.stringify(this.brand)
    await this.page.sendCdpCommand('Runtime.evaluate', {
      expression: `globalThis.__velmora_brandName = ${brandName}; ${this.scripts.load('overlay-inject')}`,
    })
  }

  async remove() {
    await this.page.sendCdpCommand('Runtime.evaluate', { expression: this.scripts.load('overlay-remove') })
  }

  /**
   * For the user, who holds the page already: automation can send nothing more, so that this is the last word. A page
   * that hangs doesn't hold the user up.
   */
  async leave() {
    const { view } = this.page
    await this.page.attachDebugger()
    const removal = view?.debugger.send('Runtime.evaluate', {
      expression: this.scripts.load('overlay-remove'),
    })
    await within(LEAVE_LIMIT_MS, Promise.resolve(removal), () => new Error('The page hangs')).catch(() => {})
  }

  /** Lifts it for the program's own hand; it is back afterwards, whatever happens. */
  async lift<T>(work: () => Promise<T>): Promise<T> {
    await this.remove()
    try {
      return await work()
    } finally {
      await this.inject()
    }
  }

  async setBrand(name: string | null) {
    this.brand = name
    if (this.page.state === 'user_control') return
    // With no page under automation the next one will show the name.
    await this.inject().catch(error => log.debug('[BrowserHost] The banner follows later:', error))
  }
}
