import { Emitter } from './emitter'
import type { Connection, Session } from './engine/protocol'
import type { Debugger, Off } from './types'

interface DebuggerEvents {
  event: { method: string; params: any }
  detach: { reason: string }
}

/** Uses a separate session, so its overrides end when it detaches and the view keeps streaming. */
export class PageDebugger implements Debugger {
  readonly #events = new Emitter<DebuggerEvents>()
  /** Set while attached. */
  session: Session | undefined
  #attaching: Promise<void> | undefined
  #detachingCount = 0
  /** Opens the page if necessary. */
  readonly #page: () => Promise<{ connection: Connection; targetId: string }>
  /** Called after a detach, because the engine then also drops the overrides of other sessions. */
  readonly #restore: () => Promise<void>

  constructor(
    page: () => Promise<{ connection: Connection; targetId: string }>,
    restore: () => Promise<void>,
  ) {
    this.#page = page
    this.#restore = restore
  }

  get isAttached() {
    return this.session !== undefined
  }

  get isInUse() {
    return this.isAttached || this.#attaching !== undefined || this.#detachingCount > 0
  }

  attach(): Promise<void> {
    this.#attaching ??= this.#attach().finally(() => {
      this.#attaching = undefined
    })
    return this.#attaching
  }

  async detach() {
    const session = this.session
    if (!session) return
    this.#ended('detached')
    this.#detachingCount++
    try {
      await session.detach()
      await this.#restore()
    } finally {
      this.#detachingCount--
    }
  }

  async send<R = any>(method: string, params?: object): Promise<R> {
    if (!this.session) throw new Error(`${method}: the debugger is not attached`)
    return this.session.sendAny(method, params)
  }

  onEvent(listener: (method: string, params: any) => void): Off {
    return this.#events.on('event', ({ method, params }) => listener(method, params))
  }

  onDetach(listener: (reason: string) => void): Off {
    return this.#events.on('detach', ({ reason }) => listener(reason))
  }

  async #attach() {
    if (this.session) return
    const { connection, targetId } = await this.#page()
    const session = await connection.attach(targetId)
    const forward = (method: string, params: any) => this.#events.emit('event', { method, params })
    session.onEveryEvent(forward)
    // Workers are attached only on request. What they load is not reported by the page's own session.
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const worker = connection.session(sessionId)
      worker.onEveryEvent(forward)
      worker.send('Network.enable').catch(() => {})
    })
    session.onDetached(() => session === this.session && this.#ended('target closed'))
    this.session = session
  }

  #ended(reason: string) {
    this.session = undefined
    this.#events.emit('detach', { reason })
  }
}
