import { timestampToBeijingDate } from '../../common/business-day'
import type { TimeRange } from './filter-fields'

const SECONDS_PER_DAY = 86_400
const PRESET_TOLERANCE_DAYS = 2

export const TIME_RANGE_PRESET_KEYS = [
  { days: 7, key: 'bi.presets.last7Days' },
  { days: 15, key: 'bi.presets.last15Days' },
  { days: 30, key: 'bi.presets.last30Days' },
  { days: 90, key: 'bi.presets.last90Days' },
] as const

/** Returns the time in Unix seconds. */
export const getNow = () => Math.floor(Date.now() / 1000)

/** Returns the range of the given length that ends now. */
export function computeTimeRange(days: number): TimeRange {
  const now = getNow()
  return [now - days * SECONDS_PER_DAY, now]
}

/**
 * A range that was chosen on an earlier day would leave out all answers since, so it moves to end at `now`. So does one
 * that was chosen while the clock was ahead.
 */
export function moveToDayOf(now: number, range: TimeRange): TimeRange {
  const [start, end] = range
  return timestampToBeijingDate(end) !== timestampToBeijingDate(now) ? [now - (end - start), now] : range
}

export const getDaysFromRange = ([start, end]: TimeRange) => Math.round((end - start) / SECONDS_PER_DAY)

/** Returns the length of the preset that a range of this length counts as, if there is one. */
export const findClosestPreset = (days: number) =>
  TIME_RANGE_PRESET_KEYS.find(preset => Math.abs(preset.days - days) <= PRESET_TOLERANCE_DAYS)?.days
