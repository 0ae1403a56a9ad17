import { afterEach, expect, test, vi } from 'vitest'
import { onWakeUp } from './wake-up'

afterEach(() => void vi.useRealTimers())

test('each sleep of the computer is reported once, and a busy moment is not', () => {
  vi.useFakeTimers()
  const listener = vi.fn()
  const stop = onWakeUp(listener)
  /** The clock goes on while the process stands still. */
  const standStill = (seconds: number) => {
    vi.setSystemTime(Date.now() + seconds * 1000)
    vi.advanceTimersByTime(10_000)
  }
  standStill(20)
  expect(listener).not.toHaveBeenCalled()
  standStill(3600)
  standStill(60)
  expect(listener).toHaveBeenCalledTimes(2)
  stop()
  standStill(3600)
  expect(listener).toHaveBeenCalledTimes(2)
})
