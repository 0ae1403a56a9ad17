import { MS_PER_DAY } from '../../common/business-day'
import { text } from '../texts'

const t = text('common')
const MS_PER_MINUTE = 60_000
const MS_PER_HOUR = 60 * MS_PER_MINUTE

/** Formats a message's age in words, or as a date once it is a month old. */
export function formatMessageTime(timestamp: number | string | null | undefined): string {
  if (!timestamp) return ''
  const date = new Date(timestamp)
  const now = new Date()
  const ago = now.getTime() - date.getTime()
  // Round, because days with a daylight saving change have 23 or 25 hours.
  const days = Math.round((midnight(now) - midnight(date)) / MS_PER_DAY)
  if (ago < 0 || (days === 0 && ago < MS_PER_MINUTE)) return t('time.justNow')
  if (days === 0 && ago < MS_PER_HOUR) return t('time.minutesAgo', { count: Math.floor(ago / MS_PER_MINUTE) })
  if (days === 0) return t('time.hoursAgo', { count: Math.floor(ago / MS_PER_HOUR) })

  const clock = { hh: twoDigits(date.getHours()), mm: twoDigits(date.getMinutes()) }
  if (days === 1) return t('time.yesterday', clock)
  if (days === 2) return t('time.twoDaysAgo', clock)
  if (days < 30) return t('time.daysAgo', { count: days })
  return t('time.absoluteDate', {
    year: date.getFullYear(),
    month: twoDigits(date.getMonth() + 1),
    day: twoDigits(date.getDate()),
  })
}

const midnight = (date: Date) => new Date(date).setHours(0, 0, 0, 0)
const twoDigits = (value: number) => String(value).padStart(2, '0')
