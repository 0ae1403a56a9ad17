import type { Session } from '../engine/protocol'
import type { KeyPress, MouseAction, WheelTurn } from './messages'
import { SmoothScroll } from './smooth-scroll'

const control = 2
const meta = 4
const shift = 8
const commandKey = process.platform === 'darwin' ? meta : control

/** What the engine does only when told by name: its keyboard shortcuts belong to a menu that nobody sees. */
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

/** Gives a page what the user does in its picture. */
export class PageInput {
  readonly #moves = new Latest<MouseAction>(
    action => this.#dispatchMouse(action),
    (_, next) => next,
  )
  readonly #turns = new Latest<WheelTurn>(
    turn => this.session.send('Input.dispatchMouseEvent', { type: 'mouseWheel', ...turn }),
    (before, next) => ({ ...next, deltaX: before.deltaX + next.deltaX, deltaY: before.deltaY + next.deltaY }),
  )
  readonly #scroll = new SmoothScroll(turn => this.#turns.send(turn))

  constructor(private readonly session: Session) {}

  async mouse(action: MouseAction) {
    if (action.type === 'mouseMoved') return this.#moves.send(action)
    this.#flush()
    await this.#dispatchMouse(action)
  }

  wheel(turn: WheelTurn) {
    this.#scroll.turn(turn)
  }

  async key(press: KeyPress) {
    this.#flush()
    const { key, code, keyCode, location, modifiers, isRepeat, text } = press
    const command = press.type === 'down' ? editingCommand(press) : undefined
    await this.session.send('Input.dispatchKeyEvent', {
      type: press.type === 'up' ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown',
      key,
      code,
      windowsVirtualKeyCode: keyCode,
      location: location === 3 ? 0 : location,
      isKeypad: location === 3,
      modifiers,
      autoRepeat: isRepeat,
      text: press.type === 'down' ? text : undefined,
      commands: command ? [command] : undefined,
    })
  }

  async compose(text: string, caret: number) {
    await this.session.send('Input.imeSetComposition', { text, selectionStart: caret, selectionEnd: caret })
  }

  async insert(text: string) {
    // An empty composition is a cancelled one.
    await (text ? this.session.send('Input.insertText', { text }) : this.compose('', 0))
  }

  #flush() {
    this.#moves.flush()
    this.#turns.flush()
  }

  #dispatchMouse = (action: MouseAction) => this.session.send('Input.dispatchMouseEvent', action)
}

/** Sends one at a time; what comes meanwhile is merged, so that a slow page never falls behind the hand. */
class Latest<T> {
  #isBusy = false
  #next: T | undefined

  constructor(
    private readonly dispatch: (value: T) => Promise<unknown>,
    private readonly merge: (before: T, next: T) => T,
  ) {}

  send(value: T) {
    this.#next = this.#next ? this.merge(this.#next, value) : value
    if (!this.#isBusy) this.#dispatchNext()
  }

  /** What comes after must not overtake. */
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
    this.dispatch(value).then(done, done)
  }
}
