import type { Protocol } from 'devtools-protocol'
import type { Session } from '../engine/protocol'

type State = NonNullable<Protocol.Browser.Bounds['windowState']>
type StateEvent = 'minimize' | 'restore' | 'maximize' | 'unmaximize'

export interface Size {
  width: number
  height: number
}

interface FrameSize extends Size {
  minWidth?: number
  minHeight?: number
}

interface Area extends Size {
  left: number
  top: number
}

/** The window manager reports a new state shortly after the page notices it. */
const readingDelaysMs = [0, 150]
const resizeEndMs = 400
/** On Linux the window manager draws its title bar and borders outside the bounds, and does not report their size. */
const frame = process.platform === 'linux' ? { top: 44, side: 6 } : { top: 0, side: 0 }

/** Manages a window's position, minimum size and minimised or maximised state. */
export class WindowFrame {
  state: State = 'normal'
  /** Never larger than what fits on the screen. */
  #minimum: Size = { width: 0, height: 0 }
  #isGone = false
  #resizeEnd: NodeJS.Timeout | undefined
  readonly #browser: Session
  readonly #windowId: number
  readonly #size: FrameSize
  readonly #onEvent: (event: StateEvent) => void

  constructor(browser: Session, windowId: number, size: FrameSize, onEvent: (event: StateEvent) => void) {
    this.#browser = browser
    this.#windowId = windowId
    this.#size = size
    this.#onEvent = onEvent
  }

  async centreIn(free: Area) {
    const { minWidth = 0, minHeight = 0 } = this.#size
    this.#minimum = centred({ width: minWidth, height: minHeight }, free)
    await this.#set(centred(this.#size, free))
  }

  /** "normal" restores a minimised window to its previous state, which may be maximised. */
  async setState(windowState: State) {
    await this.#set({ windowState })
    await this.#read()
  }

  mayHaveChanged() {
    for (const delay of readingDelaysMs) setTimeout(() => void this.#read(), delay)
  }

  gone() {
    this.#isGone = true
    clearTimeout(this.#resizeEnd)
  }

  async #read() {
    const browser = this.#browser
    const windowId = this.#windowId
    const reply = await browser.send('Browser.getWindowBounds', { windowId }).catch(() => undefined)
    if (!reply || this.#isGone) return
    const before = this.state
    this.state = reply.bounds.windowState ?? 'normal'
    const event = stateEvent(before, this.state)
    if (event) this.#onEvent(event)
    this.#keepMinimumSize(reply.bounds)
  }

  /** The engine has no minimum size, so a window that is too small grows back when the resizing ends. */
  #keepMinimumSize({ width = 0, height = 0 }: Protocol.Browser.Bounds) {
    clearTimeout(this.#resizeEnd)
    const { width: minWidth, height: minHeight } = this.#minimum
    if (this.state !== 'normal' || (width >= minWidth && height >= minHeight)) return
    const grown = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) }
    this.#resizeEnd = setTimeout(() => void this.#set(grown), resizeEndMs)
  }

  async #set(bounds: Protocol.Browser.Bounds) {
    const browser = this.#browser
    const windowId = this.#windowId
    await browser.send('Browser.setWindowBounds', { windowId, bounds }).catch(() => {})
  }
}

/** Returns bounds in the middle of the screen's free area, shrunk so that the window fits with its frame. */
export function centred(size: Size, free: Area): Area {
  const room = { width: free.width - 2 * frame.side, height: free.height - frame.top - frame.side }
  const width = Math.min(size.width, room.width)
  const height = Math.min(size.height, room.height)
  const left = free.left + frame.side + Math.floor((room.width - width) / 2)
  const top = free.top + frame.top + Math.floor((room.height - height) / 2)
  return { left, top, width, height }
}

function stateEvent(before: State, after: State): StateEvent | undefined {
  if (before === after) return undefined
  if (after === 'minimized') return 'minimize'
  if (before === 'minimized') return 'restore'
  if (after === 'maximized') return 'maximize'
  return before === 'maximized' ? 'unmaximize' : undefined
}
