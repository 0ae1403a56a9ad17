import { afterEach, expect, test, vi } from 'vitest'
import type { Session } from '../engine/protocol'
import { watchResponsiveness } from './responsiveness'

afterEach(() => void vi.useRealTimers())

test('a page counts as hung while it leaves a question unanswered', async () => {
  vi.useFakeTimers()
  let answer = () => {}
  const send = vi.fn(() => new Promise<void>(resolve => (answer = resolve)))
  const told: boolean[] = []
  const stop = watchResponsiveness({ send } as unknown as Session, isResponsive => told.push(isResponsive))

  await vi.advanceTimersByTimeAsync(7900)
  answer()
  await vi.advanceTimersByTimeAsync(8100)
  expect(told).toEqual([false])
  answer()
  await vi.advanceTimersByTimeAsync(0)
  expect(told).toEqual([false, true])

  stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect([told.length, send.mock.calls.length]).toEqual([2, 2])
})
