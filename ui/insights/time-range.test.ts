import { expect, test } from 'vitest'
import { findClosestPreset, getDaysFromRange } from './time-range'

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
