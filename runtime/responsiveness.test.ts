import { afterEach, expect, test, vi } from 'vitest'
import type { Session } from './engine/protocol'
import { endWhenHung, watchResponsiveness } from './responsiveness'

afterEach(() => void vi.useRealTimers())

test('a page that does not reply to a ping counts as hung, unless it is waiting for its server', async () => {
  vi.useFakeTimers()
  let reply = () => {}
  const send = vi.fn(() => new Promise<void>(resolve => (reply = resolve)))
  const told: boolean[] = []
  let isAwaitingServer = false
  const stop = watchResponsiveness(
    { send } as unknown as Session,
    () => isAwaitingServer,
    isResponsive => told.push(isResponsive),
  )

  await vi.advanceTimersByTimeAsync(7900)
  reply()
  await vi.advanceTimersByTimeAsync(8100)
  expect(told).toEqual([false])
  reply()
  await vi.advanceTimersByTimeAsync(0)
  expect(told).toEqual([false, true])

  isAwaitingServer = true
  await vi.advanceTimersByTimeAsync(60_000)
  expect(told).toHaveLength(2)
  isAwaitingServer = false
  await vi.advanceTimersByTimeAsync(5000)
  expect(told).toEqual([false, true, false])

  stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect([told.length, send.mock.calls.length]).toEqual([3, 3])
})

test('a script of our own page is ended only when it never ends', async () => {
  vi.useFakeTimers()
  let reply = () => {}
  const send = () => new Promise<void>(resolve => (reply = resolve))
  const post = vi.fn()
  const stop = endWhenHung({ send, post } as unknown as Session, () => false)
  await vi.advanceTimersByTimeAsync(30_000)
  reply()
  await vi.advanceTimersByTimeAsync(32_000)
  expect(post).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(2000)
  expect(post.mock.calls).toEqual([['Runtime.terminateExecution']])
  reply()
  await vi.advanceTimersByTimeAsync(10_000)
  stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(post).toHaveBeenCalledOnce()
})
