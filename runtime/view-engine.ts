import type { Switches } from './engine/switches'
import type { ApplicationEvents, AppWindow, Partition, PrintedPage, WebViewRegistry } from './types'
import type { PageHost } from './window/private-channel'

/** The dependencies of `createViewEngine`. */
export interface ViewEngineDependencies {
  browser: string
  /** The folder of the persistent partition. */
  profileFolder: string
  switches: Switches
  crashDumpsPath: string
  /** Called for each new page, because the value can change. */
  userAgent(): string
  /** Shows a file dialog for a page in a web view. `parent` is the page that contains the view. */
  openFiles(parent: PageHost, options: { many: boolean }): Promise<string[]>
  /** The engine ends when it has not been used for this long. */
  idleLimitMs: number
  onStrayAddress(url: string): void
  onCertificateError(e: ApplicationEvents['certificateError']): void
}

/** Everything that shows external pages. The engine runs only while it is used. */
export interface ViewEngine {
  readonly webViews: WebViewRegistry
  readonly partition: Partition
  printToPdf(html: string, signal?: AbortSignal): Promise<PrintedPage>
  /** Defines the `<web-view>` element in one of our pages. Must be called before the page loads. */
  equip(page: PageHost): Promise<void>
  /** Returns the HTML of a page that is filled by a web view of the address. */
  addressPage(url: string): string
  /** Wraps a window that shows `addressPage`, so that its URL and navigation events are those of the web view. */
  addressWindow(window: AppWindow, page: PageHost): AppWindow
  /** Closes the engine gracefully, so that cookies and storage are saved. */
  close(): Promise<void>
  kill(): void
}
