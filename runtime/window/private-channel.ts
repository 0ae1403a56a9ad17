import type { Off } from '../types'

/** One named channel between the runtime and its own script in a page; neither the page nor its bridge sees it. */
export interface PrivateChannel {
  /** Reaches the page's listener; lost when the page has none or has not loaded yet. */
  send(value: unknown): void
  on(listener: (value: any) => void): Off
}

/** A page of ours (never a foreign one): where the runtime puts scripts of its own. */
export interface PageHost {
  /**
   * Runs the script in every document of the page before the page's own first script. It finds the constant
   * `runtimePage` (RuntimePage). Call it before the page loads.
   */
  addScript(source: string): Promise<void>
  privateChannel(name: string): PrivateChannel
  /**
   * Answers requests of the page's scripts to addresses under PAGE_ORIGIN + prefix, each when there is something to
   * answer: the fastest way into the page for large content.
   */
  answerRequests(prefix: string, answer: (path: string) => Promise<PageAnswer>): void
  /** The document was replaced or its process is gone: nothing of it exists any more. */
  onDocumentGone(listener: () => void): Off
}

export interface PageAnswer {
  /** In base64. */
  body: string
  headers: Record<string, string>
}

/** What the runtime's own page scripts find as the constant `runtimePage`. */
export interface RuntimePage {
  channel(name: string): PageChannel
}

export interface PageChannel {
  send(value: unknown): void
  on(listener: (value: any) => void): Off
}
