import type { DetailedHTMLProps } from 'react'

/** The element `<web-view>`, which the desktop runtime defines in every page of the application's windows. */
export interface WebViewElement extends HTMLElement {
  /** The initial URL. Setting another one navigates to it. */
  src: string
  /** The id by which the main process finds the view. It is 0 until "view-ready" fires. */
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

/** The events that the element dispatches, with the `detail` of each. */
export interface WebViewElementEvents {
  /** The view exists; its first page is about to load. */
  'view-ready': { id: number }
  'dom-ready': null
  'did-navigate': { url: string }
  'did-navigate-in-page': { url: string }
  'title-updated': { title: string }
  'icon-updated': { icons: string[] }
  'did-finish-load': null
  /** `code` is Chromium's network error code; -3 means that the load was aborted. */
  'did-fail-load': { code: number; description: string; url: string; isMainFrame: boolean }
  /** The page requested a new window. No window is opened. */
  'new-window': { kind: 'tab' | 'pop-up' | 'unasked'; url: string }
  /** The user tried to download a file. No file is written. */
  'download-refused': { url: string }
  /** The page wanted to show a dialog, which was answered with "cancel". */
  'dialog-refused': { kind: 'alert' | 'confirm' | 'prompt'; text: string }
  /** The page's process has exited. */
  crashed: { reason: string; exitCode: number }
}

declare module 'react' {
  namespace JSX {
    interface IntrinsicElements {
      'web-view': DetailedHTMLProps<HTMLAttributes<WebViewElement>, WebViewElement> & { src?: string }
    }
  }
}
