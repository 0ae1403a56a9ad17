import { EventEmitter, once } from 'node:events'
import type { SendMessage } from '../../common/agent/messages'
import { fieldsOf, isRecord } from '../../common/unknown-values'
import { StreamAdapter } from './stream-adapter'
import { Subscriptions } from './subscriptions'

interface StreamContext {
  threadId: string
  adapter: StreamAdapter
  subscriptions: Subscriptions
}

/** The streams that windows have opened on conversations. Closing a stream never stops a run. */
export class TransportStreams {
  readonly #contexts = new Map<string, StreamContext>()
  readonly #changes = new EventEmitter().setMaxListeners(0)
  readonly #sendMessage: SendMessage

  constructor(sendMessage: SendMessage) {
    this.#sendMessage = sendMessage
  }

  register(streamId: string, threadId: string): StreamContext {
    const adapter = new StreamAdapter(chunk =>
      this.#sendMessage({ type: 'TransportStreamChunk', streamId, chunk }),
    )
    const context = { threadId, adapter, subscriptions: new Subscriptions(streamId) }
    this.#contexts.set(streamId, context)
    return context
  }

  unregister(streamId: string) {
    if (this.#contexts.delete(streamId)) this.#sendMessage({ type: 'TransportStreamClosed', streamId })
  }

  /** Returns the id of the new subscription, or undefined when the stream is unknown. */
  subscribe(streamId: string, params: unknown): string | undefined {
    const id = this.#contexts.get(streamId)?.subscriptions.add(params)
    this.#changes.emit('subscribed')
    return id
  }

  unsubscribe(streamId: string, params: unknown): boolean {
    return this.#contexts.get(streamId)?.subscriptions.remove(fieldsOf(params).subscription_id) ?? false
  }

  /** Replaces a stream's subscriptions, and opens it again if this process does not know it. Nothing is replayed. */
  reconnect(streamId: string, threadId: string, params: unknown) {
    const known = this.#contexts.get(streamId)
    const { subscriptions } = fieldsOf(params)
    const filters = Array.isArray(subscriptions) ? subscriptions.filter(isRecord) : []
    ;(known ?? this.register(streamId, threadId)).subscriptions.clear()
    for (const filter of filters) this.subscribe(streamId, filter)
    return {
      restored: true,
      missed_events: known ? 0 : -1,
      current_namespaces: [],
      reattached: !known,
      subscriptions_restored: filters.length,
    }
  }

  ofThread(threadId: string): StreamContext[] {
    return [...this.#contexts.values()].filter(context => context.threadId === threadId)
  }

  /**
   * Waits until the given stream, or without one every stream of the thread, has subscribed to messages.
   * Also returns when the signal aborts.
   */
  async untilListening(threadId: string, streamId: string | undefined, signal: AbortSignal) {
    const isListening = () =>
      (streamId ? [this.#contexts.get(streamId)] : this.ofThread(threadId)).every(context =>
        context?.subscriptions.wants('messages'),
      )
    while (!signal.aborted && !isListening())
      await once(this.#changes, 'subscribed', { signal }).catch(() => {})
  }
}
