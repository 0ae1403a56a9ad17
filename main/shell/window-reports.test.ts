import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TestApplication, TestWindow } from './testing'
import { reportWindowUse } from './window-reports'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('of a burst of changes only the last is reported, and none after the window has closed', () => {
  const application = new TestApplication()
  const window = new TestWindow()
  const reported: unknown[] = []
  reportWindowUse(application.asApplication, window.asWindow, (name, properties) => {
    reported.push([name.replace('sys_', ''), ...Object.values(properties ?? {})])
  })
  for (const change of ['maximize', 'unmaximize', 'minimize', 'blur'] as const) window.emit(change)
  vi.advanceTimersByTime(10_000)
  window.emit('restore')
  for (const change of ['blur', 'focus'] as const) window.emit(change)
  vi.advanceTimersByTime(5000)
  application.emit('activate')
  vi.advanceTimersByTime(5000)
  window.emit('pageGone', { reason: 'killed', exitCode: 9 })
  window.emit('minimize')
  window.emit('blur')
  window.destroy()
  application.emit('activate')
  vi.advanceTimersByTime(10_000)
  expect(reported).toEqual([
    ['window_state_change', 'minimize', false],
    ['app_activation_change', 'blur'],
    ['window_state_change', 'restore', false],
    ['app_activation_change', 'focus', 11],
    ['app_activation_change', 'activate', 5],
    ['process_crash', 'renderer', 9, 'killed'],
  ])
})
