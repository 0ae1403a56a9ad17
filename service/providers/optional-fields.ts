import type { ChatEndpoint } from './access'
import { ModelError } from './model-request'

interface Body {
  messages: object[]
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
    let firstError: unknown
    for (;;) {
      const body = refused.reduce((body, field) => without(body, field, endpoint), request)
      try {
        const result = await send(body)
        this.#refused.set(endpointName, refused)
        return result
      } catch (error) {
        if (!isBadRequest(error)) throw error
        firstError ??= error
        const field = OPTIONAL_FIELDS.find(
          name => error.message.includes(name) && (name === 'reasoning_content' || body[name] !== undefined),
        )
        if (!field || refused.includes(field)) throw firstError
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

export const withoutReasoning = <T extends object>(message: T): T => ({
  ...message,
  reasoning_content: undefined,
})
