import { z } from 'zod'
import { FORBIDDEN_CONTENT } from '../../common/finish-reasons'
import { isSilence } from '../../common/model-silence'
import { parseJson } from '../../common/parse-json'
import { sliceText } from '../../common/slice-text'
import type { Sender } from './request-queue'

/** What a request to a model's server needs. */
export interface Endpoint {
  /** The base address of the OpenAI-compatible interface, without a slash at the end. */
  url: string
  model: string
  key: string
  /** Fields that are added to the request. */
  options: Record<string, unknown>
}

type Reason = 'time_out' | 'unreachable' | 'unreadable' | 'refused' | 'filtered' | 'unfinished'

/** How providers say that the requests come too fast. */
const tooFast =
  /try again|too many requests|rate limit|request rate|\b[rt]pm\b|requests list|allocated quota|稍后|重试|频率|频繁/i

/** A model's server gave no usable answer. The message never contains the key. */
export class ModelError extends Error {
  override readonly name = 'ModelError'
  /** The HTTP status and headers of a refusal. */
  readonly status?: number
  readonly headers?: Headers

  constructor(
    readonly reason: Reason,
    message: string,
    refusal?: Response,
    cause?: unknown,
  ) {
    super(message, { cause })
    this.status = refusal?.status
    this.headers = refusal?.headers
  }

  /** Moderation has refused to read the request. Some gateways use the status of a refused key or a fault for it. */
  get isContentRefused() {
    const mayBe = this.status !== 401 && this.status !== 429
    return this.reason === 'filtered' || (mayBe && FORBIDDEN_CONTENT.test(this.message))
  }

  get isKeyRefused() {
    return this.status === 401 || (this.status === 403 && !this.isContentRefused)
  }

  /**
   * A new account may send only one request at a time or a few a minute, and is told to try again. One without credit
   * gets the same status, but other words.
   */
  get asksToRepeat() {
    if (this.headers?.has('retry-after')) return this.status === 429 || this.status === 503
    return this.status === 429 && tooFast.test(this.message)
  }

  /** Providers ask for a short wait and a repetition of the request. */
  get isBusy() {
    return [500, 502, 503, 504].includes(this.status ?? 0)
  }
}

interface Target {
  address: string
  key: string
  /** Aborting it with a TimeoutError makes the request fail with the reason "time_out". */
  signal: AbortSignal
}

interface ModelRequest extends Target {
  body: object
  /** Replaces the default header, which sends the key as a bearer token. */
  headers?: Record<string, string>
}

/** Sends a request and returns the response as soon as its headers arrive. Throws a `ModelError` otherwise. */
export async function post(request: ModelRequest): Promise<Response> {
  const { address, key, body, headers = { Authorization: `Bearer ${key}` }, signal } = request
  const response = await fetch(address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
    signal,
  }).catch(cause => {
    throw connectionError(request, cause)
  })
  if (response.ok) return response
  const reply = parseJson(await response.text().catch(() => ''))
  throw new ModelError('refused', serverMessage(reply, key) ?? `HTTP ${response.status}`, response)
}

/** Reads a whole response and checks its form. */
export async function readReply<T>(response: Response, request: Target, schema: z.ZodType<T>) {
  const text = await response.text().catch(cause => {
    throw connectionError(request, cause)
  })
  const reply = parseJson(text)
  const { data } = schema.safeParse(reply)
  if (!data) throw new ModelError('unreadable', serverMessage(reply, request.key) ?? '接口的回复格式无法识别')
  return data
}

/** Sends a request when its turn comes, and reads the whole reply. */
export const postAndRead = <T>(
  { sender, ...request }: Omit<ModelRequest, 'signal'> & { sender: Sender },
  schema: z.ZodType<T>,
): Promise<T> =>
  sender.send(request, async signal => {
    const target = { ...request, signal }
    return readReply(await post(target), target, schema)
  })

const connectionError = ({ address, signal }: Target, cause: unknown) =>
  signal.reason?.name === 'TimeoutError' || isSilence(cause)
    ? new ModelError('time_out', `${new URL(address).host} 没有按时回复`)
    : new ModelError('unreachable', `无法连接 ${new URL(address).host}`, undefined, cause)

const errorSchema = z.union([
  z.object({ error: z.object({ message: z.string().min(1) }) }).transform(({ error }) => error.message),
  z.object({ error: z.string().min(1) }).transform(({ error }) => error),
  z.object({ message: z.string().min(1) }).transform(({ message }) => message),
])

/** Returns the server's own words for an error, without the key, which some servers quote. */
export function serverMessage(reply: unknown, key: string) {
  const message = errorSchema.safeParse(reply).data
  return message && sliceText(message.replaceAll(key, '***'), 0, 300)
}
