import { BEIJING_UTC_OFFSET_MS } from '../../common/business-day'

/** The placeholder for a missing value. */
export const DEFAULT_CONTENT = '--'
const TIME_FORMAT = { TIME: 'YYYY-MM-DD HH:mm:ss' } as const

/** Formats 1234.5 as "1,234.5". A string that does not begin with a number is returned unchanged. */
export function formatNumber(value: number | string, options?: Intl.NumberFormatOptions): string {
  const number = Number.parseFloat(String(value))
  // The first use of the locale functions loads their data, which stalls the window. Counts do not need them.
  if (!options && Number.isSafeInteger(number)) return String(number).replace(/\B(?=(\d{3})+$)/g, ',')
  return Number.isNaN(number) ? String(value) : number.toLocaleString('en-US', options)
}

/** Formats the value with its unit or formatter, or returns the placeholder if it is missing. */
export function formatWithDefault<T extends number | string>(
  value: T | null | undefined,
  format: string | ((value: T) => string) = formatNumber,
): string {
  if (value === null || value === undefined || value === '') return DEFAULT_CONTENT
  return typeof format === 'string' ? `${value}${format}` : format(value)
}

/** Formats a date at a fixed offset from UTC. */
function formatDateAtOffset(date: Date, pattern: string, offsetMs: number): string {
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

/** Formats a Unix time in Beijing time. A ten-digit value is read as seconds, any other as milliseconds. */
export function formatBeijingTimestamp(
  time: number | string | null | undefined,
  pattern: string = TIME_FORMAT.TIME,
): string {
  const number = Number(time)
  if (!number) return ''
  const milliseconds = String(number).length === 10 ? number * 1000 : number
  return formatDateAtOffset(new Date(milliseconds), pattern, BEIJING_UTC_OFFSET_MS)
}

/** Returns a date whose local fields show Beijing time, for components that only support local time. */
export const toBeijingWallClock = (date: Date) =>
  // Without the "Z" at its end, the text is read as local time.
  new Date(new Date(date.getTime() + BEIJING_UTC_OFFSET_MS).toISOString().slice(0, -1))

export function formatCreatedAt(value: string | Date | null | undefined): string {
  if (!value) return DEFAULT_CONTENT
  const date = new Date(value)
  return Number.isNaN(date.getTime()) ? String(value) : formatDate(date, TIME_FORMAT.TIME)
}
