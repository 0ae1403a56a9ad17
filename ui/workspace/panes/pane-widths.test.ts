import { expect, test } from 'vitest'
import { calculateLeftDrag, calculateRightDrag, getMaxRightWidth, limitWidths } from './pane-widths'

test.each([
  [1024, 500, 600],
  [1200, 500, 776],
  [1400, 644, 976],
  [1920, 1164, 1496],
])(
  'a container of %i px allows a right panel of %i px, or %i px without the navigation',
  (width, open, closed) => {
    expect([getMaxRightWidth(width, true), getMaxRightWidth(width, false)]).toEqual([open, closed])
  },
)

test.each([
  [1400, 300, 500, 100, { left: 320, right: 500, shouldCollapse: false }],
  [1200, 300, 500, 100, { left: 264, right: 500, shouldCollapse: false }],
  [1400, 180, 784, 100, { left: 280, right: 684, shouldCollapse: false }],
  [1400, 200, 500, -64, { left: 200, right: 500, shouldCollapse: true }],
  [1400, 156, 500, -16, { left: 180, right: 500, shouldCollapse: false }],
])('left divider in %i px, from %i and %i, moved by %i', (width, left, right, offset, result) => {
  expect(calculateLeftDrag(width, { left, right }, offset)).toEqual(result)
})

test.each([
  [1200, true, 600, -200, { left: 180, right: 584 }],
  [1400, false, 500, -600, { left: 300, right: 976 }],
  [1400, true, 600, 300, { left: 300, right: 500 }],
  [1024, true, 500, -50, { left: 180, right: 500 }],
])(
  'right divider in %i px, navigation open: %s, from %i, moved by %i',
  (width, isOpen, right, offset, result) => {
    expect(calculateRightDrag(width, isOpen, { left: 300, right }, offset)).toEqual(result)
  },
)

test('stored or dragged widths are brought back within the limits', () => {
  expect(limitWidths({ left: 90, right: 784 }, 1400, true)).toEqual({ left: 180, right: 644 })
})
