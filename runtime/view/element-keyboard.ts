import { toClipboardItem } from './clipboard-item'
import type { Box, ClipboardContent, FromElement, KeyPress } from './messages'

export const modifiersOf = (event: KeyboardEvent | MouseEvent) =>
  (event.altKey ? 1 : 0) | (event.ctrlKey ? 2 : 0) | (event.metaKey ? 4 : 0) | (event.shiftKey ? 8 : 0)

const isMac = navigator.platform.startsWith('Mac')

/** What the key types; shortcuts type nothing, but AltGr reports Ctrl and Alt and does type. */
function typedBy(event: KeyboardEvent): string | undefined {
  if (event.key === 'Enter') return '\r'
  const isShortcut = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')
  return [...event.key].length === 1 && !isShortcut ? event.key : undefined
}

const pressOf = (type: KeyPress['type'], event: KeyboardEvent): KeyPress => {
  const text = typedBy(event)
  return {
    type,
    key: event.key,
    code: event.code,
    keyCode: event.keyCode,
    location: event.location,
    modifiers: event.getModifierState('AltGraph') && text ? 0 : modifiersOf(event),
    isRepeat: event.repeat,
    text,
  }
}

/** The text comes to the field by itself: from an input method (229) or a key that no keyboard has (0). */
const isWriting = ({ isComposing, keyCode }: KeyboardEvent) => isComposing || keyCode === 229 || keyCode === 0

const isPaste = (event: KeyboardEvent) =>
  !event.altKey &&
  (event.key === 'Insert'
    ? event.shiftKey && !event.ctrlKey
    : event.code === 'KeyV' && (isMac ? event.metaKey : event.ctrlKey))

/** An unseen field takes the keys: the only place where the user's input method and clipboard work. */
export class Keyboard {
  readonly field = document.createElement('textarea')
  #paste: KeyPress | undefined
  #isComposing = false

  constructor(private readonly tell: (message: FromElement) => void) {
    const { field } = this
    field.autocomplete = 'off'
    field.spellcheck = false
    field.ariaHidden = 'true'
    field.addEventListener('focus', () => {
      active = this
      tell({ type: 'focus', hasFocus: true })
    })
    field.addEventListener('blur', () => {
      if (active === this) active = undefined
      tell({ type: 'focus', hasFocus: false })
    })
    field.addEventListener('compositionupdate', ({ data }) =>
      tell({ type: 'compose', text: data, caret: data.length }),
    )
    field.addEventListener('compositionstart', () => {
      this.#isComposing = true
    })
    field.addEventListener('compositionend', ({ data }) => {
      this.#isComposing = false
      field.value = ''
      tell({ type: 'insert', text: data })
    })
    field.addEventListener('input', event => {
      // Ordinary keys never get here: this comes from an emoji panel, dictation or a screen keyboard.
      const { isComposing, inputType, data } = event as InputEvent
      if (isComposing || inputType === 'insertCompositionText') return
      field.value = ''
      if (data) tell({ type: 'insert', text: data })
    })
    field.addEventListener('paste', event => {
      event.preventDefault()
      event.stopPropagation()
      void this.#pasted(event.clipboardData!)
    })
  }

  /** A click takes the keys; it also ends a composition, whose text stays where it was begun. */
  focus() {
    if (this.#isComposing) this.field.blur()
    this.field.focus({ preventScroll: true })
  }

  /** Puts the field where the page's caret is, so that the input method shows its suggestions there. */
  moveTo({ x, y, height }: Box) {
    Object.assign(this.field.style, {
      left: `${x}px`,
      top: `${y}px`,
      height: `${Math.max(height, 1)}px`,
      fontSize: `${Math.min(Math.max(height * 0.8, 1), 40)}px`,
    })
  }

  copy(content: ClipboardContent) {
    // Refused when the user has left the window meanwhile.
    navigator.clipboard.write([toClipboardItem(content)]).catch(() => {})
  }

  down(event: KeyboardEvent) {
    if (isWriting(event)) return
    const press = pressOf('down', event)
    if (isPaste(event)) {
      this.#paste = press
      return
    }
    event.preventDefault()
    this.tell({ type: 'key', press })
  }

  up(event: KeyboardEvent) {
    if (!isWriting(event)) this.tell({ type: 'key', press: pressOf('up', event) })
  }

  async #pasted(data: DataTransfer) {
    const press = this.#paste
    if (!press) return
    const image = [...data.files].find(file => file.type === 'image/png')
    const textOf = (type: string) => (data.types.includes(type) ? data.getData(type) : undefined)
    const content: ClipboardContent = { text: textOf('text/plain'), html: textOf('text/html') }
    if (image) content.image = new Uint8Array(await image.arrayBuffer()).toBase64()
    this.tell({ type: 'paste', content, press })
  }
}

let active: Keyboard | undefined

// The first listener of the page, ahead of all shortcuts: what is typed into a view is the view's alone.
for (const type of ['keydown', 'keypress', 'keyup'] as const)
  addEventListener(
    type,
    event => {
      if (!active) return
      event.stopImmediatePropagation()
      if (type === 'keydown') active.down(event)
      if (type === 'keyup') active.up(event)
    },
    true,
  )
