/** Stands where a value is missing. */
export const DEFAULT_CONTENT = '--'
export const BEIJING_UTC_OFFSET_MS = 8 * 60 * 60 * 1000
export const TIME_FORMAT = { TIME: 'YYYY-MM-DD HH:mm:ss' } as const

/** 1234.5 as "1,234.5"; a text that doesn't begin with a number stays as it is. */
export function formatNumber(value: number | string, options?: Intl.NumberFormatOptions): string {
  const number = Number.parseFloat(String(value))
  return Number.isNaN(number) ? String(value) : number.toLocaleString('en-US', options)
}

/** The value with its unit or in the given form, or the mark for a missing one. */
export function formatWithDefault<T extends number | string>(
  value: T | null | undefined,
  format: string | ((value: T) => string) = formatNumber,
): string {
  if (value === null || value === undefined || value === '') return DEFAULT_CONTENT
  return typeof format === 'string' ? `${value}${format}` : format(value)
}

/** The date's fields as they read at a fixed distance from UTC. */
export function formatDateAtOffset(date: Date, pattern: string, offsetMs: number): string {
  const there = new Date(date.getTime() + offsetMs)
  return Object.entries({
    YYYY: there.getUTCFullYear(),
    MM: there.getUTCMonth() + 1,
    DD: there.getUTCDate(),
    HH: there.getUTCHours(),
    mm: there.getUTCMinutes(),
    ss: there.getUTCSeconds(),
  }).reduce((text, [token, field]) => text.replace(token, String(field).padStart(2, '0')), pattern)
}

const localOffsetMs = (date: Date) => -date.getTimezoneOffset() * 60_000

export const formatDate = (date: Date, pattern: string) =>
  formatDateAtOffset(date, pattern, localOffsetMs(date))

/** A Unix time, in seconds when it has ten digits and else in milliseconds, as Beijing's clocks show it. */
export function formatBeijingTimestamp(
  time: number | string | null | undefined,
  pattern: string = TIME_FORMAT.TIME,
): string {
  const number = Number(time)
  if (!number) return ''
  const milliseconds = String(number).length === 10 ? number * 1000 : number
  return formatDateAtOffset(new Date(milliseconds), pattern, BEIJING_UTC_OFFSET_MS)
}

/** A date whose local fields read as Beijing's clocks do at that moment, for whatever only knows local time. */
export const toBeijingWallClock = (date: Date) =>
  new Date(date.getTime() + BEIJING_UTC_OFFSET_MS - localOffsetMs(date))

export function formatCreatedAt(value: string | Date | null | undefined): string {
  if (!value) return DEFAULT_CONTENT
  const date = new Date(value)
  return Number.isNaN(date.getTime()) ? String(value) : formatDate(date, TIME_FORMAT.TIME)
}
