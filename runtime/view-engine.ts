import type { Switches } from './engine/switches'
import type { ApplicationEvents, AppWindow, Partition, WebViewRegistry } from './types'
import type { PageHost } from './window/private-channel'

/** What the application hands to `createViewEngine` (view/index.ts); called once, when the first window opens. */
export interface ViewEngineOptions {
  browser: string
  /** The folder of the persistent partition. */
  profileFolder: string
  switches: Switches
  crashDumpsPath: string
  /** Asked whenever a page opens: it may change. */
  userAgent(): string
  /** A page in a web view asks its user for files; the page of ours that shows the view is the parent. */
  openFiles(parent: PageHost, options: { many: boolean }): Promise<string[]>
  onStrayAddress(url: string): void
  onCertificateError(e: ApplicationEvents['certificateError']): void
}

/** What the application gets: everything that shows foreign pages. The engine itself starts at the first use. */
export interface ViewEngine {
  readonly webViews: WebViewRegistry
  readonly partition: Partition
  printToPdf(html: string, signal?: AbortSignal): Promise<Uint8Array>
  /** Gives a page of ours the `<web-view>` element. Resolves before the page loads. */
  equip(page: PageHost): Promise<void>
  /** The page of a window that shows one foreign address: a web view that fills it. */
  addressPage(url: string): string
  /** The window with that page, seen as a window of the address: its URL, loads, navigations and new windows. */
  addressWindow(window: AppWindow, page: PageHost): AppWindow
  /** Ends the engine in order: the partition's cookies and storage are written. */
  close(): Promise<void>
  kill(): void
}
