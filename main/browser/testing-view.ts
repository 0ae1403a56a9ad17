import { Emitter } from '../../runtime/emitter'
import type { AppWindow, LoadFailure, WebView, WebViewEvents } from '../../runtime/types'

/** A fake web view. The test decides when a load ends, and the debugger replies to every command immediately. */
export class TestView implements WebView {
  isDestroyed = false
  isMuted = false
  url = 'about:blank'
  title = ''
  icons = []
  commands: string[] = []
  #events = new Emitter<WebViewEvents>()
  #load: { url: string; resolve(): void; reject(error: Error): void } | undefined

  constructor(readonly id: number) {}

  readonly debugger = {
    isAttached: false,
    attach: async () => void (this.debugger.isAttached = true),
    detach: async () => void (this.debugger.isAttached = false),
    send: async (method: string, { expression = '' }: any = {}): Promise<any> => {
      this.commands.push(method === 'Runtime.evaluate' ? scriptIn(expression) : method)
      return { result: {} }
    },
    onEvent: () => () => {},
    onDetach: () => () => {},
  }

  get isLoading() {
    return this.#load !== undefined
  }

  readonly #listeners = new Set<() => void>()

  on = <E extends keyof WebViewEvents>(event: E, listener: (e: WebViewEvents[E]) => void) => {
    const off = this.#events.on(event, listener)
    this.#listeners.add(off)
    return () => {
      off()
      this.#listeners.delete(off)
    }
  }

  /** How many listeners have not been removed. */
  get listenerCount() {
    return this.#listeners.size
  }

  emit = this.#events.emit.bind(this.#events) as (event: keyof WebViewEvents, value?: unknown) => void

  load(url: string) {
    this.#load?.reject(Object.assign(new Error('aborted'), { failure: { code: -3 } }))
    return new Promise<void>((resolve, reject) => {
      this.#load = { url, resolve, reject }
      if (url === 'about:blank') queueMicrotask(() => this.finish())
    })
  }

  /** Emits the events that the runtime sends when a page finishes loading. */
  finish() {
    const load = this.#load!
    this.#load = undefined
    this.url = load.url
    this.emit('didNavigate', { url: load.url })
    this.emit('didFinishLoad')
    load.resolve()
  }

  fail(code: number, description: string) {
    const load = this.#load!
    this.#load = undefined
    if (code !== -3) this.url = load.url
    const failure: LoadFailure = { code, description, url: load.url, isMainFrame: true }
    this.emit('didFailLoad', failure)
    load.reject(new Error(description))
  }

  stop() {}
  reload() {}
  canGoBack = () => false
  canGoForward = () => false
  goBack() {}
  goForward() {}
  async clearHistory() {}
  setMuted(isMuted: boolean) {
    this.isMuted = isMuted
  }
  evaluateInFrames = async () => []
  capture = async () => new Uint8Array()
}

const scriptIn = (expression: string) => /(\w[\w-]+) script/.exec(expression)?.[1] ?? 'evaluate'

export const testWindow = (sent: unknown[]) =>
  ({ send: (channel: string, value: unknown) => sent.push([channel, value]) }) as unknown as AppWindow
