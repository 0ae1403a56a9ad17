import type { Engine } from '../engine/launch'
import type { Off, Partition, WebViewRegistry } from '../types'
import type { PageHost } from '../window/private-channel'

export interface ViewEngineOptions {
  /** Starts the engine for web views: when the first one is asked for, and again after it has died. */
  launch(): Promise<Engine>
  /** A page in a web view asks its user for files; the page that shows the view is the dialog's parent. */
  openFiles(parent: PageHost, options: { many: boolean }): Promise<string[]>
  onCertificateError(e: { url: string; error: string }): void
}

export interface ViewEngine {
  readonly webViews: WebViewRegistry
  readonly partition: Partition
  printToPdf(html: string, signal?: AbortSignal): Promise<Uint8Array>
  /** Gives a page of ours the element `<web-view>`. Call it before the page loads. */
  defineElement(page: PageHost): Promise<Off>
  /** Ends the engine if it runs. */
  close(): Promise<void>
}

export declare function createViewEngine(options: ViewEngineOptions): ViewEngine
