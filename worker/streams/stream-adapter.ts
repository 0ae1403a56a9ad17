import type { ProtocolEvent, ProtocolMethod } from '../../common/agent/protocol'
import { asList, fieldsOf } from '../../common/unknown-values'
import type { StreamedMessage } from './streamed-messages'
import { toWire } from './to-wire'

/** Every update of a tool call repeats all its arguments. Above this size, updates become rarer. */
const SMALL_ARGUMENT_BYTES = 4096
const ARGUMENTS_GROWTH = 1.5

const TEXT_KINDS = ['reasoning', 'text'] as const

/** How much of a message this stream has received. */
interface Progress {
  /** "reasoning", "text" or the position of a tool call, in the order of their block indexes. */
  blocks: (string | number)[]
  pieces: Record<(typeof TEXT_KINDS)[number], number>
  toolCallCount: number
  argumentBytes: number
}

/** Turns a run's output into the numbered events of one stream. */
export class StreamAdapter {
  readonly #send: (event: ProtocolEvent) => void
  readonly #open = new Map<StreamedMessage, Progress>()
  readonly #sentMessages = new WeakSet<object>()
  #seq = 0

  constructor(send: (event: ProtocolEvent) => void) {
    this.#send = send
  }

  emit(method: ProtocolMethod, params: ProtocolEvent['params']) {
    this.#send({ type: 'event', seq: this.#seq++, method, params })
  }

  /** Sends a thread's state. Every step of a run repeats all messages, so those that were sent before are only named. */
  emitState({ messages, ...state }: Record<string, unknown>, params: Omit<ProtocolEvent['params'], 'data'>) {
    const toEntry = (message: unknown) => {
      if (this.#sentMessages.has(fieldsOf(message))) return { id: fieldsOf(message).id }
      const entry = toWire(message)
      if (fieldsOf(entry).id) this.#sentMessages.add(fieldsOf(message))
      return entry
    }
    const data = { ...fieldsOf(toWire(state)), messages: asList(messages).map(toEntry) }
    this.emit('values', { ...params, data })
  }

  /** Sends what the message has gained since the last call. */
  updateMessage(message: StreamedMessage) {
    const progress = this.#open.get(message) ?? this.#start(message)
    for (const kind of TEXT_KINDS) {
      const added = message.pieces[kind].slice(progress.pieces[kind]).join('')
      if (!added) continue
      progress.pieces[kind] = message.pieces[kind].length
      if (!progress.blocks.includes(kind)) {
        const index = progress.blocks.push(kind) - 1
        this.#emitFor(message, { event: 'content-block-start', index, content: { type: kind, [kind]: '' } })
      }
      const delta = { type: `${kind}-delta`, [kind]: added }
      this.#emitFor(message, { event: 'content-block-delta', index: progress.blocks.indexOf(kind), delta })
    }
    const bytes = message.argumentBytes
    const isDue = bytes <= SMALL_ARGUMENT_BYTES || bytes >= progress.argumentBytes * ARGUMENTS_GROWTH
    if (isDue) this.#updateToolCalls(message, progress)
  }

  /** Sends the final form of each block and ends the message. Does nothing if this stream never saw it. */
  finishMessage(message: StreamedMessage) {
    const progress = this.#open.get(message)
    if (!progress) return
    this.#updateToolCalls(message, progress)
    const toolCalls = message.toolCalls()
    for (const [index, block] of progress.blocks.entries()) {
      const kind = TEXT_KINDS.find(kind => kind === block)
      const content = kind ? { type: kind, [kind]: message.pieces[kind].join('') } : toolCalls[Number(block)]
      this.#emitFor(message, { event: 'content-block-finish', index, content })
    }
    this.#emitFor(message, { event: 'message-finish' })
    this.#open.delete(message)
  }

  #start(message: StreamedMessage): Progress {
    const { id, role, toolCallId } = message
    const tool_calls = message.toolCallCount ? message.toolCalls() : undefined
    this.#emitFor(message, { event: 'message-start', id, role, tool_call_id: toolCallId, tool_calls })
    const progress = { blocks: [], pieces: { reasoning: 0, text: 0 }, toolCallCount: 0, argumentBytes: 0 }
    this.#open.set(message, progress)
    return progress
  }

  #updateToolCalls(message: StreamedMessage, progress: Progress) {
    const { toolCallCount, argumentBytes } = message
    if (toolCallCount === progress.toolCallCount && argumentBytes === progress.argumentBytes) return
    Object.assign(progress, { toolCallCount, argumentBytes })
    for (const [position, call] of message.toolCalls().entries()) {
      if (!progress.blocks.includes(position)) progress.blocks.push(position)
      const index = progress.blocks.indexOf(position)
      const content = { type: 'tool_call_chunk', id: call.id, name: call.name }
      const fields = { type: 'tool_call_chunk', args: JSON.stringify(call.args) }
      this.#emitFor(message, { event: 'content-block-start', index, content })
      this.#emitFor(message, { event: 'content-block-delta', index, delta: { type: 'block-delta', fields } })
      this.#emitFor(message, { event: 'content-block-finish', index, content: call })
    }
  }

  #emitFor({ namespace, timestamp, node }: StreamedMessage, data: object) {
    this.emit('messages', { namespace, timestamp, node, data })
  }
}
