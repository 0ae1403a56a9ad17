import type { ProtocolEvent, StateSnapshot, TransportMethod } from '../../../common/agent/protocol'
import type { WindowEvents } from '../../../common/ipc/events'
import { isRecord } from '../../../common/unknown-values'
import { agentTransport } from '../../bridge'
import { RendererAppError } from '../../requests/errors'
import { requestWorker, type ThreadAddress, throwAsError } from './worker-request'

export interface StreamListener {
  onEvent(event: ProtocolEvent): void
  /** The worker closed the stream. No more events follow. */
  onClosed(): void
}

/** Selects events by channel, and by namespace down to `depth` levels below the given ones. */
export interface EventFilter {
  channels: string[]
  namespaces?: string[][]
  depth?: number
}

export const streamClosedError = () =>
  new RendererAppError('TransportStreamClosed', 'Transport stream closed')

/** One stream of a thread: carries commands to the worker and events back. It is used once and then closed. */
export class IpcStreamTransport {
  readonly #thread: ThreadAddress
  readonly #listener: StreamListener
  // Chosen here, so that late events of another stream are recognised before the host has replied.
  #streamId: string = crypto.randomUUID()
  #commandId = 0
  #opening?: Promise<void>
  #isClosed = false
  #detach: (() => void)[] = []
  readonly #subscriptions = new Map<string, EventFilter>()
  #recovery?: Promise<void>

  constructor(thread: ThreadAddress, listener: StreamListener) {
    this.#thread = thread
    this.#listener = listener
  }

  async send<Result>(type: TransportMethod, params: object): Promise<Result> {
    if (!this.#isClosed) await (this.#opening ??= this.#open())
    if (this.#isClosed) throw streamClosedError()
    const requestId = `cmd-${++this.#commandId}`
    return requestWorker({
      type,
      ...this.#thread,
      requestId,
      streamId: this.#streamId,
      params,
      payload: params,
    })
  }

  async subscribe(filter: EventFilter) {
    const reply = await this.send<{ subscription_id?: string }>('subscription.subscribe', filter)
    if (reply.subscription_id) this.#subscriptions.set(reply.subscription_id, filter)
  }

  /** Registers the stream and its subscriptions again, in case the worker is a new process by now. */
  async reconnect() {
    const subscriptions = [...this.#subscriptions].map(([subscriptionId, filter]) => ({
      subscriptionId,
      ...filter,
    }))
    await this.send('subscription.reconnect', { subscriptions })
  }

  /** Leaves a run of the thread going. A stream that is still opening is released once it is open. */
  close() {
    if (this.#isClosed) return
    this.#isClosed = true
    for (const detach of this.#detach) detach()
    const { threadId, accountId } = this.#thread
    this.#opening
      ?.then(() => agentTransport.unsubscribeStream({ streamId: this.#streamId, threadId, accountId }))
      .catch(error => console.debug('[IpcStreamTransport] The stream was not released:', error))
  }

  async #open() {
    this.#detach = [
      agentTransport.onStreamChunk((_, message) => this.#receive(message)),
      agentTransport.onAppEvent((_, event) => {
        // A request would also start this brand's worker if it has ended.
        if (event.type === 'RuntimeRestarted' && event.brandId === this.#thread.brandId) this.#recoverOnce()
      }),
    ]
    const reply = await agentTransport
      .openStream({ ...this.#thread, streamId: this.#streamId, payload: {} })
      .catch(throwAsError)
    this.#streamId = reply.streamId || this.#streamId
  }

  #receive(message: WindowEvents['agent-transport:stream-chunk']) {
    if (message.streamId && message.streamId !== this.#streamId) return
    if (message.type === 'TransportStreamClosed') {
      this.close()
      this.#listener.onClosed()
    } else if (isProtocolEvent(message.chunk)) this.#listener.onEvent(message.chunk)
  }

  #recoverOnce() {
    this.#recovery ??= this.#recover()
      .catch(error => console.warn('[IpcStreamTransport] Recovery after a worker restart failed:', error))
      .finally(() => (this.#recovery = undefined))
  }

  async #recover() {
    await this.reconnect()
    const state = await this.send<StateSnapshot | null>('state.get', {})
    if (!state || this.#isClosed) return
    this.#listener.onEvent({
      type: 'event',
      method: 'values',
      params: { namespace: [], timestamp: Date.now(), data: state.values },
    })
  }
}

const isProtocolEvent = (chunk: unknown): chunk is ProtocolEvent => isRecord(chunk) && chunk.type === 'event'
