import { type ChatMessage, extractReasoningFromContent } from '../message'
import { messageTimeCache } from '../message-time-cache'

/** A thread's messages: those in its saved state, followed by those that were only sent or streamed so far. */
export class MessageLog {
  #saved: ChatMessage[] = []
  /** Every message that the worker has sent. An older state that arrives late may lack the latest ones for a moment. */
  readonly #received = new Map<string | undefined, ChatMessage>()
  readonly #unsaved = new Map<string | undefined, ChatMessage>()
  #list?: ChatMessage[]

  /** Returns the same list until a message changes. */
  get list() {
    return (this.#list ??= [...this.#saved, ...this.#unsaved.values()])
  }

  /** Adds or replaces a message that is not saved yet. The saved version always wins, because it is complete. */
  put(message: ChatMessage) {
    const previous = this.#unsaved.get(message.id)
    if (this.#received.has(message.id) || previous === message) return
    this.#unsaved.set(message.id, message)
    this.#list = undefined
  }

  isSaved(id: string) {
    return this.#saved.some(message => message.id === id)
  }

  /** Of a message that it has sent before, the worker may name only the id. */
  setSaved(messages: (ChatMessage | Pick<ChatMessage, 'id'>)[]) {
    this.#saved = messages.flatMap(entry => {
      const previous = this.#received.get(entry.id)
      if (!('type' in entry)) return previous ?? []
      const message = enrich(entry)
      return previous && isUnchanged(previous, message) ? previous : message
    })
    for (const message of this.#saved) this.#received.set(message.id, message)
    // Unsaved messages before a saved one will never be saved, such as an answer that a crash cut off.
    const unsavedIds = [...this.#unsaved.keys()]
    this.discard(unsavedIds.slice(0, unsavedIds.findLastIndex(id => this.#received.has(id)) + 1))
  }

  /** Drops unsaved messages. */
  discard(ids: (string | undefined)[]) {
    for (const id of ids) this.#unsaved.delete(id)
    this.#list = undefined
  }
}

/** Fills in the time and the thinking where the saved message keeps them elsewhere. */
function enrich(message: ChatMessage): ChatMessage {
  if (!message.id) return message
  const stored = message.additional_kwargs ?? {}
  const timestamp = typeof stored.timestamp === 'number' ? stored.timestamp : messageTimeCache.get(message.id)
  const reasoning_content =
    stored.reasoning_content || extractReasoningFromContent(message.content) || stored.reasoning_content
  if (timestamp === stored.timestamp && reasoning_content === stored.reasoning_content) return message
  return { ...message, additional_kwargs: { ...stored, timestamp, reasoning_content } }
}

/** Every run repeats all messages. Unchanged ones keep their identity, so their rows are not redrawn. */
const isUnchanged = (previous: ChatMessage, next: ChatMessage) =>
  next.id !== undefined &&
  isSame(previous.content, next.content) &&
  isSame(previous.tool_calls, next.tool_calls) &&
  isSame(previous.additional_kwargs, next.additional_kwargs)

const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)
