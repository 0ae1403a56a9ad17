import type { IncomingHttpHeaders, OutgoingHttpHeaders } from 'node:http'
import { z } from 'zod'
import { AppError } from '../../common/app-error'

/** One request, its body read whole. */
export interface Call {
  readonly url: URL
  readonly headers: IncomingHttpHeaders
  /** The parts of the path that the route names with a colon. */
  readonly params: Record<string, string>
  readonly body: Buffer
  /** Aborted when the caller has gone away. */
  readonly signal: AbortSignal
}

export interface Reply {
  status: number
  headers: OutgoingHttpHeaders
  /** Pieces are sent as they come. */
  body: string | Buffer | AsyncIterable<string | Buffer>
}

export type Handler = (call: Call) => Reply | Promise<Reply>

/** Handlers by method and path, such as "GET /api/v1/deep-analysis/jobs/:id". */
export type Routes = Record<string, Handler>

/** A refusal that the caller is told about: status, code for programs, message for people. */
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

/** The form of every successful API reply. */
export const ok = (data: unknown) => json(200, { code: 200, message: 'ok', data })

export const failure = ({ status, code, message, details }: ServiceError) =>
  json(status, { code, message, detail: details ?? null, data: null })

/** The call's JSON body, checked; "validation" names the fields that don't fit. */
export function jsonBody<T>({ body }: Call, schema: z.ZodType<T>): T {
  let value: unknown
  try {
    value = JSON.parse(body.toString('utf8') || 'null')
  } catch {
    throw new ServiceError(400, 'validation', '请求内容不是有效的 JSON')
  }
  const { data, error, success } = schema.safeParse(value)
  if (!success) throw new ServiceError(400, 'validation', z.prettifyError(error))
  return data
}

export const formBody = ({ body }: Call) => new URLSearchParams(body.toString('utf8'))

export function cookie({ headers }: Call, name: string): string | undefined {
  const pair = headers.cookie?.split('; ').find(pair => pair.startsWith(`${name}=`))
  return pair?.slice(name.length + 1)
}
