import { addBeijingDays } from '../../common/business-day'

const MIN_DATA_POINTS = 8

/** Returns the days to add before the first day with data, so that a short series is long enough to draw. */
export function leadingZeroDays(dataDays: readonly string[]): string[] {
  const [first] = dataDays
  const missing = first ? Math.max(0, MIN_DATA_POINTS - dataDays.length) : 0
  return Array.from({ length: missing }, (_, i) => addBeijingDays(first!, i - missing))
}
