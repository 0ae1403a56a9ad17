import { expect, test } from 'vitest'
import { centred } from './window-frame'

test.runIf(process.platform === 'linux').each([
  { left: 0, top: 0, width: 1366, height: 768 },
  { left: 64, top: 32, width: 1472, height: 832 },
  { left: 0, top: 0, width: 2560, height: 1440 },
])('the window and its title bar fit a free area of $width × $height', free => {
  const { left, top, width, height } = centred({ width: 1440, height: 900 }, free)
  const tallestTitleBar = 40
  expect(top - tallestTitleBar).toBeGreaterThanOrEqual(free.top)
  expect(left).toBeGreaterThan(free.left)
  expect(top + height).toBeLessThan(free.top + free.height)
  expect(left + width).toBeLessThan(free.left + free.width)
})
