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

/** While its files change, the page may come from a server of its own. */
const forPageServer = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Expose-Headers': pictureHeader,
}

type Open = Extract<FromElement, { type: 'open' }>
/** Makes a view that has not loaded anything yet. */
type OpenView = (size: ViewSize, show: (message: ToElement) => void) => Promise<EngineWebView>

/** The `<web-view>` elements of one page of ours, each with its view. */
export class ElementHost {
  readonly #views = new Map<number, Promise<EngineWebView>>()
  readonly #channel: PrivateChannel
  /** Gets every view before it loads its first page. */
  onView = (_view: EngineWebView) => {}

  constructor(
    page: PageHost,
    private readonly openView: OpenView,
  ) {
    this.#channel = page.privateChannel(elementChannel)
    this.#channel.on((message: ElementMessage) => void this.#receive(message))
    page.answerRequests(picturePath, path => this.#nextPicture(Number(path.slice(picturePath.length))))
    page.onDocumentGone(() => {
      for (const element of this.#views.keys()) void this.#close(element)
    })
  }

  async #receive({ element, message }: ElementMessage) {
    if (message.type === 'open') return this.#open(element, message)
    if (message.type === 'close') return this.#close(element)
    const view = await this.#views.get(element)
    // The page may be gone meanwhile, and of failed loads it tells by itself.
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
    const opening = this.openView(size, show)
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
