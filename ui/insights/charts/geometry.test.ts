import { expect, test } from 'vitest'
import { monotonePath, roundTicks } from './geometry'

test.each([
  ['scores', [5.3, 8.8], true, [5, 6, 7, 8, 9]],
  ['the whole range of percentages', [0, 100], true, [0, 20, 40, 60, 80, 100]],
  ['close values', [0.12, 0.58], true, [0.1, 0.2, 0.3, 0.4, 0.5, 0.6]],
  ['a constant value', [100, 100], true, [0, 20, 40, 60, 80, 100]],
  ['only zeros', [0, 0], true, [0, 1, 2, 3, 4]],
  ['small counts', [0, 1], false, [0, 1, 2, 3]],
  ['counts that steps of 2.5 would suit', [0, 12], false, [0, 5, 10, 15]],
])('the axis for %s has round steps', (_, values, allowDecimals, ticks) => {
  expect(roundTicks(values, allowDecimals)).toEqual(ticks)
})

test('a curve passes through its points and stays between each pair of them', () => {
  const heights = [0, 0, 1, 100, 101, 3, 50]
  const path = monotonePath(heights.map((y, index) => ({ x: index ** 2, y })))
  const segments = path.split('C').slice(1)
  expect(segments).toHaveLength(heights.length - 1)
  for (const [index, segment] of segments.entries()) {
    const [first, second, end] = segment.split(' ').map(point => Number(point.split(',')[1]))
    expect(end).toBe(heights[index + 1])
    expect(Math.min(first, second)).toBeGreaterThanOrEqual(Math.min(heights[index], end))
    expect(Math.max(first, second)).toBeLessThanOrEqual(Math.max(heights[index], end))
  }
})
