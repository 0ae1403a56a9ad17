import type { z } from 'zod'

/** The reply envelope of a request. Exactly one of the two fields is set. */
export type IpcResult<T = unknown> = { data: T; error?: undefined } | { error: IpcError; data?: undefined }

export interface IpcError {
  code: string
  message: string
  details?: Record<string, unknown>
}

interface RequestOptions<Input> {
  /** The number of calls allowed per 60 seconds across all windows. It is checked before anything else. */
  perMinute?: number
  /** The bridge method takes these fields as positional arguments instead of one object. */
  args?: readonly (keyof NonNullable<Input> & string)[]
  /** The bridge method resolves with the data itself and rejects with the error object. */
  unwrapped?: true
  /** The reply is the handler's value without an envelope, and a failure rejects the call. */
  raw?: true
}

export interface RequestRow<Input = any, Output = any, Options extends RequestOptions<Input> = any> {
  input: z.ZodType<unknown, Input>
  options: Options
  /** Exists only for its type and has no value at run time. */
  output: Output
}

/**
 * Declares one request from the window to the main process. The row goes into a table under its channel name;
 * registration, the bridge and the window's typed client are derived from it.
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

/** Selects rows of a table, for channels that are registered separately. */
export const pick = <T extends RequestTable, Channel extends keyof T>(table: T, ...channels: Channel[]) =>
  Object.fromEntries(channels.map(channel => [channel, table[channel]])) as unknown as Pick<T, Channel>

/** The handler types of a table. A handler receives the parsed input, with defaults applied, and returns the output. */
export type Handlers<T extends RequestTable, Context> = {
  [Channel in keyof T]: (
    input: z.output<T[Channel]['input']>,
    context: Context,
  ) => T[Channel]['output'] | Promise<T[Channel]['output']>
}

type Reply<Row extends RequestTable[string]> = Row['options'] extends { unwrapped: true } | { raw: true }
  ? Row['output']
  : IpcResult<Row['output']>

/** The named fields as a parameter list. Trailing optional fields may be omitted. */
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
