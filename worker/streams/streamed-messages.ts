import { parsePartialJson } from '@langchain/core/output_parsers'
import { fieldsOf, isRecord, textOrUndefined } from '../../common/unknown-values'

type Fields = Record<string, any>

const ROLES: Record<string, 'user' | 'system' | 'tool'> = { human: 'user', system: 'system', tool: 'tool' }

interface NormalizedToolCall {
  id?: string
  name?: string
  args: Fields
  type: 'tool_call'
}

interface GrowingToolCall {
  /** The position by which the later pieces of a call name it. */
  index?: number
  id?: string
  name?: string
  argsJson: string
  argsBytes: number
}

function textsOf(content: unknown): string[] {
  const blocks = Array.isArray(content) ? content.map(fieldsOf) : [{ type: 'text', text: content }]
  return blocks.flatMap(({ type, text }) =>
    type === 'text' && text && typeof text === 'string' ? [text] : [],
  )
}

function parseArguments(json: string): Fields {
  try {
    return fieldsOf(JSON.parse(json))
  } catch {
    return fieldsOf(json ? parsePartialJson(json) : undefined)
  }
}

/** A message whose pieces are still arriving. */
export class StreamedMessage {
  readonly role: 'user' | 'system' | 'tool' | 'assistant'
  readonly timestamp: number
  readonly toolCallId?: string
  readonly name?: string
  readonly pieces = { reasoning: [] as string[], text: [] as string[] }
  /** Whether the model thought, possibly without a word. */
  hasThought = false
  readonly #toolCalls: GrowingToolCall[] = []

  constructor(
    readonly id: string,
    readonly namespace: string[],
    readonly node: string | undefined,
    first: Fields,
  ) {
    const { timestamp } = fieldsOf(first.additional_kwargs)
    this.timestamp = typeof timestamp === 'number' ? timestamp : Date.now()
    this.role = ROLES[first.type] ?? 'assistant'
    if (this.role !== 'tool') return
    this.toolCallId = textOrUndefined(first.tool_call_id)
    this.name = textOrUndefined(first.name)
  }

  add(piece: Fields) {
    const { reasoning_content: reasoning = '' } = fieldsOf(piece.additional_kwargs)
    this.hasThought ||= 'reasoning_content' in fieldsOf(piece.additional_kwargs)
    if (reasoning !== '') this.pieces.reasoning.push(textOrUndefined(reasoning) ?? JSON.stringify(reasoning))
    this.pieces.text.push(...textsOf(piece.content))
    // A piece with chunks also has `tool_calls`, but those are parsed from that piece alone.
    if (piece.tool_call_chunks?.length) for (const chunk of piece.tool_call_chunks) this.#extendCall(chunk)
    else if (Array.isArray(piece.tool_calls))
      for (const call of piece.tool_calls.filter(isRecord)) this.#replaceCall(call)
  }

  /** Parses the arguments received so far, which takes time in proportion to their length. */
  toolCalls(): NormalizedToolCall[] {
    return this.#toolCalls.map(({ id, name, argsJson }) => ({
      id,
      name,
      args: parseArguments(argsJson),
      type: 'tool_call',
    }))
  }

  get toolCallCount() {
    return this.#toolCalls.length
  }

  get argumentBytes() {
    return this.#toolCalls.reduce((bytes, call) => bytes + call.argsBytes, 0)
  }

  #extendCall({ index, id, name, args }: Fields) {
    // Some servers give every call the same index, so a new id always starts a new call.
    let call = this.#toolCalls.findLast(
      known => known.index === index && (!id || !known.id || known.id === id),
    )
    if (!call) this.#toolCalls.push((call = { index, argsJson: '', argsBytes: 0 }))
    call.id ||= id
    call.name ||= name
    call.argsJson += args ?? ''
    call.argsBytes += Buffer.byteLength(args ?? '')
  }

  #replaceCall({ id, name, args }: Fields) {
    const argsJson = JSON.stringify(fieldsOf(args))
    const call = {
      id: textOrUndefined(id),
      name: textOrUndefined(name),
      argsJson,
      argsBytes: Buffer.byteLength(argsJson),
    }
    const position = this.#toolCalls.findIndex(known => known.id === call.id)
    this.#toolCalls[position < 0 ? this.#toolCalls.length : position] = call
  }
}

/** Every model call has a namespace of its own. Its id is left out, so that an agent's next message ends the last. */
const keyOf = (namespace: string[], node = '') =>
  `${namespace.map(segment => segment.replace(/^model_request:.*/, 'model_request')).join('/')}::${node}`

/**
 * Joins the message pieces of one run. It does so once for all streams and also while no stream is open, so that
 * a window that arrives in the middle of an answer, and a stop after that, still get the whole text.
 */
export class StreamedMessages {
  readonly #active = new Map<string, StreamedMessage>()
  #fallbackIds = 0

  /** Returns the message that the piece belongs to, and the one that it has ended, if any. */
  add(piece: Fields, node: string | undefined, namespace: string[]) {
    const key = keyOf(namespace, node)
    const id = textOrUndefined(piece.id) ?? `message-${++this.#fallbackIds}`
    const last = this.#active.get(key)
    const message = last?.id === id ? last : new StreamedMessage(id, namespace, node, piece)
    if (message !== last) this.#active.delete(key)
    this.#active.set(key, message)
    message.add(piece)
    return { message, ended: message === last ? undefined : last }
  }

  /** Returns the messages that no later message has ended, in the order in which they began. */
  active() {
    return [...this.#active.values()]
  }
}
