/**
 * The public interface of the desktop runtime. Code outside this folder does not know which engine draws the windows.
 */
export type Off = () => void

/** The origin of the window's own pages. It never changes, so their storage persists. */
export const PAGE_ORIGIN = 'https://app.velmora.localhost'

/** An event that a listener can cancel, but only synchronously. */
export interface Cancellable {
  preventDefault(): void
}

export interface ApplicationEvents {
  /** Emitted for every quit request. Unless it is cancelled, the process exits with code 0. */
  beforeQuit: Cancellable
  allWindowsClosed: undefined
  /**
   * The application should show a window: it was started a second time, its icon in the macOS Dock was clicked, or the
   * window engine exited unexpectedly.
   */
  activate: undefined
  /**
   * Another instance was started with these arguments and has exited. Links of a registered scheme also arrive this
   * way.
   */
  secondInstance: { argv: string[] }
  /** A page met an untrusted certificate. The load has already failed and cannot be allowed. */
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
  /** A color in the form "rgb(r, g, b)". Later starts use the background that the page had last. */
  background?: string
}

export interface Application {
  /** The name used in identifiers and folders ("VelMora"). */
  readonly name: string
  readonly version: string
  /** True only when running from an archive that `npm run release` made. */
  readonly isPackaged: boolean
  /** The folder of package.json. */
  readonly appPath: string
  /** The platform's per-user folder for this application; never changes. */
  readonly defaultUserDataPath: string
  /** The folder for all persistent data. It can be set until the first window or web view opens. */
  userDataPath: string
  /** Sent by every web page and web request that starts after it was set. */
  userAgent: string
  /** Local crash dumps; nothing is uploaded. */
  readonly crashDumpsPath: string
  startCrashReporter(): void

  /** Adds an engine switch, such as ("lang", "zh-CN"). Must be called before `whenReady`. */
  appendSwitch(name: string, value?: string): void
  /**
   * Starts the window engine. Rejects with a message for the user if there is no browser or no display. With
   * `firstWindow`, an empty window shows at once and is reused by the first `windows.open`.
   */
  whenReady(firstWindow?: FirstWindow): Promise<void>
  /** Resolves once `whenReady` only waits for the engine's process, so that this one is free for other work. */
  readonly launched: Promise<void>

  /** Returns false if another instance uses the same user-data folder. That instance receives our arguments. */
  requestSingleInstanceLock(): Promise<boolean>
  /** To be called when the application begins to end. A later start then waits for the end and opens a new window. */
  keepStartsWaiting(): void
  /** Makes this application the system's handler of `scheme:` links. */
  registerScheme(scheme: string, args?: string[]): Promise<boolean>

  /** Requests a quit. `beforeQuit` listeners and each window's `close` listeners can cancel it. */
  quit(): void
  /**
   * Restarts the application after this process has exited. The folder `replacement` replaces `appPath` first. Call
   * `quit` or `exit` afterwards.
   */
  relaunch(replacement?: string): void
  /** The last `relaunch` could not replace `appPath`, for example because another program uses a file in it. */
  readonly hasReplacementFailed: boolean
  /** Closes the engines and exits. It cannot be cancelled. */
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
  /** Prints self-contained HTML in a hidden page, on A4 with backgrounds and the page's own margins. */
  printToPdf(html: string, signal?: AbortSignal): Promise<PrintedPage>
}

export interface PrintedPage {
  pdf: Uint8Array
  /** How many pictures could not be loaded, or not within a few seconds. */
  missingPictures: number
}

/** Handlers for the page's requests. A request on a channel without a handler rejects in the page. */
export interface IpcRegistry {
  handle(channel: string, handler: (event: IpcEvent, value: unknown) => unknown): void
  isHandled(channel: string): boolean
  /**
   * Returns a placeholder for a reply, which the page receives as a data URL with the file's content. This is much
   * faster for large files, because the page reads them from disk itself.
   */
  contentOf(path: string, type: string): string
  /**
   * Returns a placeholder for a reply, which the page receives as a URL of its own origin. It can fetch the file from
   * there as a whole or in parts, until the file changes.
   */
  addressOf(path: string, type: string): string
}

export interface IpcEvent {
  readonly sender: AppWindow
}

export interface WindowRegistry {
  open(options: WindowOptions): Promise<AppWindow>
  /** Returns the open windows, oldest first. */
  all(): AppWindow[]
  focused(): AppWindow | undefined
}

export interface WindowOptions {
  width: number
  height: number
  minWidth?: number
  minHeight?: number
  /** Used while the page has no title of its own. */
  title?: string
  content:
    | {
        /**
         * The application's pages, served by `serve` from its own origin. The `bridge` script runs before the page's
         * scripts and can use the global `runtimeHost` (BridgeHost).
         */
        kind: 'application'
        path: string
        serve(path: string): Promise<ServedFile | undefined>
        bridge: string
        /** A development server to load instead. Its origin is then trusted like the application's own. */
        devUrl?: string
      }
    /** An external site in the persistent partition, without the bridge. Its navigations can be cancelled. */
    | { kind: 'address'; url: string }
    /** A small page of our own without bridge that may hold web views (`<web-view>`). */
    | { kind: 'page'; html: string }
}

