import { expect, test } from 'vitest'
import { findClosestPreset, getDaysFromRange, moveToDayOf } from './time-range'

test.each([
  [4, undefined],
  [4.5, 7],
  [9.4, 7],
  [9.5, undefined],
  [13, 15],
  [32, 30],
  [93, undefined],
])('a range of %s days lights the preset %s', (days, preset) => {
  expect(findClosestPreset(getDaysFromRange([0, days * 86_400]))).toBe(preset)
})

test.each([
  ['yesterday', -86_400, 0],
  ['earlier today', -60, -60],
  ['while the clock was ahead', 9 * 86_400, 0],
])('a range that was chosen %s ends today', (_, chosenAt, end) => {
  const now = Date.parse('2026-03-02T12:00:00+08:00') / 1000
  expect(moveToDayOf(now, [now + chosenAt - 7, now + chosenAt])).toEqual([now + end - 7, now + end])
})
