import type { PageHost, PrivateChannel } from '../window/private-channel'
import {
  type ElementMessage,
  elementChannel,
  type FromElement,
  type Picture,
  pictureHeader,
  picturePath,
  type RuntimeMessage,
  type ToElement,
  type ViewSize,
} from './messages'
import type { EngineWebView } from './web-view'

/** In development the page comes from another origin and needs these headers. */
const forPageServer = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Expose-Headers': pictureHeader,
}

type Open = Extract<FromElement, { type: 'open' }>
/** Creates a view that has not loaded anything yet. */
type OpenView = (size: ViewSize, show: (message: ToElement) => void) => Promise<EngineWebView>

/** Connects the `<web-view>` elements of one page with their views. */
export class ElementHost {
  readonly #views = new Map<number, Promise<EngineWebView>>()
  readonly #channel: PrivateChannel
  /** Called with each view before it loads its first page. */
  onView = (_view: EngineWebView) => {}
  readonly #openView: OpenView

  constructor(page: PageHost, openView: OpenView) {
    this.#openView = openView
    this.#channel = page.privateChannel(elementChannel)
    this.#channel.on((message: ElementMessage) => void this.#receive(message))
    page.serveRequests(picturePath, path => this.#nextPicture(Number(path.slice(picturePath.length))))
    page.onDocumentGone(() => {
      for (const element of this.#views.keys()) void this.#close(element)
    })
  }

  async #receive({ element, message }: ElementMessage) {
    if (message.type === 'open') return this.#open(element, message)
    if (message.type === 'close') return this.#close(element)
    const view = await this.#views.get(element)
    // Errors are ignored: the page may have closed, and failed loads are reported as events.
    await view?.receive(message).catch(() => {})
  }

  async #nextPicture(element: number) {
    const view = await this.#views.get(element)
    if (!view) throw new Error('The element is gone')
    const { data, ...picture } = await view.pictures.next()
    return {
      body: data,
      headers: { [pictureHeader]: JSON.stringify(picture satisfies Picture), ...forPageServer },
    }
  }

  async #open(element: number, { url, size }: Open) {
    const show = (message: ToElement) => this.#channel.send({ element, message } satisfies RuntimeMessage)
    const opening = this.#openView(size, show)
    this.#views.set(element, opening)
    const view = await opening
    if (!this.#views.has(element)) return
    this.onView(view)
    show({ type: 'opened', id: view.id })
    await view.load(url).catch(() => {})
  }

  async #close(element: number) {
    const view = this.#views.get(element)
    this.#views.delete(element)
    ;(await view)?.destroy()
  }
}
