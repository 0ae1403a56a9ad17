import { Emitter } from '../../runtime/emitter'
import type {
  Application,
  ApplicationEvents,
  AppWindow,
  Dialogs,
  WebView,
  WindowEvents,
  WindowOptions,
} from '../../runtime/types'

/** A fake window without an engine. A test raises its events with `emit`, or with `ask` if listeners can cancel them. */
export class TestWindow {
  readonly #events = new Emitter<WindowEvents>()
  readonly on = this.#events.on.bind(this.#events)
  readonly emit = this.#events.emit.bind(this.#events)
  readonly ask = this.#events.ask.bind(this.#events)
  readonly sent: [channel: string, value: unknown][] = []
  hasBridge = true
  isLoading = false
  isDestroyed = false
  isMinimized = false
  isFullScreen = false
  isHung = false

  constructor(readonly options?: WindowOptions) {}

  send = (channel: string, value?: unknown) => void this.sent.push([channel, value])
  untilResponsive = () => (this.isHung ? new Promise<void>(() => {}) : Promise.resolve())
  swallowKeys() {}
  suppressContextMenu() {}
  restore() {
    this.isMinimized = false
  }
  focus() {}
  close() {
    if (!this.isDestroyed && this.ask('close')) this.destroy()
  }
  destroy() {
    this.isDestroyed = true
    this.emit('closed')
  }

  get asWindow() {
    return this as unknown as AppWindow
  }
}

type Message = Parameters<Dialogs['message']>[1]

/** A fake application whose windows open at once. */
export class TestApplication {
  readonly #events = new Emitter<ApplicationEvents>()
  readonly on = this.#events.on.bind(this.#events)
  readonly emit = this.#events.emit.bind(this.#events)
  readonly ask = this.#events.ask.bind(this.#events)
  /** Every window that was opened, also those that have closed. */
  readonly opened: TestWindow[] = []
  readonly messages: Message[] = []
  readonly views = new Map<number, WebView>()
  readonly exits: (number | undefined)[] = []
  /** The label of the button that the user presses in the next messages. */
  answer = '知道了'
  isPackaged = true
  hasReplacementFailed = false
  userDataPath = '/data'

  constructor(readonly appPath = '/app') {}

  readonly windows = {
    all: () => this.opened.filter(window => !window.isDestroyed).map(window => window.asWindow),
    open: async (options: WindowOptions) => {
      this.opened.push(new TestWindow(options))
      return this.opened.at(-1)!.asWindow
    },
  }
  readonly webViews = { get: (id: number) => this.views.get(id), prepare() {} }
  readonly dialogs = {
    message: async (_: unknown, message: Message) => {
      this.messages.push(message)
      return message.buttons.indexOf(this.answer)
    },
  }
  readonly shell = { openExternal: async (_url: string) => {} }

  keepStartsWaiting() {}
  quit() {
    if (this.ask('beforeQuit')) this.exit(0)
  }
  exit = (code?: number) => void this.exits.push(code)

  get asApplication() {
    return this as unknown as Application
  }
}
