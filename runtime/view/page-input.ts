import { setImmediate as nextTask } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { Session } from '../engine/protocol'
import type { Box, ClipboardContent, KeyPress, MouseAction, Point, UserAction, WheelTurn } from './messages'
import type { PageStream } from './page-stream'
import { SmoothScroll } from './smooth-scroll'

const control = 2
const meta = 4
const shift = 8
const numberPad = 3
const COPY = 1
const commandKey = process.platform === 'darwin' ? meta : control

/** A headless engine has no menu to handle these shortcuts, so the editing commands are sent explicitly. */
const editingCommands: Record<string, string> = {
  KeyA: 'selectAll',
  KeyC: 'copy',
  KeyX: 'cut',
  KeyV: 'paste',
  KeyZ: 'undo',
  KeyY: 'redo',
}

function editingCommand({ code, modifiers }: KeyPress): string | undefined {
  if ((modifiers & ~shift) !== commandKey) return
  if (modifiers & shift) return code === 'KeyZ' ? 'redo' : code === 'KeyV' ? 'pasteAndMatchStyle' : undefined
  return editingCommands[code]
}

/** Enter does not count: it often submits a form, and the navigation would interrupt the screenshot of the field. */
const editsField = ({ type, key }: KeyPress) => type === 'down' && key !== 'Enter'

/** A file dialog or a copy within this time after user input counts as caused by the user. */
const consequenceMs = 3000

/** Forwards the user's input to a page, in order. */
export class PageInput {
  lastPress: Point = { x: 0, y: 0 }
  /** Set while a mouse button is held. */
  #drag: { within?: Box } | undefined
  #usedAt = -consequenceMs
  #sent: Promise<unknown> = Promise.resolve()
  /** Resolves when the screenshot of the field after the last key has begun. */
  #typed: Promise<unknown> = Promise.resolve()
  readonly #moves = new Latest<MouseAction>(
    action => this.#sendWhole(withPressure(action)),
    (_, next) => next,
  )
  readonly #turns = new Latest<WheelTurn>(
    turn => this.#sendWhole({ type: 'mouseWheel', ...turn }),
    (before, next) => ({ ...next, deltaX: before.deltaX + next.deltaX, deltaY: before.deltaY + next.deltaY }),
  )
  readonly #scroll = new SmoothScroll(turn => this.#turns.send(turn))
  readonly #session: Session
  readonly #stream: PageStream
  readonly #fillClipboard: (content: ClipboardContent) => Promise<void>

  constructor(
    session: Session,
    stream: PageStream,
    fillClipboard: (content: ClipboardContent) => Promise<void>,
  ) {
    this.#session = session
    this.#stream = stream
    this.#fillClipboard = fillClipboard
  }

  /** True if the user has clicked or typed in this view recently. */
  get isInUse() {
    return performance.now() - this.#usedAt < consequenceMs
  }

  /** The engine sends each event to the frame under it, so a drag that leaves a frame of another site would break off. */
  confineDrag(box: Box) {
    if (this.#drag) this.#drag.within = box
  }

  act(action: UserAction) {
    if (action.type === 'mouse') action = { type: 'mouse', action: this.#trackDrag(action.action) }
    if (action.type === 'wheel') return this.#scroll.turn(action.turn)
    if (action.type === 'mouse' && action.action.type === 'mouseMoved') return this.#moves.send(action.action)
    this.#usedAt = performance.now()
    this.#sent = this.#sent.then(() => this.#send(action)).catch(() => {})
  }

  #trackDrag(action: MouseAction): MouseAction {
    const box = this.#drag?.within
    if (action.type === 'mousePressed') {
      this.lastPress = action
      this.#drag = {}
      return action
    }
    if (!action.buttons) this.#drag = undefined
    if (!box) return action
    const clamp = (value: number, start: number, length: number) =>
      Math.min(Math.max(value, start + 1), start + length - 2)
    return { ...action, x: clamp(action.x, box.x, box.width), y: clamp(action.y, box.y, box.height) }
  }

  /** Resolves when the action has been sent, without waiting for the page to handle it. */
  async #send(action: Exclude<UserAction, { type: 'wheel' }>) {
    if (action.type === 'mouse') await this.#typed
    await this.#stream.whole()
    if (action.type === 'paste') await this.#fillClipboard(action.content)
    this.#moves.flush()
    this.#turns.flush()
    const types = action.type === 'key' ? editsField(action.press) : !['mouse', 'drag'].includes(action.type)
    if (types) this.#stream.holdFrames()
    this.#dispatch(action).catch(() => {})
    // The screenshot does not wait for the page's reply, so that one frame serves both. Keys that are already queued
    // are sent before it.
    if (types) this.#typed = nextTask().then(() => void this.#stream.showField())
  }

  /** Sends synchronously unless a patch is being captured, so that later events cannot overtake it. */
  async #sendWhole(event: Protocol.Input.DispatchMouseEventRequest) {
    if (this.#stream.isInPart) await this.#stream.whole()
    await this.#session.send('Input.dispatchMouseEvent', event)
  }

  #dispatch(action: Exclude<UserAction, { type: 'wheel' }>): Promise<unknown> {
    const session = this.#session
    switch (action.type) {
      case 'mouse':
        return session.send('Input.dispatchMouseEvent', withPressure(action.action))
      case 'drag': {
        const { files, ...drag } = action.drag
        // Before the drop, the page is to learn only that there are files.
        const data = { items: [], files: files.length ? files : ['/'], dragOperationsMask: COPY }
        return session.send('Input.dispatchDragEvent', { ...drag, data })
      }
      case 'key':
      case 'paste':
        return session.send('Input.dispatchKeyEvent', keyEvent(action.press))
      case 'compose':
        return this.#compose(action.text, action.caret)
      case 'insert':
        // Empty text means that the composition was cancelled.
        return action.text ? session.send('Input.insertText', { text: action.text }) : this.#compose('', 0)
    }
  }

  #compose(text: string, caret: number) {
    return this.#session.send('Input.imeSetComposition', { text, selectionStart: caret, selectionEnd: caret })
  }
}

