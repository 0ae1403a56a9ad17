import type { DetailedHTMLProps } from 'react'

/** The element `<web-view>`, which the desktop runtime defines in every page of the application's windows. */
export interface WebViewElement extends HTMLElement {
  /** The first address; setting another one goes there. */
  src: string
  /** By this number the main process finds the view; 0 until there is one ("view-ready"). */
  readonly viewId: number
  getURL(): string
  getTitle(): string
  canGoBack(): boolean
  canGoForward(): boolean
  loadURL(url: string): void
  goBack(): void
  goForward(): void
  reload(): void
  stop(): void
  addEventListener<E extends keyof WebViewElementEvents>(
    type: E,
    listener: (event: CustomEvent<WebViewElementEvents[E]>) => void,
    options?: boolean | AddEventListenerOptions,
  ): void
  addEventListener(
    type: string,
    listener: EventListenerOrEventListenerObject,
    options?: boolean | AddEventListenerOptions,
  ): void
  removeEventListener<E extends keyof WebViewElementEvents>(
    type: E,
    listener: (event: CustomEvent<WebViewElementEvents[E]>) => void,
  ): void
  removeEventListener(type: string, listener: EventListenerOrEventListenerObject): void
}

/** What the element tells, and the `detail` of each event. */
export interface WebViewElementEvents {
  /** The view exists; its first page is about to load. */
  'view-ready': { id: number }
  'dom-ready': null
  'did-navigate': { url: string }
  'did-navigate-in-page': { url: string }
  'title-updated': { title: string }
  'icon-updated': { icons: string[] }
  'did-finish-load': null
  /** `code` is Chromium's number of the network error, -3 for a load that was given up. */
  'did-fail-load': { code: number; description: string; url: string; isMainFrame: boolean }
  /** The page asked for a new window; none opens. */
  'new-window': { url: string }
  /** The page's process is gone. */
  crashed: { reason: string; exitCode: number }
}

declare module 'react' {
  namespace JSX {
    interface IntrinsicElements {
      'web-view': DetailedHTMLProps<HTMLAttributes<WebViewElement>, WebViewElement> & { src?: string }
    }
  }
}
