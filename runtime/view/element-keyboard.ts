import { toClipboardItem } from './clipboard-item'
import type { Box, ClipboardContent, FromElement, KeyPress } from './messages'

export const modifiersOf = (event: KeyboardEvent | MouseEvent) =>
  (event.altKey ? 1 : 0) | (event.ctrlKey ? 2 : 0) | (event.metaKey ? 4 : 0) | (event.shiftKey ? 8 : 0)

const isMac = navigator.platform.startsWith('Mac')

/** F6 moves the focus out of the page, and zooming applies to the whole window. Every other key belongs to the page. */
const isForWindow = ({ key, ctrlKey, metaKey }: KeyboardEvent) =>
  key === 'F6' || ((isMac ? metaKey : ctrlKey) && /^[-+=0]$/.test(key))

/** Returns the text that a key types. Shortcuts type nothing, but AltGr, which also reports Ctrl and Alt, does. */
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

/** True if the text arrives as an input event instead: from an input method (229) or a virtual key (0). */
const isWriting = ({ isComposing, keyCode }: KeyboardEvent) => isComposing || keyCode === 229 || keyCode === 0

const isPaste = (event: KeyboardEvent) =>
  !event.altKey &&
  (event.key === 'Insert'
    ? event.shiftKey && !event.ctrlKey
    : event.code === 'KeyV' && (isMac ? event.metaKey : event.ctrlKey))

/**
 * True if the key would act outside the empty field. Other keys keep their default action, because the engine drops
 * the character that follows a prevented "keydown", and an input method's "，" can come without a "keydown" of its own.
 */
const leavesField = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  ctrlKey || altKey || metaKey || /^(Tab|Escape|PageUp|PageDown|ContextMenu)$/.test(key)

/** Receives keys in an invisible text field, because input methods and pasting work only in a real field. */
export class Keyboard {
  readonly field = document.createElement('textarea')
  #paste: KeyPress | undefined
  /** A pressed key whose character has not arrived yet. */
  #typing: KeyPress | undefined
  #isComposing = false
  /** The keys that were pressed in the view and are still down. */
  readonly #held = new Set<string>()
  readonly #send: (message: FromElement) => void

  constructor(send: (message: FromElement) => void) {
    this.#send = send
    const { field } = this
    field.autocomplete = 'off'
    field.spellcheck = false
    field.addEventListener('focus', () => {
      active = this
      send({ type: 'focus', hasFocus: true })
    })
    field.addEventListener('blur', () => {
      if (active === this) active = undefined
      this.#held.clear()
      send({ type: 'focus', hasFocus: false })
    })
    field.addEventListener('compositionupdate', ({ data }) =>
      send({ type: 'compose', text: data, caret: data.length }),
    )
    field.addEventListener('compositionstart', () => {
      this.#isComposing = true
    })
    field.addEventListener('compositionend', ({ data }) => {
      this.#isComposing = false
      field.value = ''
      send({ type: 'insert', text: data })
    })
    field.addEventListener('input', event => {
      // This input comes from an emoji panel, dictation or an on-screen keyboard. Ordinary keys never get here.
      const { isComposing, inputType, data } = event as InputEvent
      if (isComposing || inputType === 'insertCompositionText') return
      field.value = ''
      if (data) send({ type: 'insert', text: data })
    })
    field.addEventListener('paste', event => {
      event.preventDefault()
      event.stopPropagation()
      void this.#pasted(event.clipboardData!)
    })
  }

  /** Takes the keyboard focus. A running composition is committed first, so that its text stays where it began. */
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
    // The write is refused if the window has lost the focus in the meantime.
    navigator.clipboard.write([toClipboardItem(content)]).catch(() => {})
  }

  down(event: KeyboardEvent) {
    this.#endTyping()
    // A key that moved the focus here belongs to where it was pressed. In the page, Enter could send a message.
    if (event.repeat && !this.#held.has(event.code)) return event.preventDefault()
    this.#held.add(event.code)
    if (isWriting(event)) return
    const press = pressOf('down', event)
    if (isPaste(event)) {
      this.#paste = press
      return
    }
    if (press.text && !leavesField(event)) {
      this.#typing = press
      return
    }
    if (leavesField(event)) event.preventDefault()
    this.#send({ type: 'key', press })
  }

  /** Only this "keypress" event tells what a key types: with an input method, the comma key can type "，". */
  typed(event: KeyboardEvent) {
    event.preventDefault()
    const text = String.fromCharCode(event.charCode)
    if (this.#typing) this.#endTyping(text)
    else this.#send({ type: 'insert', text })
  }

  #endTyping(text?: string) {
    if (this.#typing) this.#send({ type: 'key', press: { ...this.#typing, text } })
    this.#typing = undefined
  }

  up(event: KeyboardEvent) {
    this.#endTyping()
    if (this.#held.delete(event.code) && !isWriting(event))
      this.#send({ type: 'key', press: pressOf('up', event) })
  }

  async #pasted(data: DataTransfer) {
    const press = this.#paste
    if (!press) return
    const image = [...data.files].find(file => file.type === 'image/png')
    const textOf = (type: string) => (data.types.includes(type) ? data.getData(type) : undefined)
    const content: ClipboardContent = { text: textOf('text/plain'), html: textOf('text/html') }
    if (image) content.image = new Uint8Array(await image.arrayBuffer()).toBase64()
    this.#send({ type: 'paste', content, press })
  }
}

let active: Keyboard | undefined

// These listeners are registered before the page's own, so keys typed into a view never trigger the page's shortcuts.
for (const type of ['keydown', 'keypress', 'keyup'] as const)
  addEventListener(
    type,
    event => {
      if (!active || isForWindow(event)) return
      event.stopImmediatePropagation()
      if (type === 'keydown') active.down(event)
      if (type === 'keypress') active.typed(event)
      if (type === 'keyup') active.up(event)
    },
    true,
  )
