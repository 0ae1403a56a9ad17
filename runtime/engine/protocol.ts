import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'
import type { Off } from '../types'
import { decodeMessage, encodeMessage, MessageAssembler } from './binary-format'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
type Params<M extends keyof Commands> = M extends 'Fetch.fulfillRequest'
  ? [Omit<Protocol.Fetch.FulfillRequestRequest, 'body'> & { body?: Uint8Array }]
  : Commands[M]['paramsType']
type Result<M extends keyof Commands> = WithBytes<M, Commands[M]['returnType']>
export type EventOf<E extends keyof Events> = WithBytes<E, Events[E][0]>

/** The package with the types describes the text format, which has base64 in place of bytes. */
type WithBytes<Name, Value> = Name extends
  | 'Page.captureScreenshot'
  | 'Page.printToPDF'
  | 'Page.screencastFrame'
  ? Omit<Value, 'data'> & { data: Buffer }
  : Value

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: any
  result?: unknown
  error?: { code: number; message: string }
}

/** The engine rejected a command or has exited. The stack trace points to where the command was sent. */
class ProtocolError extends Error {
  override readonly name = 'ProtocolError'
  /** The engine's error code, or 0 if the connection or session ended before the reply. */
  code = 0

  constructor(readonly method: string) {
    super(method)
  }

  because(reason: string, code = 0) {
    const frames = this.stack?.indexOf('\n    at ') ?? -1
    this.message = `${this.method}: ${reason}`
    this.stack = `${this.name}: ${this.message}${frames < 0 ? '' : this.stack!.slice(frames)}`
    this.code = code
    return this
  }
}

interface Pending {
  resolve(result: any): void
  reject(error: ProtocolError): void
  error: ProtocolError
}

/** Talks to one engine over its pair of pipes. */
export class Connection {
  /** The session for browser-wide commands: targets, windows and storage. */
  readonly browser: Session
  readonly #sessions = new Map<string, Session>()
  readonly #closedListeners = new Set<() => void>()
  #lastId = 0
  #isClosed = false
  readonly #assembler = new MessageAssembler()
  #received: Buffer[] = []
  #isDispatching = false
  readonly #toEngine: Writable

  constructor(fromEngine: Readable, toEngine: Writable) {
    this.#toEngine = toEngine
    this.browser = new Session(this, '')
    this.#sessions.set('', this.browser)
    fromEngine.on('data', (chunk: Buffer) => this.#receive(chunk))
    fromEngine.on('close', () => this.#close())
    // Writing to an engine that has died fails with a broken pipe.
    fromEngine.on('error', () => this.#close())
    toEngine.on('error', () => this.#close())
  }

  get isClosed() {
    return this.#isClosed
  }

  async attach(targetId: string): Promise<Session> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', { targetId, flatten: true })
    return this.session(sessionId)
  }

  /** Returns a session that the engine has announced, for example through auto-attach. */
  session(id: string): Session {
    const session = this.#sessions.get(id)
    if (!session) throw new Error(`The engine has no session ${id}`)
    return session
  }

  onClosed(listener: () => void): Off {
    this.#closedListeners.add(listener)
    return () => this.#closedListeners.delete(listener)
  }

  /** Internal: called by `Session`. */
  write(sessionId: string, method: string, params: object | undefined): number {
    const id = ++this.#lastId
    this.#toEngine.write(encodeMessage({ id, method, params, sessionId: sessionId || undefined }))
    return id
  }

  #receive(chunk: Buffer) {
    this.#received.push(...this.#assembler.add(chunk))
    if (!this.#isDispatching) this.#dispatchNext()
  }

  /** Dispatches one message per task, so that code awaiting a reply can subscribe before the next message arrives. */
  #dispatchNext = () => {
    const bytes = this.#received.shift()
    this.#isDispatching = bytes !== undefined
    if (bytes === undefined) return
    setImmediate(this.#dispatchNext)
    this.#dispatch(decodeMessage(bytes))
  }

  #dispatch(message: Message) {
    if (message.method === 'Target.attachedToTarget') {
      const { sessionId } = message.params
      this.#sessions.set(sessionId, new Session(this, sessionId))
    }
    this.#sessions.get(message.sessionId ?? '')?.receive(message)
    if (message.method === 'Target.detachedFromTarget') this.#end(message.params.sessionId)
  }

  #end(sessionId: string) {
    const session = this.#sessions.get(sessionId)
    this.#sessions.delete(sessionId)
    session?.end('the page is gone')
  }

  #close() {
    if (this.#isClosed) return
    this.#isClosed = true
    for (const session of this.#sessions.values()) session.end('the engine is gone')
    this.#sessions.clear()
    for (const listener of this.#closedListeners) listener()
  }
}

/** A protocol session with a page, a worker or the browser itself. */
export class Session {
  readonly #pending = new Map<number, Pending>()
  readonly #listeners = new Map<string, Set<(params: any) => void>>()
  readonly #everyEventListeners = new Set<(method: string, params: any) => void>()
  readonly #detachedListeners = new Set<() => void>()
  #endReason: string | undefined
  readonly #connection: Connection

  constructor(
    connection: Connection,
    readonly id: string,
  ) {
    this.#connection = connection
  }

  get isDetached() {
    return this.#endReason !== undefined
  }

  send<M extends keyof Commands>(method: M, ...[params]: Params<M>): Promise<Result<M>> {
    return this.sendAny(method, params, this.send)
  }

  /** Sends a command whose name is known only at run time. */
  sendAny<R = any>(
    method: string,
    params?: object,
    caller: (...args: any[]) => unknown = this.sendAny,
  ): Promise<R> {
    const error = new ProtocolError(method)
    Error.captureStackTrace(error, caller)
    if (this.#endReason) return Promise.reject(error.because(this.#endReason))
    return new Promise((resolve, reject) => {
      this.#pending.set(this.#connection.write(this.id, method, params), { resolve, reject, error })
    })
  }

  /** Sends a command whose outcome nobody needs, which saves preparing an error for its caller. */
  post<M extends keyof Commands>(method: M, ...[params]: Params<M>) {
    if (!this.isDetached) this.#connection.write(this.id, method, params)
  }

  on<E extends keyof Events>(event: E, listener: (params: EventOf<E>) => void): Off {
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  onEveryEvent(listener: (method: string, params: any) => void): Off {
    this.#everyEventListeners.add(listener)
    return () => this.#everyEventListeners.delete(listener)
  }

  /** The listener is called once, whether the session ends by `detach`, with its page or with the engine. */
  onDetached(listener: () => void): Off {
    this.#detachedListeners.add(listener)
    return () => this.#detachedListeners.delete(listener)
  }

  async detach(): Promise<void> {
    if (!this.isDetached)
      await this.#connection.browser.send('Target.detachFromTarget', { sessionId: this.id })
  }

  /** Internal: called by `Connection`. */
  receive({ id, method, params, result, error }: Message) {
    if (method) {
      for (const listener of [...(this.#listeners.get(method) ?? [])]) listener(params)
      for (const listener of [...this.#everyEventListeners]) listener(method, params)
      return
    }
    const pending = this.#pending.get(id!)
    this.#pending.delete(id!)
    if (error) pending?.reject(pending.error.because(error.message, error.code))
    else pending?.resolve(result)
  }

  /** Internal: called by `Connection`. */
  end(reason: string) {
    if (this.isDetached) return
    this.#endReason = reason
    for (const { reject, error } of this.#pending.values()) reject(error.because(reason))
    this.#pending.clear()
    for (const listener of this.#detachedListeners) listener()
  }
}
