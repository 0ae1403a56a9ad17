import type { z } from 'zod'

/** The reply of every request channel: exactly one of the two fields. */
export type IpcResult<T = unknown> = { data: T; error?: undefined } | { error: IpcError; data?: undefined }

export interface IpcError {
  code: string
  message: string
  details?: Record<string, unknown>
}

interface RequestOptions<Input> {
  /** Calls allowed in 60 seconds, over all windows. Counted before anything else is checked. */
  perMinute?: number
  /** The bridge method takes these fields one by one instead of the whole record. */
  args?: readonly (keyof NonNullable<Input> & string)[]
  /** The bridge method resolves with the data itself and rejects with the error record. */
  unwrapped?: true
  /** Answers the handler's bare value without the envelope; a failure rejects the call. */
  raw?: true
}

export interface RequestRow<Input = any, Output = any, Options extends RequestOptions<Input> = any> {
  input: z.ZodType<unknown, Input>
  options: Options
  /** Carries the type only. */
  output: Output
}

/**
 * Declares one request of the window to the main process. A row stands in a table under its channel name;
 * registration, bridge and the window's typed client follow from it.
 */
export function request<S extends z.ZodType, const O extends RequestOptions<z.input<S>> = object>(
  input: S,
  options: O = {} as O,
) {
  return {
    returns: <Output>() => ({ input, options, output: undefined as Output }),
  }
}

export type RequestTable = Record<string, { input: z.ZodType; options: RequestOptions<any>; output: unknown }>

/** Some rows of a table, for channels that are registered by themselves. */
export const pick = <T extends RequestTable, Channel extends keyof T>(table: T, ...channels: Channel[]) =>
  Object.fromEntries(channels.map(channel => [channel, table[channel]])) as unknown as Pick<T, Channel>

/** What a handler of the row gets (defaults filled in) and answers. */
export type Handlers<T extends RequestTable, Context> = {
  [Channel in keyof T]: (
    input: z.output<T[Channel]['input']>,
    context: Context,
  ) => T[Channel]['output'] | Promise<T[Channel]['output']>
}

type Reply<Row extends RequestTable[string]> = Row['options'] extends { unwrapped: true } | { raw: true }
  ? Row['output']
  : IpcResult<Row['output']>

/** The named fields in order; those that may be absent may be left out at the end. */
type Fields<Input, Names extends readonly string[]> = Names extends readonly [
  infer Name extends keyof Input,
  ...infer Rest extends readonly string[],
]
  ? undefined extends Input[Name]
    ? [field?: Input[Name], ...rest: Partial<Fields<Input, Rest>>]
    : [field: Input[Name], ...rest: Fields<Input, Rest>]
  : []

type Arguments<Row extends RequestTable[string]> = Row['options'] extends {
  args: infer Names extends readonly string[]
}
  ? Fields<NonNullable<z.input<Row['input']>>, Names>
  : undefined extends z.input<Row['input']>
    ? [input?: z.input<Row['input']>]
    : [input: z.input<Row['input']>]

/** The bridge method that sends the row's request. */
export type BridgeMethod<Row extends RequestTable[string]> = (...args: Arguments<Row>) => Promise<Reply<Row>>
