import type { Off } from '../types'

/** A named channel between the runtime and its own page script. Neither the page nor the bridge can use it. */
export interface PrivateChannel {
  /** Sends to the page's listener. The value is lost if the page has none or has not loaded yet. */
  send(value: unknown): void
  on(listener: (value: any) => void): Off
}

/** One of our own pages, into which the runtime can inject scripts. */
export interface PageHost {
  /**
   * Runs the script in every document before the page's own scripts. It can use the constant `runtimePage`
   * (RuntimePage). Must be called before the page loads.
   */
  addScript(source: string): Promise<void>
  privateChannel(name: string): PrivateChannel
  /**
   * Serves the page's requests below PAGE_ORIGIN + prefix. This is the fastest way to get large content into the
   * page.
   */
  serveRequests(prefix: string, reply: (path: string) => Promise<PageResponse>): void
  /** The listener is called when the document has been replaced or its process has died. */
  onDocumentGone(listener: () => void): Off
}

export interface PageResponse {
  body: Uint8Array
  headers: Record<string, string>
}

/** Available to the runtime's own page scripts as `runtimePage`. */
export interface RuntimePage {
  channel(name: string): PageChannel
  pathOfDroppedFile(file: File): Promise<string>
}

export interface PageChannel {
  send(value: unknown): void
  on(listener: (value: any) => void): Off
}
