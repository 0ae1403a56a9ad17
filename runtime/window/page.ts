import type { Protocol } from 'devtools-protocol'
import type { Session } from '../engine/protocol'
import { type Off, PAGE_ORIGIN, type ServedFile } from '../types'
import type { BridgeWorld } from './bridge-world'
import bridgeWorldScript from './bridge-world.ts?page-script'
import { type NamedFile, readDataUrl, takeFilesNamedIn } from './file-contents'
import { bridgeWorld, type FromPage, type ToPage, toRuntime } from './messages'
import pageScript from './page-script.ts?page-script'
import type { PageHost, PageResponse, PrivateChannel } from './private-channel'

export interface PageContent {
  serve(path: string): Promise<ServedFile | undefined>
  /** A script that runs before the page's own and can use `runtimeHost`. */
  bridge?: string
  /** The address of a development server whose origin is trusted like our own. */
  devUrl?: string
}

/** This policy blocks pop-ups. The engine still reports each attempt. */
const withoutPopups =
  'sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads allow-pointer-lock allow-top-navigation'

/** A page of the service has no bridge, but its window still needs these messages. */
const reportsOfAnyPage = new Set<FromPage['type']>(['state', 'title', 'new-window'])

interface Reply {
  responseCode: number
  responseHeaders: Protocol.Fetch.HeaderEntry[]
  body?: Buffer
}

/** One of our pages in a window: serves its content, injects scripts and carries messages both ways. */
export class OwnPage implements PageHost {
  readonly #scripts: string[] = []
  readonly #channels = new Map<string, Set<(value: any) => void>>()
  readonly #responders = new Map<string, (path: string) => Promise<PageResponse>>()
  readonly #goneListeners = new Set<() => void>()
  /** Replies to the requests that the document is about to make, by their URL. */
  readonly #prepared = new Map<string, Promise<Reply>>()
  readonly #ownOrigins: string[]
  #documentHold: Promise<unknown> | undefined
  #world: { id: number; isOurs: boolean } | undefined
  readonly #content: PageContent
  readonly #onMessage: (message: FromPage, reply: (value: ToPage) => void) => void
  /** Called before a document replaces the page. Returns false to keep the page. */
  readonly #mayLoad: (request: Protocol.Fetch.RequestPausedEvent) => boolean

  constructor(
    readonly browser: Session,
    readonly session: Session,
    /** Equal to the target id. */
    readonly mainFrameId: string,
    content: PageContent,
    onMessage: (message: FromPage, reply: (value: ToPage) => void) => void,
    mayLoad: (request: Protocol.Fetch.RequestPausedEvent) => boolean,
  ) {
    this.#content = content
    this.#onMessage = onMessage
    this.#mayLoad = mayLoad
    this.#ownOrigins = [PAGE_ORIGIN, ...(content.devUrl ? [new URL(content.devUrl).origin] : [])]
  }

