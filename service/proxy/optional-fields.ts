import { type Endpoint, ModelError } from '../providers/model-request'
import type { PlainRequest } from './plain-request'

/** A request still works without these. Longer names come first, because a refusal is searched for them. */
const OPTIONAL_FIELDS = ['reasoning_content', 'enable_thinking', 'stream_options', 'temperature', 'thinking']

/** Learns from refusals which optional fields an endpoint doesn't accept, and leaves them out from then on. */
export class OptionalFields {
  readonly #refused = new Map<string, string[]>()

  async send<T>({ url, model }: Endpoint, request: PlainRequest, send: (body: object) => Promise<T>) {
    const endpointName = `${url} ${model}`
    const refused = [...(this.#refused.get(endpointName) ?? [])]
    let firstError: unknown
    for (;;) {
      const body = refused.reduce(without, request)
      try {
        const result = await send(body)
        this.#refused.set(endpointName, refused)
        return result
      } catch (error) {
        if (!isBadRequest(error)) throw error
        firstError ??= error
        const field = OPTIONAL_FIELDS.find(name => error.message.includes(name) && has(body, name))
        if (!field) throw firstError
        refused.push(field)
      }
    }
  }
}

const isBadRequest = (error: unknown): error is ModelError =>
  error instanceof ModelError && (error.status === 400 || error.status === 422)

const has = (request: PlainRequest, field: string) =>
  request[field] !== undefined || request.messages.some(message => field in message)

const without = (request: PlainRequest, field: string): PlainRequest =>
  field === 'reasoning_content'
    ? { ...request, messages: request.messages.map(({ reasoning_content, ...message }) => message) }
    : { ...request, [field]: undefined }
