import { expect, test } from 'vitest'
import {
  addBeijingDays,
  beijingDateToTimestamp,
  beijingDayStartIso,
  isoToBeijingDate,
  timestampToBeijingDate,
} from './business-day'

test('a day runs from 16:00 UTC to 16:00 UTC', () => {
  expect(timestampToBeijingDate(1_700_000_000)).toBe('2023-11-15')
  expect(isoToBeijingDate('2024-01-31T15:59:59.999Z')).toBe('2024-01-31')
  expect(isoToBeijingDate('2024-01-31T16:00:00.000Z')).toBe('2024-02-01')
  expect(isoToBeijingDate('2024-01-31 16:00:00')).toBe('2024-02-01')
  expect(beijingDayStartIso('2024-02-01')).toBe('2024-01-31T16:00:00.000Z')
  expect(beijingDateToTimestamp('2024-02-01')).toBe(1_706_716_800)
})

test.each([
  ['2024-02-28', 1, '2024-02-29'],
  ['2024-03-01', -1, '2024-02-29'],
  ['2024-12-31', 1, '2025-01-01'],
])('%s plus %i days is %s', (date, days, result) => {
  expect(addBeijingDays(date, days)).toBe(result)
})

test('handles text that is not a time', () => {
  expect(isoToBeijingDate('pending-review-later')).toBe('pending-re')
  expect(beijingDateToTimestamp('soon')).toBeNaN()
  expect(() => beijingDayStartIso('soon')).toThrow(RangeError)
  expect(() => addBeijingDays('soon', 1)).toThrow(RangeError)
  expect(() => timestampToBeijingDate(Number.NaN)).toThrow(RangeError)
})
