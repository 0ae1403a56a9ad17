/**
 * What the rest of the application sees of the desktop runtime. Nothing outside this folder knows which
 * engine draws the windows, nor how.
 */
export type Off = () => void

/** Where the window's own pages live; the same at every start, so that what they store lasts. */
export const PAGE_ORIGIN = 'https://app.velmora.localhost'

/** An event whose default a listener can cancel while it runs (not later). */
export interface Cancellable {
  preventDefault(): void
}

export interface ApplicationEvents {
  /** Every request to quit; cancel it to stay. After an uncancelled one the process exits with code 0. */
  beforeQuit: Cancellable
  allWindowsClosed: undefined
  /**
   * The application should show a window: a later start was handed over to this instance, or the engine that drew the
   * windows ended by itself.
   */
  activate: undefined
  /**
   * A later start of the application ended at the single-instance lock; these were its arguments. Opened links of a
   * registered scheme arrive here too, on every system.
   */
  secondInstance: { argv: string[] }
  /** Web content met a certificate that is not trusted. The load has failed already; nothing can accept it. */
  certificateError: { url: string; error: string }
  /** The page asked for the path of a dropped file. The engine supplied the path, so the page cannot forge it. */
  fileDropped: { path: string }
  /** macOS took an engine for the user's browser and gave it an address. The engine does not show it. */
  strayAddress: { url: string }
  resume: undefined
}

export interface FirstWindow {
  width: number
  height: number
  /** Fixes the window's title for its whole life. */
  title?: string
  /** A color in the form "rgb(r, g, b)". Later starts use the background that the page had last. */
  background?: string
}

export interface Application {
  /** "VelMora": the name in identifiers and folders. */
  readonly name: string
  readonly version: string
  /** True only when running from an archive that `npm run release` made. */
  readonly isPackaged: boolean
  /** The folder of package.json. */
  readonly appPath: string
  /** The platform's per-user folder for this application; never changes. */
  readonly defaultUserDataPath: string
  /** Everything that lasts lies here. Settable until the first window or web view is opened. */
  userDataPath: string
  /** Sent by every web page and web request that starts after it was set. */
  userAgent: string
  /** Local crash dumps; nothing is uploaded. */
  readonly crashDumpsPath: string
  startCrashReporter(): void

  /** Engine switches, such as ("lang", "zh-CN"); take effect when set before `whenReady` resolves. */
  appendSwitch(name: string, value?: string): void
  /**
   * Finds the engine and starts it; rejects with a message for people when there is none or no display. With a size, an
   * empty window shows at once and becomes the first one that is opened.
   */
  whenReady(firstWindow?: FirstWindow): Promise<void>

  /** False when another instance on the same user-data folder holds the lock; it then got our arguments. */
  requestSingleInstanceLock(): Promise<boolean>
  /** Makes this application the system's handler of `scheme:` links. */
  registerScheme(scheme: string): Promise<boolean>

  /** Asks to quit: beforeQuit may cancel, then every window's close guard, then the process exits. */
  quit(): void
  /**
   * Starts the application anew once this process has exited; `replacement` is a folder that takes the place of
   * `appPath` before (see relaunch.ts). Call `quit` or `exit` afterwards.
   */
  relaunch(replacement?: string): void
  /** Ends at once, with the engines, without asking anybody. */
  exit(code?: number): void

  isOnline(): boolean
  /** Keeps the display awake until the returned function is called. */
  blockDisplaySleep(): Promise<Off>

  on<E extends keyof ApplicationEvents>(event: E, listener: (e: ApplicationEvents[E]) => void): Off

  readonly ipc: IpcRegistry
  readonly windows: WindowRegistry
  readonly webViews: WebViewRegistry
  readonly dialogs: Dialogs
  readonly shell: Shell
  /** The one persistent partition, "persist:velmora". */
  readonly partition: Partition
  /** Loads self-contained HTML in a page that nobody sees and prints it (A4, backgrounds, the page's own margins). */
  printToPdf(html: string, signal?: AbortSignal): Promise<Uint8Array>
}

