import { expect, test } from 'vitest'
import { windowEngineSettings } from './engine-settings'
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

test('the first window opens in the middle of the screen that the last one was on', () => {
  const window = { width: 800, height: 600 }
  const placementOf = (before: object) => {
    const { app_window_placement } = windowEngineSettings(window)(before).browser as any
    return Object.values<any>(app_window_placement)[0]
  }
  const workArea = { work_area_left: 1366, work_area_top: 0, work_area_right: 3286, work_area_bottom: 1080 }
  const before = { browser: { app_window_placement: { 'of any window': workArea } } }
  const { left, top, right, bottom } = placementOf(before)
  expect([right - left, bottom - top, (left + right) / 2]).toEqual([800, 600, 1366 + 1920 / 2])
  expect(Math.abs((top + bottom) / 2 - 540)).toBeLessThan(30)
  expect(placementOf({}).right).toBeLessThan(1366)
})
