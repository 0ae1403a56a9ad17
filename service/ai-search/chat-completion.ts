import { z } from 'zod'
import type { ModelAccess } from '../settings'

const replySchema = z.looseObject({
  choices: z.array(z.looseObject({ message: z.looseObject({ content: z.string().nullish() }) })).min(1),
})
export type Completion = z.infer<typeof replySchema>

export interface Message {
  role: 'system' | 'user'
  content: string
}

/** A model's interface refused, failed or didn't answer in time. */
export class ModelError extends Error {
  override readonly name = 'ModelError'

  constructor(
    readonly reason: 'time_out' | 'unreachable' | 'unreadable' | 'refused',
    message: string,
    /** Of a refusal. */
    readonly status?: number,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

/** One request to an OpenAI-compatible interface, its reply read whole. */
export async function complete(
  { url, model, key, options }: ModelAccess,
  messages: Message[],
  { timeoutMs, signal }: { timeoutMs: number; signal?: AbortSignal },
): Promise<Completion> {
  const timeOut = AbortSignal.timeout(timeoutMs)
  let response: Response
  let text: string
  try {
    response = await fetch(`${url}/chat/completions`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${key}` },
      body: JSON.stringify({ ...options, model, messages, stream: false }),
      signal: signal ? AbortSignal.any([timeOut, signal]) : timeOut,
    })
    text = await response.text()
  } catch (cause) {
    if (timeOut.aborted)
      throw new ModelError('time_out', `${timeoutMs / 1000} 秒内没有回答`, undefined, { cause })
    throw new ModelError('unreachable', `无法连接 ${new URL(url).host}`, undefined, { cause })
  }
  const reply = parseJson(text)
  if (!response.ok) {
    // Some interfaces quote the key that they refuse.
    const message = errorMessage(reply)?.replaceAll(key, '***') ?? `HTTP ${response.status}`
    throw new ModelError('refused', message, response.status)
  }
  const { data } = replySchema.safeParse(reply)
  if (!data) throw new ModelError('unreadable', '接口的回复格式无法识别')
  return data
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

const errorSchema = z.union([
  z.object({ error: z.object({ message: z.string().min(1) }) }).transform(({ error }) => error.message),
  z.object({ error: z.string().min(1) }).transform(({ error }) => error),
  z.object({ message: z.string().min(1) }).transform(({ message }) => message),
])
const errorMessage = (reply: unknown) => errorSchema.safeParse(reply).data?.slice(0, 300)