/** Request channels: one value in, one promise out. A channel without a handler rejects in the page. */
export interface IpcRegistry {
  handle(channel: string, handler: (event: IpcEvent, value: unknown) => unknown): void
  isHandled(channel: string): boolean
  /**
   * A text for an answer, which reaches the page as the file's content in a data URL. Large files take a fraction of
   * the time that their content would: the page reads them from the disk itself.
   */
  contentOf(path: string, type: string): string
}

export interface IpcEvent {
  readonly sender: AppWindow
}

export interface WindowRegistry {
  open(options: WindowOptions): Promise<AppWindow>
  /** Windows that are not destroyed, oldest first. */
  all(): AppWindow[]
  focused(): AppWindow | undefined
}

export interface WindowOptions {
  width: number
  height: number
  minWidth?: number
  minHeight?: number
  /** Overrides the page's own title. */
  title?: string
  content:
    | {
        /**
         * The window's own pages, served by `serve` from the application's origin, with the bridge.
         * `bridge` is a script that runs before the page's first one; it finds the global `runtimeHost` (BridgeHost).
         */
        kind: 'application'
        path: string
        serve(path: string): Promise<ServedFile | undefined>
        bridge: string
        /** A development page server to load instead; its origin then counts as the application's own. */
        devUrl?: string
      }
    /** A foreign address in the persistent partition, without bridge. Its navigations can be cancelled. */
    | { kind: 'address'; url: string }
    /** A small page of our own without bridge that may hold web views (`<web-view>`). */
    | { kind: 'page'; html: string }
}

export interface ServedFile {
  body: Uint8Array | string
  type: string
  headers?: Record<string, string>
}

/** What the bridge script finds as the global `runtimeHost`; it is gone before the page's first script. */
export interface BridgeHost {
  invoke(channel: string, value?: unknown): Promise<unknown>
  on(channel: string, listener: (value: unknown) => void): Off
  /** The absolute path of a file that the user dropped onto the page, '' for any other File object. */
  pathOfDroppedFile(file: File): Promise<string>
}

export interface WindowEvents {
  /** The user or the program asks to close the window; cancel to keep it. */
  close: Cancellable
  closed: undefined
  minimize: undefined
  maximize: undefined
  unmaximize: undefined
  restore: undefined
  focus: undefined
  blur: undefined
  /** The page wants to leave (a link, a form, a script). `isRedirect`: the server sends it on. */
  willNavigate: { url: string; isRedirect: boolean } & Cancellable
  /** The page asked for a new window. It is always denied; open the address yourself where that is wanted. */
  newWindow: { url: string }
  didFinishLoad: undefined
  didFailLoad: LoadFailure
  titleUpdated: { title: string }
  fileDropped: ApplicationEvents['fileDropped']
  backgroundChanged: { color: string }
  /** The page's process is gone. `reload` brings the page back. */
  pageGone: { reason: string; exitCode: number }
}

export interface KeyPattern {
  key: string
  control?: boolean
  shift?: boolean
  alt?: boolean
  meta?: boolean
}

export interface AppWindow {
  readonly id: number
  readonly isDestroyed: boolean
  /** True for windows with a bridge: those that can answer. */
  readonly hasBridge: boolean
  readonly url: string
  readonly title: string
  readonly isLoading: boolean
  readonly isFocused: boolean
  readonly isMinimized: boolean
  readonly isMaximized: boolean
  readonly isFullScreen: boolean
  /** Sends an event to the page; nothing happens when the window is destroyed or has no bridge. */
  send(channel: string, value?: unknown): void
  load(url: string): Promise<void>
  reload(): Promise<void>
  /** Asks to close (the close event may cancel). */
  close(): void
  /** Closes without asking. */
  destroy(): void
  focus(): void
  minimize(): void
  maximize(): void
  unmaximize(): void
  restore(): void
  /** Keys that the page never sees. An absent modifier matches either way. */
  swallowKeys(patterns: KeyPattern[]): void
  suppressContextMenu(): void
  on<E extends keyof WindowEvents>(event: E, listener: (e: WindowEvents[E]) => void): Off
}

export interface LoadFailure {
  /** As in Chromium's list of network errors: -3 aborted, -105 name not resolved, … */
  code: number
  /** "ERR_NAME_NOT_RESOLVED" */
  description: string
  url: string
  isMainFrame: boolean
}

