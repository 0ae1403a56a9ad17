// Defines the `<web-view>` element, which shows pictures of a page in the view engine and forwards input to it.
import { PAGE_ORIGIN } from '../types'
import type { RuntimePage } from '../window/private-channel'
import { forwardDroppedFiles } from './element-drop'
import { Keyboard } from './element-keyboard'
import { Mouse } from './element-mouse'
import { Pickers, pickerStyle } from './element-pickers'
import { PictureCanvas } from './element-picture'
import { watchVisibility } from './element-visibility'
import {
  type ElementMessage,
  elementChannel,
  type FromElement,
  type PageState,
  pictureHeader,
  picturePath,
  type RuntimeMessage,
  type ToElement,
  type ViewSize,
} from './messages'

declare const runtimePage: RuntimePage

const channel = runtimePage.channel(elementChannel)
const connected = new Map<number, WebViewElement>()
let lastNumber = 0

channel.on(({ element, message }: RuntimeMessage) => connected.get(element)?.receive(message))

/** Appears after a moment, so that a page that opens at once does not make it flash. */
const openingNotice = `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="24">
  <text x="100" y="17" text-anchor="middle" font-family="system-ui" font-size="14" fill="#5d6c75" opacity="0">
    正在打开网页…<set attributeName="opacity" to="1" begin="0.5s"/>
  </text>
</svg>`

/** With `overflow: hidden`, a field that takes the focus beyond the edge would scroll the picture out of place. */
const style = `
  :host { display: block; position: relative; overflow: clip; outline: none; contain: strict }
  :host([hidden]) { display: none }
  canvas { position: absolute; inset: 0; touch-action: none; user-select: none; background: #fff }
  canvas.opening { background: #fff url("data:image/svg+xml,${encodeURIComponent(openingNotice)}") center no-repeat }
  textarea, select, input { position: absolute; opacity: 0; pointer-events: none; border: 0; padding: 0; margin: 0 }
  textarea { width: 1px; resize: none; overflow: hidden; white-space: pre }
  ${pickerStyle}
`

class WebViewElement extends HTMLElement {
  static readonly observedAttributes = ['src']

  #viewId = 0
  #state: PageState = { url: 'about:blank', title: '', canGoBack: false, canGoForward: false }
  #number = 0
  readonly #picture = new PictureCanvas()
  readonly #keyboard = new Keyboard(message => this.#send(message))
  readonly #pickers = new Pickers(value => this.#send({ type: 'pick', value }))
  readonly #mouse = new Mouse(this.#picture.canvas, message => this.#send(message))
  #stopWatching: (() => void)[] = []
  #size: ViewSize | undefined

  constructor() {
    super()
    const root = this.attachShadow({ mode: 'closed', delegatesFocus: true })
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(style)
    root.adoptedStyleSheets = [sheet]
    root.append(this.#picture.canvas, this.#keyboard.field, ...this.#pickers.elements)
    forwardDroppedFiles(this.#picture.canvas, runtimePage.pathOfDroppedFile, message => this.#send(message))
    this.#mouse.onPress = () => this.#keyboard.focus()
  }

  /** 0 until the view exists. */
  get viewId() {
    return this.#viewId
  }

  get src() {
    return this.getAttribute('src') ?? 'about:blank'
  }

  set src(url: string) {
    this.setAttribute('src', url)
  }

  getURL = () => this.#state.url
  getTitle = () => this.#state.title
  canGoBack = () => this.#state.canGoBack
  canGoForward = () => this.#state.canGoForward
  loadURL = (url: string) => this.#send({ type: 'load', url })
  goBack = () => this.#send({ type: 'step', step: 'goBack' })
  goForward = () => this.#send({ type: 'step', step: 'goForward' })
  reload = () => this.#send({ type: 'step', step: 'reload' })
  stop = () => this.#send({ type: 'step', step: 'stop' })

  override blur() {
    this.#keyboard.field.blur()
  }

  connectedCallback() {
    // The element was only moved within the page and keeps its view.
    if (this.#number) return
    this.#number = ++lastNumber
    connected.set(this.#number, this)
    const observer = new ResizeObserver(() => this.#measure())
    observer.observe(this)
    const measure = () => this.#measure()
    addEventListener('resize', measure)
    this.#stopWatching = [
      () => observer.disconnect(),
      () => removeEventListener('resize', measure),
      watchVisibility(this, isSeen => this.#send({ type: 'seen', isSeen })),
    ]
    // Screen readers read the field that has the focus.
    Object.assign(this.#keyboard.field, { ariaLabel: this.ariaLabel, ariaDescription: this.ariaDescription })
    this.#size = this.#currentSize()
    this.#picture.resize(this.#size)
    // The first picture covers the notice.
    this.#picture.canvas.classList.toggle('opening', this.src !== 'about:blank')
    this.#send({ type: 'open', url: this.src, size: this.#size })
  }

  disconnectedCallback() {
    queueMicrotask(() => {
      if (this.isConnected || !this.#number) return
      for (const stop of this.#stopWatching) stop()
      this.#send({ type: 'close' })
      connected.delete(this.#number)
      this.#number = 0
      this.#viewId = 0
    })
  }

  attributeChangedCallback(_: string, before: string | null, url: string | null) {
    if (this.#number && before !== url && url) this.loadURL(url)
  }

  receive(message: ToElement) {
    switch (message.type) {
      case 'opened':
        this.#viewId = message.id
        // Rejects when the view is closed.
        this.#watch(this.#number).catch(() => {})
        this.#dispatch('view-ready', { id: message.id })
        break
      case 'state':
        this.#state = message.state
        break
      case 'event':
        this.#dispatch(message.name, message.detail)
        break
      case 'cursor':
        this.#picture.canvas.style.cursor = message.cursor
        break
      case 'caret':
        this.#keyboard.moveTo(message.box)
        break
      case 'copied':
        this.#keyboard.copy(message.content)
        break
      case 'picker':
        this.#pickers.show(message.picker)
    }
  }

  /** Long-polls for pictures. */
  async #watch(number: number) {
    while (this.#number === number) {
      const reply = await fetch(PAGE_ORIGIN + picturePath + number)
      this.#picture.draw(JSON.parse(reply.headers.get(pictureHeader)!), await reply.blob())
    }
  }

  #dispatch(name: string, detail: unknown) {
    this.dispatchEvent(new CustomEvent(name, { detail }))
  }

  #send(message: FromElement) {
    if (this.#number) channel.send({ element: this.#number, message } satisfies ElementMessage)
  }

  #currentSize(): ViewSize {
    const { clientWidth, clientHeight } = this
    return {
      width: Math.max(1, clientWidth),
      height: Math.max(1, clientHeight),
      ratio: devicePixelRatio,
      screen: { width: screen.width, height: screen.height },
    }
  }

  #measure() {
    const size = this.#currentSize()
    // An element without area is hidden, so its page keeps the previous size.
    if (!this.clientWidth || !this.clientHeight || JSON.stringify(size) === JSON.stringify(this.#size)) return
    this.#size = size
    this.#picture.resize(size)
    this.#send({ type: 'resize', size })
  }
}

customElements.define('web-view', WebViewElement)
