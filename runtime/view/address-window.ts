import { Emitter } from '../emitter'
import type { AppWindow, KeyPattern, Off, WebView, WindowEvents } from '../types'

/** Returns the HTML of a page that is filled by a web view and takes over its title. */
export const addressPage = (url: string) => `<!doctype html>
<html lang="zh-CN">
<link rel="icon" href="data:,">
<style>html, body, web-view { height: 100%; margin: 0 }</style>
<web-view src="${url.replace(/[&"<>]/g, character => `&#${character.charCodeAt(0)};`)}"></web-view>
<script>
  const view = document.querySelector('web-view')
  view.addEventListener('title-updated', ({ detail }) => { document.title = detail.title })
  view.focus()
</script>`

/** These events come from the web view instead of the page that contains it. */
const ofAddress = new Set<keyof WindowEvents>([
  'willNavigate',
  'newWindow',
  'didFinishLoad',
  'didFailLoad',
  'titleUpdated',
  'pageGone',
])

/** A window that presents its web view's page as its own. */
export class AddressWindow implements AppWindow {
  readonly hasBridge = false
  readonly #events = new Emitter<WindowEvents>()
  #view: WebView | undefined
  readonly #window: AppWindow

  constructor(window: AppWindow) {
    this.#window = window
  }

  /** Called before the view loads anything. */
  show(view: WebView) {
    const events = this.#events
    this.#view = view
    view.on(
      'willNavigate',
      e => events.ask('willNavigate', { url: e.url, isRedirect: false }) || e.preventDefault(),
    )
    view.on(
      'willRedirect',
      e => events.ask('willNavigate', { url: e.url, isRedirect: true }) || e.preventDefault(),
    )
    // Otherwise a page could open one window after the other.
    view.on('newWindow', ({ kind, url }) => kind !== 'unasked' && events.emit('newWindow', { url }))
    view.on('didFinishLoad', () => events.emit('didFinishLoad'))
    view.on('didFailLoad', e => events.emit('didFailLoad', e))
    view.on('titleUpdated', e => events.emit('titleUpdated', e))
    view.on('crashed', e => events.emit('pageGone', e))
  }

  on<E extends keyof WindowEvents>(event: E, listener: (e: WindowEvents[E]) => void): Off {
    return ofAddress.has(event) ? this.#events.on(event, listener) : this.#window.on(event, listener)
  }

  get url() {
    return this.#view?.url ?? 'about:blank'
  }

  get title() {
    return this.#view?.title || this.#window.title
  }

  get isLoading() {
    return this.#view?.isLoading ?? true
  }

  async load(url: string) {
    await this.#view?.load(url)
  }

  async reload() {
    this.#view?.reload()
  }

  get id() {
    return this.#window.id
  }

  get isDestroyed() {
    return this.#window.isDestroyed
  }

  get isFocused() {
    return this.#window.isFocused
  }

  get isMinimized() {
    return this.#window.isMinimized
  }

  get isMaximized() {
    return this.#window.isMaximized
  }

  get isFullScreen() {
    return this.#window.isFullScreen
  }

  send() {}
  close = () => this.#window.close()
  destroy = () => this.#window.destroy()
  untilResponsive = () => this.#window.untilResponsive()
  focus = () => this.#window.focus()
  minimize = () => this.#window.minimize()
  maximize = () => this.#window.maximize()
  unmaximize = () => this.#window.unmaximize()
  restore = () => this.#window.restore()
  swallowKeys = (patterns: KeyPattern[]) => this.#window.swallowKeys(patterns)
  suppressContextMenu = () => this.#window.suppressContextMenu()
}
