import { setTimeout as delay } from 'node:timers/promises'
import { AppError } from '../../common/app-error'
import type { EmbeddedPage } from './embedded-page'
import type { Overlay } from './overlay'
import { selectOldText, type TypeMode, type TypeResult } from './typing'

/** The engine performs a key's default action, such as moving the focus, only when it gets the key's code. */
const KEY_CODES = new Map([
  ['Backspace', 8],
  ['Tab', 9],
  ['Enter', 13],
  ['Escape', 27],
  ['PageUp', 33],
  ['PageDown', 34],
  ['End', 35],
  ['Home', 36],
  ['ArrowLeft', 37],
  ['ArrowUp', 38],
  ['ArrowRight', 39],
  ['ArrowDown', 40],
  ['Delete', 46],
])

interface ClickResult {
  success: true
  /** True when the page requested a new window. No window opens, and the URL is not followed. */
  newTabOpened: boolean
  navigationOccurred: boolean
}

/**
 * Sends real mouse and keyboard input to elements of the latest snapshot, with the pauses of a fast user. After an
 * abort no further input begins, but a button or key that is down is still released.
 */
export class PageInput {
  constructor(
    private readonly page: EmbeddedPage,
    private readonly overlay: Overlay,
  ) {}

  async click(ref: string, signal?: AbortSignal): Promise<ClickResult> {
    await this.page.run('click-scroll', { ref })
    await delay(100)
    const wantedWindows: string[] = []
    const stopListening = this.page
      .requireView()
      .on('newWindow', ({ url }) => /^https?:/i.test(url) && wantedWindows.push(url))
    try {
      const point = await this.#pointOf(ref)
      await this.overlay.lift(async () => {
        await this.#mouse('mouseMoved', point)
        await delay(20)
        signal?.throwIfAborted()
        await this.#mouse('mousePressed', point)
        await delay(50)
        await this.#mouse('mouseReleased', point)
        await delay(100)
      })
      await delay(400)
    } finally {
      stopListening()
    }
    const newTabOpened = wantedWindows.length > 0
    return { success: true, newTabOpened, navigationOccurred: !newTabOpened }
  }

  async type(ref: string, text: string, mode: TypeMode, signal?: AbortSignal): Promise<TypeResult> {
    const point = await this.#pointOf(ref)
    await this.overlay.lift(async () => {
      signal?.throwIfAborted()
      await this.#mouse('mousePressed', point)
      await this.#mouse('mouseReleased', point)
    })
    await delay(100)
    signal?.throwIfAborted()
    const clearing =
      mode === 'replace'
        ? await selectOldText(this.page)
        : { replaceDegraded: false, replaceFallback: 'none' as const }
    signal?.throwIfAborted()
    await this.page.sendCdpCommand('Input.insertText', { text })
    return { mode, ...clearing }
  }

  async pressKey(key: string, ref?: string, signal?: AbortSignal): Promise<{ success: true }> {
    if (ref) {
      if (!(await this.page.run('focus-element', { ref })))
        throw new AppError('validation', 'Element not found', { elementRef: ref })
      await delay(30)
    }
    signal?.throwIfAborted()
    const press = { key, code: key, windowsVirtualKeyCode: KEY_CODES.get(key) ?? 0 }
    // A form is submitted by the character that Enter produces, not by the key itself.
    const down = key === 'Enter' ? { type: 'keyDown', text: '\r' } : { type: 'rawKeyDown' }
    // The overlay would swallow a key that is meant for the page itself, such as the Escape that closes a dialog.
    await this.overlay.lift(async () => {
      await this.page.sendCdpCommand('Input.dispatchKeyEvent', { ...down, ...press })
      await this.page.sendCdpCommand('Input.dispatchKeyEvent', { type: 'keyUp', ...press })
    })
    await delay(50)
    return { success: true }
  }

  async #pointOf(ref: string) {
    const point = await this.page.run('click-get-coords', { ref })
    if (!point.found) throw new AppError('not_found', 'Element not found', { elementRef: ref })
    return { x: point.x, y: point.y }
  }

  #mouse(type: 'mouseMoved' | 'mousePressed' | 'mouseReleased', point: { x: number; y: number }) {
    this.overlay.pointer = point
    const button = type === 'mouseMoved' ? {} : { button: 'left', clickCount: 1 }
    return this.page.sendCdpCommand('Input.dispatchMouseEvent', { type, ...point, ...button })
  }
}
