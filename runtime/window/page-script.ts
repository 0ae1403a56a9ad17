// Runs in every document of our windows before the page's own scripts, in the page's world.
import type { BridgeHost, KeyPattern, Off } from '../types'
import { takeBrowserDefaultsAway } from './browser-defaults'
import { type FromPage, portEvent, type ToPage } from './messages'
import type { RuntimePage } from './private-channel'
import { releaseMemoryInCalmMoments } from './release-memory'

type Listener = (value: any) => void

/** Returns the objects for the bridge and the runtime's other scripts, or undefined in frames and on external pages. */
export function startPage(ownOrigins: string[]) {
  const waiting: FromPage[] = []
  let port: HTMLInputElement | undefined
  const send = (message: FromPage) => {
    if (port) port.dispatchEvent(new CustomEvent('out', { detail: JSON.stringify(message) }))
    else waiting.push(message)
  }

  let swallowedKeys: KeyPattern[] = []
  const swallow = (event: KeyboardEvent) => {
    const isForWebView = event.target instanceof Element && event.target.localName === 'web-view'
    if (isForWebView || !swallowedKeys.some(pattern => matches(event, pattern))) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener('keydown', swallow, true)
  takeBrowserDefaultsAway(url => send({ type: 'new-window', url }))
  if (window !== top) return
  addEventListener(
    portEvent,
    event => {
      event.stopImmediatePropagation()
      port = (event as FocusEvent).relatedTarget as HTMLInputElement
      port.addEventListener('in', event => receive(contents.parse((event as CustomEvent).detail)))
      port.addEventListener('file-content', event => contents.add((event as CustomEvent).detail))
      for (const message of waiting.splice(0)) send(message)
    },
    { once: true, capture: true },
  )
  watchWindow(send)
  const noticeActivity = releaseMemoryInCalmMoments()
  keepClosingCancellable()
  window.close = () => send({ type: 'close' })
  // The engine would block the pop-up and report it too, but with an error on the console.
  window.open = url => {
    if (url) send({ type: 'new-window', url: new URL(url, location.href).href })
    return null
  }

  const contents = new FileContents()
  const pending = new Map<number, { resolve: Listener; reject: Listener }>()
  const events = new Listeners()
  const channels = new Listeners()
  let lastId = 0

  function receive(message: ToPage) {
    // Embedded pages send their pictures all the time, and nobody misses a few of them.
    if (message.type !== 'private') noticeActivity()
    if (message.type === 'event') return events.call(message.channel, message.value)
    if (message.type === 'private') return channels.call(message.channel, message.value)
    const call = pending.get(message.id)
    pending.delete(message.id)
    if (message.error === undefined) call?.resolve(message.value)
    else call?.reject(new Error(message.error))
  }

  const ask = (message: (id: number) => FromPage) =>
    new Promise<any>((resolve, reject) => {
      pending.set(++lastId, { resolve, reject })
      send(message(lastId))
    })

  if (!ownOrigins.includes(location.origin)) return
  const runtimeHost: BridgeHost = {
    invoke: (channel, value) => ask(id => ({ type: 'request', id, channel, value })),
    on: (channel, listener) => events.add(channel, listener),
    pathOfDroppedFile: file =>
      ask(id => {
        // A File cannot be sent as text, but the input element shared by both worlds can hold one.
        const transfer = new DataTransfer()
        transfer.items.add(file)
        port!.files = transfer.files
        port!.dispatchEvent(new CustomEvent('file', { detail: id }))
        return { type: 'dropped-file', id }
      }),
  }
  const runtimePage: RuntimePage = {
    channel: name => ({
      send: value => send({ type: 'private', channel: name, value }),
      on: listener => channels.add(name, listener),
    }),
    pathOfDroppedFile: runtimeHost.pathOfDroppedFile,
  }
  runtimePage.channel('swallowed-keys').on(patterns => {
    swallowedKeys = patterns
  })
  return { runtimeHost, runtimePage }
}

class Listeners {
  readonly #byName = new Map<string, Set<Listener>>()

  add(name: string, listener: Listener): Off {
    const listeners = this.#byName.get(name) ?? new Set()
    this.#byName.set(name, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  call(name: string, value: unknown) {
    for (const listener of [...(this.#byName.get(name) ?? [])])
      try {
        listener(value)
      } catch (error) {
        reportError(error)
      }
  }
}

/** Holds file contents until the reply with their placeholder arrives. */
class FileContents {
  readonly #byName = new Map<string, string>()

  add([name, content]: [string, string]) {
    this.#byName.set(name, content)
  }

  /** Parses a message and replaces each placeholder with its content. */
  parse(text: string): ToPage {
    // A reviver makes parsing several times slower, and few messages need it.
    return JSON.parse(text, this.#byName.size > 0 ? this.#fill : undefined)
  }

  #fill = (_: string, value: unknown) => {
    const content = this.#byName.get(value as string)
    if (content === undefined) return value
    this.#byName.delete(value as string)
    return content
  }
}

/** Reports what the engine has no events for: focus, size, title, background and navigations without a request. */
function watchWindow(send: (message: FromPage) => void) {
  const report = () => send({ type: 'state', hasFocus: document.hasFocus() })
  // The report is deferred, because the document briefly loses the focus when it moves into a frame.
  const reportSoon = () => setTimeout(report)
  for (const event of ['focus', 'blur', 'resize', 'pageshow']) addEventListener(event, reportSoon)
  document.addEventListener('visibilitychange', reportSoon)

  let title = ''
  const reportTitle = () => {
    if (document.title !== title) send({ type: 'title', title: (title = document.title) })
  }
  addEventListener('DOMContentLoaded', () => {
    reportTitle()
    new MutationObserver(reportTitle).observe(document.head, {
      childList: true,
      characterData: true,
      subtree: true,
    })
  })

  const reportBackground = () =>
    send({ type: 'background', color: getComputedStyle(document.body).backgroundColor })
  addEventListener('load', () => {
    reportBackground()
    // Pages switch their theme by a class of the root element.
    new MutationObserver(reportBackground).observe(document.documentElement, { attributeFilter: ['class'] })
  })

  navigation?.addEventListener('navigate', event => {
    const { url } = event.destination
    const isDownload = url.startsWith('blob:') && event.downloadRequest !== null
    if (/^https?:/.test(url) || isDownload || !event.cancelable || event.destination.sameDocument) return
    event.preventDefault()
    send({ type: 'leave', url })
  })
}

/** The runtime can cancel the closing of a window only if the page prevents `beforeunload`. */
function keepClosingCancellable() {
  let isNavigating = false
  navigation?.addEventListener('navigate', () => {
    isNavigating = true
    setTimeout(() => {
      isNavigating = false
    })
  })
  addEventListener('beforeunload', event => {
    if (!isNavigating) event.preventDefault()
  })
}

const matches = (event: KeyboardEvent, { key, control, shift, alt, meta }: KeyPattern) =>
  event.key.toLowerCase() === key.toLowerCase() &&
  (control ?? event.ctrlKey) === event.ctrlKey &&
  (shift ?? event.shiftKey) === event.shiftKey &&
  (alt ?? event.altKey) === event.altKey &&
  (meta ?? event.metaKey) === event.metaKey
