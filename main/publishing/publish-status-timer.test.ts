import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startPublishStatusTimer } from './publish-status-timer'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

test.each([
  ['0', 1],
  [undefined, 3],
  ['soon', 3],
  ['10', 2],
])('interval %s: %i checks within eleven minutes, none after stopping', (interval, count) => {
  vi.stubEnv('PUBLISH_STATUS_CHECK_INTERVAL_MINUTES', interval)
  const checkAll = vi.fn(async () => {})
  const stop = startPublishStatusTimer({ checkAll })
  vi.advanceTimersByTime(4_999)
  expect(checkAll).not.toHaveBeenCalled()
  vi.advanceTimersByTime(11 * 60_000)
  expect(checkAll).toHaveBeenCalledTimes(count)
  stop()
  vi.advanceTimersByTime(60 * 60_000)
  expect(checkAll).toHaveBeenCalledTimes(count)
})
