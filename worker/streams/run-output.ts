import { isDeepStrictEqual } from 'node:util'
import type { SendMessage, ThreadRunChanged } from '../../common/agent/messages'
import type { ProtocolMethod } from '../../common/agent/protocol'
import { fieldsOf, isRecord, textOrUndefined } from '../../common/unknown-values'
import { StreamedMessages } from './streamed-messages'
import type { Channel } from './subscriptions'
import { toWire } from './to-wire'
import { toToolEvent } from './tool-events'
import type { TransportStreams } from './transport-streams'

interface RunStreamChunk {
  mode: string
  data: unknown
  namespace: string[]
}

export interface PendingInterrupt {
  id: string
  value: unknown
  ns?: string[]
}

interface Dependencies {
  streams: TransportStreams
  sendMessage: SendMessage
  threadId: string
  runId: string
  /** Whether a newer run has been started on the thread. */
  isSuperseded(): boolean
}

/** Delivers what one run produces to the streams that have subscribed to it. */
export class RunOutput {
  readonly #dependencies: Dependencies
  readonly #messages = new StreamedMessages()
  readonly #lastStates = new Map<string, Record<string, unknown>>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  onStreamChunk({ mode, data, namespace }: RunStreamChunk) {
    if (mode === 'messages') this.#onMessagePiece(data, namespace)
    if (mode === 'values' && this.#isNewState(fieldsOf(data), namespace))
      for (const { adapter } of this.#listeners('values', namespace))
        adapter.emitState(fieldsOf(data), { namespace, timestamp: Date.now() })
    if (mode === 'tools') this.#emit('tools', namespace, () => [toToolEvent(data, namespace)])
    if (mode === 'updates')
      this.#emit('updates', namespace, () =>
        Object.entries(fieldsOf(data)).map(([node, values]) => ({ node, values: toWire(values) })),
      )
  }

  onInterrupt({ id, value, ns = [] }: PendingInterrupt) {
    this.#emit('input', ns, () => [{ interrupt_id: id, payload: toWire(value) }])
  }

  /** Announces that the run has started or ended. `error` is the encoded failure of a failed run. */
  report(status: ThreadRunChanged['status'], error?: string) {
    const { streams, sendMessage, threadId, runId, isSuperseded } = this.#dependencies
    sendMessage({ type: 'AppEvent', event: { type: 'ThreadRunChanged', threadId, runId, status, error } })
    for (const { adapter, subscriptions } of streams.ofThread(threadId))
      for (const message of this.#messages.active()) {
        // A stream that has opened since the last piece does not have the message yet.
        if (subscriptions.wants('messages', message.namespace)) adapter.updateMessage(message)
        adapter.finishMessage(message)
      }
    // Lifecycle events name no run, so the window would take this end for the end of the newer run.
    if (!isSuperseded()) this.#emit('lifecycle', [], () => [{ event: status, error }])
  }

  getActiveMessages() {
    return this.#messages.active()
  }

  /** The runtime reports the whole conversation after every step, although most steps change nothing. */
  #isNewState(state: Record<string, unknown>, namespace: string[]) {
    const last = this.#lastStates.get(namespace.join('/'))
    this.#lastStates.set(namespace.join('/'), state)
    return !isDeepStrictEqual(state, last)
  }

  #onMessagePiece(data: unknown, namespace: string[]) {
    const [piece, metadata] = data as unknown[]
    if (!isRecord(piece)) return
    const node = textOrUndefined(fieldsOf(metadata).langgraph_node)
    const { message, ended } = this.#messages.add(piece, node, namespace)
    for (const { adapter, subscriptions } of this.#dependencies.streams.ofThread(
      this.#dependencies.threadId,
    )) {
      if (ended) adapter.finishMessage(ended)
      if (subscriptions.wants('messages', namespace)) adapter.updateMessage(message)
    }
  }

  #listeners(channel: Channel, namespace: string[]) {
    const { streams, threadId } = this.#dependencies
    return streams.ofThread(threadId).filter(stream => stream.subscriptions.wants(channel, namespace))
  }

  /** `build` returns the data of the events. It runs only when a stream wants them. */
  #emit(channel: Channel, namespace: string[], build: () => unknown[]) {
    const listeners = this.#listeners(channel, namespace)
    if (listeners.length === 0) return
    const method: ProtocolMethod = channel === 'input' ? 'input.requested' : channel
    const timestamp = Date.now()
    for (const data of build())
      for (const { adapter } of listeners) adapter.emit(method, { namespace, timestamp, data })
  }
}