  /** Must be called before the page loads. */
  prepare(): Promise<unknown> {
    const { session } = this
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name !== bridgeWorld || context.auxData?.frameId !== this.mainFrameId) return
      this.#world = { id: context.id, isOurs: this.#ownOrigins.includes(context.origin) }
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (this.#world?.id === executionContextId) this.#documentGone()
    })
    session.on('Runtime.executionContextsCleared', () => this.#documentGone())
    session.on('Inspector.targetCrashed', () => this.#documentGone())
    session.onDetached(() => this.#documentGone())
    session.on('Runtime.bindingCalled', ({ executionContextId, payload }) =>
      this.#receive(executionContextId, JSON.parse(payload)),
    )
    session.on('Fetch.requestPaused', request => void this.#handleRequest(request).catch(() => {}))
    const ownDocuments = this.#ownOrigins.slice(1).map(origin => ({
      urlPattern: `${origin}/*`,
      resourceType: 'Document' as const,
      requestStage: 'Response' as const,
    }))
    return Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      session.send('Fetch.enable', {
        patterns: [
          { urlPattern: `${PAGE_ORIGIN}/*` },
          { urlPattern: '*', resourceType: 'Document' },
          ...ownDocuments,
        ],
      }),
      session.send('Runtime.addBinding', { name: toRuntime, executionContextName: bridgeWorld }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.#pageWorldScript() }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: bridgeWorldScript,
        worldName: bridgeWorld,
      }),
    ])
  }

  /** Keeps the document back, so that the page can be requested before everything is prepared for it. */
  holdDocumentUntil(ready: Promise<unknown>) {
    this.#documentHold = ready
  }

  async addScript(source: string) {
    this.#scripts.push(source)
  }

  privateChannel(name: string): PrivateChannel {
    return {
      send: value => this.send({ type: 'private', channel: name, value }),
      on: listener => this.#listen(name, listener),
    }
  }

  serveRequests(prefix: string, reply: (path: string) => Promise<PageResponse>) {
    this.#responders.set(prefix, reply)
  }

  onDocumentGone(listener: () => void): Off {
    this.#goneListeners.add(listener)
    return () => this.#goneListeners.delete(listener)
  }

  send(message: ToPage) {
    if (this.#world?.isOurs) this.#sendText(this.#world.id, JSON.stringify(message))
  }

  /** Calls a function of the bridge world with a user gesture. */
  async call<F extends keyof BridgeWorld>(name: F, ...args: Parameters<BridgeWorld[F]>) {
    if (!this.#world?.isOurs) throw new Error('The page has not loaded')
    const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
      contextId: this.#world.id,
      expression: `${name}(${args.map(arg => JSON.stringify(arg)).join()})`,
      userGesture: true,
      awaitPromise: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result
  }

  async pathOf(file: Protocol.Runtime.RemoteObject): Promise<string> {
    if (!file.objectId) return ''
    try {
      return (await this.session.send('DOM.getFileInfo', { objectId: file.objectId })).path
    } catch {
      return '' // The file was created by a script.
    }
  }

  /** Simulates a user gesture, without which the engine ignores `beforeunload`. */
  async touch() {
    await this.session.send('Runtime.evaluate', { expression: '0', userGesture: true })
  }

  #listen(name: string, listener: (value: any) => void): Off {
    const listeners = this.#channels.get(name) ?? new Set()
    this.#channels.set(name, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  #pageWorldScript() {
    const isolated = (script: string) => `;(() => {\n${script}\n})()`
    return isolated(`${pageScript}
      const ours = pageScript.startPage(${JSON.stringify(this.#ownOrigins)})
      if (!ours) return
      { const { runtimePage } = ours\n${this.#scripts.map(isolated).join('\n')} }
      ${this.#content.bridge ? `{ const { runtimeHost } = ours\n${isolated(this.#content.bridge)} }` : ''}`)
  }

  #receive(contextId: number, message: FromPage) {
    if (contextId !== this.#world?.id) return
    const isForOurPagesOnly = !reportsOfAnyPage.has(message.type)
    if (isForOurPagesOnly && !this.#world.isOurs) return
    if (message.type === 'private')
      for (const listener of [...(this.#channels.get(message.channel) ?? [])]) listener(message.value)
    else
      this.#onMessage(message, reply => {
        this.#sendReply(contextId, reply).catch(error =>
          this.#sendText(contextId, JSON.stringify({ ...reply, error: String(error) })),
        )
      })
  }

  async #sendReply(contextId: number, reply: ToPage) {
    let text = JSON.stringify(reply)
    for (const file of takeFilesNamedIn(text))
      try {
        const url = await this.#lend(file)
        if (url) text = text.replace(file.name, url)
      } catch {
        // In some locales the engine can't read every file name.
        const content = await readDataUrl(file)
        const url = file.isAddress ? (await this.call('createUrl', content, file.type)).value : content
        text = text.replace(file.name, () => url)
      }
    this.#sendText(contextId, text)
  }

  /** Lets the page read the file from disk itself. Returns the file's URL if the reply contains that. */
  async #lend({ name, path, type, isAddress }: NamedFile): Promise<string | undefined> {
    const { objectId } = await this.call('openFileInput', name)
    await this.session.send('DOM.setFileInputFiles', { files: [path], objectId })
    if (isAddress) return (await this.call('createFileUrl', name, type)).value
    await this.call('giveContentToPage', name, type)
  }

  #sendText(contextId: number, text: string) {
    const expression = `toPage(${JSON.stringify(text)})`
    this.session.post('Runtime.evaluate', { contextId, expression })
  }

  #documentGone() {
    if (!this.#world) return
    this.#world = undefined
    for (const listener of [...this.#goneListeners]) listener()
  }

  async #handleRequest(request: Protocol.Fetch.RequestPausedEvent) {
    const { requestId, resourceType, frameId, responseStatusCode, responseHeaders } = request
    const { session } = this
    if (responseStatusCode)
      return session.send('Fetch.continueResponse', {
        requestId,
        responseCode: responseStatusCode,
        responseHeaders: [
          ...(responseHeaders ?? []),
          { name: 'Content-Security-Policy', value: withoutPopups },
        ],
      })
    const isPage = resourceType === 'Document' && frameId === this.mainFrameId
    if (isPage) await this.#documentHold
    const url = new URL(request.request.url)
    // A blob request is a download, because the page script cancels blob navigations.
    if (url.protocol === 'blob:') return session.send('Fetch.continueRequest', { requestId })
    if (isPage && !this.#mayLoad(request))
      // With any other reason an error page would replace the current one.
      return session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    if (url.origin !== PAGE_ORIGIN) return session.send('Fetch.continueRequest', { requestId })
    const prefix = [...this.#responders.keys()].find(prefix => url.pathname.startsWith(prefix))
    if (prefix) return this.#respondToScript(requestId, this.#responders.get(prefix)!(url.pathname))
    const reply = await (this.#prepared.get(url.href) ?? this.#replyTo(url))
    this.#prepared.delete(url.href)
    if (resourceType === 'Document') this.#prepareFilesOf(url, reply)
    return session.send('Fetch.fulfillRequest', { requestId, ...reply })
  }

  async #replyTo({ pathname }: URL): Promise<Reply> {
    const file = await this.#content.serve(decodeURIComponent(pathname)).catch(() => undefined)
    return {
      responseCode: file ? 200 : 404,
      responseHeaders: headersOf(file),
      body: file && Buffer.from(file.body),
    }
  }

  /** Reads the files that a document names while the engine still starts a process for it. */
  #prepareFilesOf(document: URL, { body }: Reply) {
    this.#prepared.clear()
    const html = body?.toString() ?? ''
    for (const [, path] of html.matchAll(/ (?:src|href)="(\.\/[^"]+)"/g)) {
      const url = new URL(path, document)
      this.#prepared.set(url.href, this.#replyTo(url))
    }
  }

  async #respondToScript(requestId: string, reply: Promise<PageResponse>) {
    try {
      const { body, headers } = await reply
      const responseHeaders = Object.entries(headers).map(([name, value]) => ({ name, value }))
      await this.session.send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body })
    } catch {
      await this.session.send('Fetch.failRequest', { requestId, errorReason: 'Failed' })
    }
  }
}

function headersOf(file: ServedFile | undefined): Protocol.Fetch.HeaderEntry[] {
  const headers = Object.entries(file?.headers ?? {}).map(([name, value]) => ({ name, value }))
  return [
    { name: 'Content-Type', value: file?.type ?? 'text/plain' },
    { name: 'Cache-Control', value: 'no-store' },
    ...headers,
    { name: 'Content-Security-Policy', value: withoutPopups },
  ]
}
