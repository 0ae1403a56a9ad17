import { expect, test } from 'vitest'
import { edgeScrollStep, gapPositions, getDropIndex, moveTab } from './tab-positions'

const gaps = gapPositions([
  { left: 0, right: 90 },
  { left: 110, right: 190 },
  { left: 210, right: 300 },
])

test.each([
  [50, 0, 0],
  [51, 0, 1],
  [170, 100, 3],
  [-1, 100, -1],
  [201, 0, -1],
])('a pointer at %i in a strip scrolled by %i drops at gap %i', (x, scrollLeft, gap) => {
  expect(getDropIndex(gaps, x, { scrollLeft, clientWidth: 200 })).toBe(gap)
})

test.each([
  [0, 3, 'bca'],
  [2, 0, 'cab'],
  [1, 1, undefined],
  [1, 2, undefined],
  [1, -1, undefined],
])('tab %i dropped at gap %i gives %s', (source, gap, order) => {
  expect(moveTab([...'abc'], source, gap)?.join('')).toBe(order)
})

test('the strip scrolls faster the nearer the pointer is to an edge', () => {
  const steps = [-40, 0, 10, 39, 200, 390].map(x => edgeScrollStep(x, 400))
  expect(steps).toEqual([-20, -10, -8, -1, 0, 8])
})
