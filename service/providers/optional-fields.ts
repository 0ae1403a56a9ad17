import type { ChatEndpoint } from './access'
import { ModelError } from './model-request'

interface Message {
  role: string
  reasoning_content?: string | null
}

interface Body {
  messages: Message[]
  [field: string]: unknown
}

/** A request still works without these. Longer names come first, because a refusal is searched for them. */
const OPTIONAL_FIELDS = [
  'reasoning_content',
  'response_format',
  'enable_thinking',
  'stream_options',
  'temperature',
  'thinking',
]

/** Learns from refusals which optional fields an endpoint doesn't accept, and leaves them out from then on. */
export class OptionalFields {
  readonly #refused = new Map<string, string[]>()

  async send<T>(endpoint: ChatEndpoint, request: Body, send: (body: Body) => Promise<T>) {
    const endpointName = `${endpoint.url} ${endpoint.model}`
    const refused = [...(this.#refused.get(endpointName) ?? [])]
    for (;;) {
      const body = refused.reduce((body, field) => without(body, field, endpoint), request)
      try {
        const result = await send(body)
        // A server that misses the reasoning of one conversation takes that of others.
        const isLasting = (field: string) =>
          field !== 'reasoning_content' || !lacksReasoning(request.messages)
        this.#refused.set(endpointName, refused.filter(isLasting))
        return result
      } catch (error) {
        if (!isBadRequest(error)) throw error
        const field = OPTIONAL_FIELDS.find(
          name => error.message.includes(name) && (name === 'reasoning_content' || body[name] !== undefined),
        )
        if (!field || refused.includes(field)) throw error
        refused.push(field)
      }
    }
  }
}

const isBadRequest = (error: unknown): error is ModelError =>
  error instanceof ModelError && (error.status === 400 || error.status === 422)

/** Some servers don't know reasoning and others miss it in an earlier answer. Without thinking, neither matters. */
const without = (body: Body, field: string, { traits }: ChatEndpoint): Body =>
  field === 'reasoning_content'
    ? { ...body, ...traits.thinkingOff, messages: body.messages.map(withoutReasoning) }
    : { ...body, [field]: undefined }

export const withoutReasoning = <T extends Message>(message: T): T => ({
  ...message,
  reasoning_content: undefined,
})

/** Whether an earlier answer comes without its reasoning, as those of other models do. */
export const lacksReasoning = (messages: Message[]) =>
  messages.some(
    ({ role, reasoning_content }) => role === 'assistant' && typeof reasoning_content !== 'string',
  )
