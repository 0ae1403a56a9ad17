import type { PageHost, PrivateChannel } from '../window/private-channel'
import type { LazyWebView } from './lazy-view'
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

/** In development the page comes from another origin and needs these headers. */
const forPageServer = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Expose-Headers': pictureHeader,
}

type Open = Extract<FromElement, { type: 'open' }>
type CreateView = (size: ViewSize, show: (message: ToElement) => void) => LazyWebView

/** Connects the `<web-view>` elements of one page with their views. */
export class ElementHost {
  readonly #views = new Map<number, LazyWebView>()
  readonly #channel: PrivateChannel
  /** Called with each view before it loads its first page. */
  onView = (_view: LazyWebView) => {}
  readonly #createView: CreateView

  constructor(page: PageHost, createView: CreateView) {
    this.#createView = createView
    this.#channel = page.privateChannel(elementChannel)
    this.#channel.on((message: ElementMessage) => void this.#receive(message))
    page.serveRequests(picturePath, path => this.#nextPicture(Number(path.slice(picturePath.length))))
    page.onDocumentGone(() => {
      for (const element of this.#views.keys()) this.#close(element)
    })
  }

  async #receive({ element, message }: ElementMessage) {
    if (message.type === 'open') return this.#open(element, message)
    if (message.type === 'close') return this.#close(element)
    // Errors are ignored: the page may have closed, and failed loads are reported as events.
    await this.#views
      .get(element)
      ?.receive(message)
      .catch(() => {})
  }

  async #nextPicture(element: number) {
    const view = this.#views.get(element)
    if (!view) throw new Error('The element is gone')
    const { data, ...picture } = await view.pictures.next()
    return {
      body: data,
      headers: { [pictureHeader]: JSON.stringify(picture satisfies Picture), ...forPageServer },
    }
  }

  async #open(element: number, { url, size }: Open) {
    const show = (message: ToElement) => this.#channel.send({ element, message } satisfies RuntimeMessage)
    const view = this.#createView(size, show)
    this.#views.set(element, view)
    this.onView(view)
    show({ type: 'opened', id: view.id })
    await view.load(url).catch(() => {})
  }

  #close(element: number) {
    this.#views.get(element)?.destroy()
    this.#views.delete(element)
  }
}
