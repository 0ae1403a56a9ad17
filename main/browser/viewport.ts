import { AppError } from '../../common/app-error'
import type { ViewportSize } from '../../common/browser-status'
import { log } from '../base/log'
import type { EmbeddedPage } from './embedded-page'
import type { Measure } from './page-measures'

export interface ContainerBounds {
  left: number
  width: number
  height: number
}

/** Gives automation a viewport that is narrower than the page's container in the window. */
export class ViewportOverride {
  #requested: ViewportSize | null = null
  #container = { width: 1280, height: 800 }

  constructor(
    private readonly page: EmbeddedPage,
    private readonly measure: Measure,
  ) {}

  /** The override lasts only as long as the debugger stays attached. */
  get inEffect(): ViewportSize | null {
    return this.page.state === 'agent_control' ? this.#requested : null
  }

  async set(width: number, height?: number) {
    this.#requireControl('设置')
    this.#requested = { width, height: height ?? 0 }
    await this.measure(
      'browser_cdp_viewport_set',
      () => this.apply(),
      (applied = { width, height: height ?? 0 }, error) => ({
        viewport_width: width,
        viewport_height: height,
        effective_width: error ? 0 : applied.width,
        effective_height: error ? 0 : applied.height,
      }),
    )
  }

  /** Applies the override and returns the page's new size, or nothing if no override is requested. */
  async apply() {
    this.#requireControl('应用')
    if (!this.#requested || !this.page.view) return
    const size = {
      width: Math.min(this.#requested.width, this.#container.width),
      height: this.#container.height,
    }
    await this.page.sendCdpCommand('Emulation.setDeviceMetricsOverride', {
      ...size,
      deviceScaleFactor: 0,
      mobile: false,
    })
    return size
  }

  clear(): Promise<void> {
    this.forget()
    return this.measure('browser_cdp_viewport_clear', () => this.#clearInPage())
  }

  forget() {
    this.#requested = null
  }

  updateContainer({ width, height }: ContainerBounds) {
    // A container without a size is hidden, so the page keeps its previous size.
    if (!(width > 0 && height > 0)) return
    this.#container = { width, height }
    if (this.inEffect)
      this.apply().catch(error => log.error('[BrowserHost] Failed to fit the viewport:', error))
  }

  async #clearInPage() {
    const { view, state } = this.page
    const method = 'Emulation.clearDeviceMetricsOverride'
    if (!view) return
    if (state === 'agent_control') await this.page.sendCdpCommand(method)
    if (state !== 'user_control') return
    // The debugger is not kept attached while the user controls the page.
    await this.page.attachDebugger()
    try {
      await view.debugger.send(method)
    } finally {
      await this.page.detachDebugger()
    }
  }

  #requireControl(action: '设置' | '应用') {
    const { state } = this.page
    if (state === 'agent_control') return
    throw new AppError(
      'validation',
      `viewport 虚拟化错误: 仅在 agent_control 状态下允许${action} viewport，当前状态: ${state}`,
      { currentState: state },
    )
  }
}