/** Pages see this as the pointer's pressure, which is 0.5 for a pressed mouse. */
const withPressure = (action: MouseAction) => ({ ...action, force: action.buttons ? 0.5 : 0 })

function keyEvent(press: KeyPress): Protocol.Input.DispatchKeyEventRequest {
  const { key, code, keyCode, location, modifiers, isRepeat, text } = press
  const isDown = press.type === 'down'
  const command = isDown ? editingCommand(press) : undefined
  return {
    type: !isDown ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown',
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    location: location === numberPad ? 0 : location,
    isKeypad: location === numberPad,
    modifiers,
    autoRepeat: isRepeat,
    text: isDown ? text : undefined,
    commands: command ? [command] : undefined,
  }
}

/** Sends one value at a time and merges those that arrive meanwhile, so that a slow page builds up no backlog. */
class Latest<T> {
  #isBusy = false
  #next: T | undefined
  readonly #dispatch: (value: T) => Promise<unknown>
  readonly #merge: (before: T, next: T) => T

  constructor(dispatch: (value: T) => Promise<unknown>, merge: (before: T, next: T) => T) {
    this.#dispatch = dispatch
    this.#merge = merge
  }

  send(value: T) {
    this.#next = this.#next ? this.#merge(this.#next, value) : value
    if (!this.#isBusy) this.#dispatchNext()
  }

  /** Sends the waiting value now, so that the next event cannot overtake it. */
  flush() {
    if (this.#next) this.#dispatchNext()
  }

  #dispatchNext() {
    const value = this.#next!
    this.#next = undefined
    this.#isBusy = true
    const done = () => {
      this.#isBusy = false
      if (this.#next) this.#dispatchNext()
    }
    this.#dispatch(value).then(done, done)
  }
}
