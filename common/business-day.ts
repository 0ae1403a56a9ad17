// The business day is the calendar day in UTC+8, which has no daylight saving time. Indices, the record dates of
// answers and all day filters use it.
export const BEIJING_UTC_OFFSET_MS = 8 * 60 * 60 * 1000
export const MS_PER_DAY = 24 * 60 * 60 * 1000

const dateOf = (ms: number) => new Date(ms).toISOString().slice(0, 10)
const startOf = (date: string) => Date.parse(`${date}T00:00:00.000Z`)

/** Returns the business day that contains a time given in Unix seconds. */
export const timestampToBeijingDate = (seconds: number) => dateOf(seconds * 1000 + BEIJING_UTC_OFFSET_MS)

/**
 * Parses a stored time to epoch milliseconds, or NaN if it is invalid. SQLite's format, with a space between date and
 * time, is implicitly UTC.
 */
export const parseStoredTime = (text: string) =>
  Date.parse(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(text) ? `${text.replace(' ', 'T')}Z` : text)

/** Returns the business day of a stored time. For an invalid time it returns the first ten characters. */
export function isoToBeijingDate(iso: string) {
  const ms = parseStoredTime(iso)
  return Number.isNaN(ms) ? iso.slice(0, 10) : dateOf(ms + BEIJING_UTC_OFFSET_MS)
}

/** Returns the start of the business day in Unix seconds. */
export const beijingDateToTimestamp = (date: string) =>
  Math.floor((startOf(date) - BEIJING_UTC_OFFSET_MS) / 1000)

export const beijingDayStartIso = (date: string) =>
  new Date(startOf(date) - BEIJING_UTC_OFFSET_MS).toISOString()

export const addBeijingDays = (date: string, days: number) => dateOf(startOf(date) + days * MS_PER_DAY)
