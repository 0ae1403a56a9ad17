import { expect, test } from 'vitest'
import { computePopoverPosition } from './popover-position'

const card = { width: 320, height: 160 }
const window = { width: 1024, height: 600 }

test.each([
  ['above its target', { left: 400, right: 600, top: 400, bottom: 500 }, [340, 228, 'top']],
  ['below, within the margin', { left: 0, right: 100, top: 50, bottom: 100 }, [16, 112, 'bottom']],
  ['to the right', { left: 0, right: 100, top: 50, bottom: 550 }, [112, 220, 'right']],
  ['to the left as a last resort', { left: 300, right: 900, top: 50, bottom: 550 }, [-32, 220, 'left']],
  ['in the corner without a target', undefined, [680, 416, 'floating']],
])('a card that prefers the top stands %s', (_, target, expected) => {
  const { left, top, adjustedPlacement } = computePopoverPosition(target, card, 'top', window)
  expect([left, top, adjustedPlacement]).toEqual(expected)
})