/** Rejection of `load`: `failure` tells what happened. */
export interface LoadError extends Error {
  readonly failure: LoadFailure
}

export interface WebViewRegistry {
  /** The view of that id while it exists. Pages learn a view's id from their `<web-view>` element. */
  get(id: number): WebView | undefined
}

export interface WebViewEvents {
  domReady: undefined
  didNavigate: { url: string }
  didNavigateInPage: { url: string }
  /** A navigation that the page itself starts, by a link or a script. */
  willNavigate: { url: string } & Cancellable
  /** The server sends the page on to another address. */
  willRedirect: { url: string } & Cancellable
  titleUpdated: { title: string }
  iconUpdated: { icons: string[] }
  didFinishLoad: undefined
  didFailLoad: LoadFailure
  /** The page asked for a new window or tab. It is always denied. */
  newWindow: { url: string }
  crashed: { reason: string; exitCode: number }
  unresponsive: undefined
  responsive: undefined
  destroyed: undefined
}

export interface WebView {
  readonly id: number
  readonly isDestroyed: boolean
  readonly url: string
  readonly title: string
  readonly icons: string[]
  /** The main frame is loading. */
  readonly isLoading: boolean
  /**
   * Resolves when the page has loaded, the one that it sends itself on to included; rejects with a LoadError, whose code
   * is -3 when `stop` or another load came between.
   */
  load(url: string): Promise<void>
  stop(): void
  reload(): void
  canGoBack(): boolean
  canGoForward(): boolean
  goBack(): void
  goForward(): void
  clearHistory(): Promise<void>
  /** Web views play no sound yet, muted or not. */
  setMuted(muted: boolean): void
  /** A PNG of what the view shows, or the part of it in CSS pixels. */
  capture(area?: { x: number; y: number; width: number; height: number }): Promise<Uint8Array>
  readonly debugger: Debugger
  on<E extends keyof WebViewEvents>(event: E, listener: (e: WebViewEvents[E]) => void): Off
}

/** DevTools protocol 1.3 on one web view. */
export interface Debugger {
  readonly isAttached: boolean
  attach(): Promise<void>
  detach(): Promise<void>
  send<R = any>(method: string, params?: object): Promise<R>
  onEvent(listener: (method: string, params: any) => void): Off
  onDetach(listener: (reason: string) => void): Off
}

export interface Cookie {
  name: string
  value: string
  domain: string
  path: string
  secure: boolean
  httpOnly: boolean
  sameSite?: 'Strict' | 'Lax' | 'None'
  /** Unix seconds; absent for a cookie that ends with the session. */
  expires?: number
}

export interface Partition {
  /** All cookies, or those that a request to the URL would carry. HTTP-only ones included. */
  cookies(url?: string): Promise<Cookie[]>
  setCookie(cookie: Cookie): Promise<void>
  onCookieChanged(listener: (e: { cookie: Cookie; removed: boolean }) => void): Off
}

export interface SaveTarget {
  path: string
  /** The system has no save dialog of its own, and the engine's has already put an empty file at the path. */
  isEmptied: boolean
}

export interface FileFilter {
  name: string
  /** Without the dot; ["*"] for all. */
  extensions: string[]
}

/** Native dialogs, children of the window that asks. Cancelling gives an empty list, null or the cancel button. */
export interface Dialogs {
  openFiles(parent: AppWindow, options: { many?: boolean; filters?: FileFilter[] }): Promise<string[]>
  openFolder(parent: AppWindow): Promise<string | null>
  /** Asks where to save; the caller writes the file. */
  saveFile(parent: AppWindow, options: { name: string; filters?: FileFilter[] }): Promise<SaveTarget | null>
  message(
    parent: AppWindow | undefined,
    options: {
      kind: 'info' | 'warning' | 'error'
      title?: string
      message: string
      detail?: string
      buttons: string[]
      /** Pressed by Enter; the first one when absent. */
      defaultButton?: number
      /** Pressed by Escape; the last one when absent. */
      cancelButton?: number
    },
  ): Promise<number>
}

export interface Shell {
  /** Each rejects when the system could not do it. */
  openExternal(url: string): Promise<void>
  openPath(path: string): Promise<void>
  showInFolder(path: string): Promise<void>
}