export interface ServedFile {
  body: Uint8Array | string
  type: string
  headers?: Record<string, string>
}

/** Available to the bridge script as `runtimeHost`. The page's own scripts cannot reach it. */
export interface BridgeHost {
  invoke(channel: string, value?: unknown): Promise<unknown>
  on(channel: string, listener: (value: unknown) => void): Off
  /** Returns the absolute path of a dropped file, or '' for a File that does not come from disk. */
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
  /** The page is about to navigate, by a link, a form, a script or a server redirect. */
  willNavigate: { url: string; isRedirect: boolean } & Cancellable
  /** The page asked for a new window. This is always denied; a listener may open the address itself. */
  newWindow: { url: string }
  /** A new document has replaced the page, also by a reload. It has not sent any request yet. */
  didNavigate: undefined
  didFinishLoad: undefined
  didFailLoad: LoadFailure
  titleUpdated: { title: string }
  fileDropped: ApplicationEvents['fileDropped']
  backgroundChanged: { color: string }
  /** The page's process has died. The window reloads the page unless the whole engine is gone. */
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
  /** True if the window's page can send requests and receive events. */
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
  /** Resolves once the page runs no script. A page that hangs never gets there. */
  untilResponsive(): Promise<void>
  focus(): void
  minimize(): void
  maximize(): void
  unmaximize(): void
  restore(): void
  /** Hides these keys from the page, but not from its web views. A modifier that is left out matches both states. */
  swallowKeys(patterns: KeyPattern[]): void
  suppressContextMenu(): void
  on<E extends keyof WindowEvents>(event: E, listener: (e: WindowEvents[E]) => void): Off
}

export interface LoadFailure {
  /** Chromium's network error code, such as -3 (aborted) or -105 (name not resolved). */
  code: number
  /** For example "ERR_NAME_NOT_RESOLVED". */
  description: string
  url: string
  isMainFrame: boolean
}

/** The error with which `load` rejects. */
export interface LoadError extends Error {
  readonly failure: LoadFailure
}

export interface WebViewRegistry {
  /** Returns the view with this id while it exists. Pages get the id from their `<web-view>` element. */
  get(id: number): WebView | undefined
  /** Saves the next page some time by starting the engine now. */
  prepare(): void
}

/**
 * A "tab" can be shown anywhere. The page works together with a "pop-up", for example to learn that the user has
 * signed in. An "unasked" window was not caused by the user.
 */
export type NewWindowKind = 'tab' | 'pop-up' | 'unasked'

export interface WebViewEvents {
  domReady: undefined
  didNavigate: { url: string }
  didNavigateInPage: { url: string }
  /** A navigation that the page itself starts, by a link or a script. */
  willNavigate: { url: string } & Cancellable
  /** The server redirects the page. */
  willRedirect: { url: string } & Cancellable
  titleUpdated: { title: string }
  iconUpdated: { icons: string[] }
  didFinishLoad: undefined
  didFailLoad: LoadFailure
  /** The page asked for a new window or tab. It is always denied. */
  newWindow: { kind: NewWindowKind; url: string }
  /** The user tried to download a file. This is always denied. */
  downloadRefused: { url: string }
  /**
   * The page called `alert`, `confirm` or `prompt`, which is always answered with "cancel". After the first time, only
   * calls that follow the user's input are reported.
   */
  dialogRefused: { kind: 'alert' | 'confirm' | 'prompt'; text: string }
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
   * Resolves when the page has loaded, following any redirects. Rejects with a LoadError, whose code is -3 if `stop`
   * or another load interrupted it.
   */
  load(url: string): Promise<void>
  stop(): void
  reload(): void
  canGoBack(): boolean
  canGoForward(): boolean
  goBack(): void
  goForward(): void
  clearHistory(): Promise<void>
  /** Has no effect, because web views never play sound. */
  setMuted(muted: boolean): void
  /** Returns a PNG screenshot in device pixels. `area` is given in CSS pixels. */
  capture(area?: { x: number; y: number; width: number; height: number }): Promise<Uint8Array>
  /**
   * Evaluates an expression in every frame of the page, in a world of its own, and returns the results. Frames that do
   * not reply in time are left out.
   */
  evaluateInFrames<Result>(expression: string): Promise<Result[]>
  /** Called before a page is left that holds unsaved input. Without it, the page is left. */
  confirmLeave?: () => Promise<boolean>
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
  /** Returns all cookies, or those that a request to the URL would send. HTTP-only cookies are included. */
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

/** Dialogs that belong to a window, which has one file dialog at a time. Cancelling returns an empty list, null or the cancel button's index. */
export interface Dialogs {
  openFiles(parent: AppWindow, options: { many?: boolean; filters?: FileFilter[] }): Promise<string[]>
  openFolder(parent: AppWindow): Promise<string | null>
  /**
   * Asks where to save; the caller writes the file. The dialog opens when `content` is ready, and is prepared until
   * then. If `content` rejects, so does this.
   */
  saveFile(
    parent: AppWindow,
    options: { name: string; filters?: FileFilter[]; content?: Promise<unknown> },
  ): Promise<SaveTarget | null>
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
  /** Each method rejects if the system could not carry it out. */
  openExternal(url: string): Promise<void>
  openPath(path: string): Promise<void>
  showInFolder(path: string): Promise<void>
}
