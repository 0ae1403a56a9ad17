// The business day is the calendar day in UTC+8, which knows no daylight saving. Indices, the record date of an
// answer and every day filter count in it.
export const BEIJING_UTC_OFFSET_MS = 8 * 60 * 60 * 1000
export const MS_PER_DAY = 24 * 60 * 60 * 1000

const dateOf = (ms: number) => new Date(ms).toISOString().slice(0, 10)
const startOf = (date: string) => Date.parse(`${date}T00:00:00.000Z`)

/** The business day that contains the instant, given in Unix seconds. */
export const timestampToBeijingDate = (seconds: number) => dateOf(seconds * 1000 + BEIJING_UTC_OFFSET_MS)

export const timestampToDateString = timestampToBeijingDate

/**
 * Milliseconds of a stored time, NaN for a text that is none. The database engine's own form, date and time
 * separated by a blank, is UTC without saying so.
 */
export const parseStoredTime = (text: string) =>
  Date.parse(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(text) ? `${text.replace(' ', 'T')}Z` : text)

/** A text that is no time gives its own first ten characters. */
export function isoToBeijingDate(iso: string) {
  const ms = parseStoredTime(iso)
  return Number.isNaN(ms) ? iso.slice(0, 10) : dateOf(ms + BEIJING_UTC_OFFSET_MS)
}

/** Unix seconds of the day's start. */
export const beijingDateToTimestamp = (date: string) =>
  Math.floor((startOf(date) - BEIJING_UTC_OFFSET_MS) / 1000)

export const beijingDayStartIso = (date: string) =>
  new Date(startOf(date) - BEIJING_UTC_OFFSET_MS).toISOString()

export const addBeijingDays = (date: string, days: number) => dateOf(startOf(date) + days * MS_PER_DAY)
