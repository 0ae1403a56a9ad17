import type { IncomingHttpHeaders, OutgoingHttpHeaders } from 'node:http'
import { z } from 'zod'
import { AppError } from '../../common/app-error'

/** An incoming request with its complete body. */
export interface Call {
  readonly url: URL
  readonly headers: IncomingHttpHeaders
  /** The values of the route's path parameters, such as ":id". */
  readonly params: Record<string, string>
  readonly body: Buffer
  /** Aborted when the caller disconnects or the reply has been sent. */
  readonly signal: AbortSignal
}

export interface Reply {
  status: number
  headers: OutgoingHttpHeaders
  /** An iterable is streamed piece by piece. */
  body: string | Buffer | AsyncIterable<string | Buffer>
}

export type Handler = (call: Call) => Reply | Promise<Reply>

/** Handlers by method and path, such as "GET /api/v1/deep-analysis/jobs/:id". */
export type Routes = Record<string, Handler>

/** An error that is sent to the caller, with an HTTP status, a code for programs and a message for people. */
export class ServiceError extends AppError {
  override readonly name = 'ServiceError'

  constructor(
    readonly status: number,
    code: string,
    message: string,
    options?: ErrorOptions & { detail?: Record<string, unknown> },
  ) {
    super(code, message, options?.detail, options)
  }
}

export const json = (status: number, value: unknown): Reply => ({
  status,
  headers: { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store' },
  body: JSON.stringify(value),
})

/** Wraps data in the envelope of a successful API reply. */
export const ok = (data: unknown) => json(200, { code: 200, message: 'ok', data })

export const failure = ({ status, code, message, details }: ServiceError) =>
  json(status, { code, message, detail: details ?? null, data: null })

/** Parses and validates the JSON body. Throws a "validation" error that names the invalid fields. */
export function jsonBody<T>({ body }: Call, schema: z.ZodType<T>): T {
  let value: unknown
  try {
    value = JSON.parse(body.toString('utf8') || 'null')
  } catch {
    throw new ServiceError(400, 'validation', '请求内容不是有效的 JSON')
  }
  return validate(value, schema)
}

export function validate<T>(value: unknown, schema: z.ZodType<T>): T {
  const { data, error, success } = schema.safeParse(value)
  if (!success) throw new ServiceError(400, 'validation', z.prettifyError(error))
  return data
}

export const formBody = ({ body }: Call) => new URLSearchParams(body.toString('utf8'))

export function cookie({ headers }: Call, name: string): string | undefined {
  const pair = headers.cookie?.split('; ').find(pair => pair.startsWith(`${name}=`))
  return pair?.slice(name.length + 1)
}
