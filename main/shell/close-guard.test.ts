import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CloseGuard } from './close-guard'
import { TestApplication, TestWindow } from './testing'

let application: TestApplication
let guard: CloseGuard

beforeEach(() => {
  vi.useFakeTimers()
  application = new TestApplication()
  guard = new CloseGuard(application.asApplication)
  application.on('beforeQuit', quit => void guard.holdsQuit(quit))
})
afterEach(() => void vi.useRealTimers())

function openWindow() {
  const window = new TestWindow()
  application.opened.push(window)
  guard.watch(window.asWindow)
  return window
}
const requests = (window: TestWindow) =>
  window.sent.filter(([channel]) => channel === 'window:close-request').length

test.each(['isAgentRunning', 'hasUnsavedText', 'isPublishing'] as const)(
  'while %s, the window closes only after the user has agreed',
  async reason => {
    const window = openWindow()
    guard[reason] = true
    window.close()
    guard.noteReaction(window.asWindow)
    await vi.advanceTimersByTimeAsync(60 * 60_000) // The user is thinking.
    guard.cancel()
    window.close()
    expect([requests(window), window.isDestroyed]).toEqual([2, false])
    guard.confirm(window.asWindow)
    expect([window.isDestroyed, application.exits]).toEqual([true, []])

    // The consent does not apply to the next window.
    const next = openWindow()
    guard[reason] = true
    next.close()
    expect([requests(next), next.isDestroyed]).toEqual([1, false])
  },
)

test('a quit asks once, however often it is repeated, and goes on when the user agrees', () => {
  const window = openWindow()
  guard.isAgentRunning = true
  for (let i = 0; i < 2; i++) application.quit()
  expect(requests(window)).toBe(1)
  guard.cancel()
  application.quit()
  expect([requests(window), application.exits]).toEqual([2, []])
  guard.confirm(window.asWindow)
  expect([window.isDestroyed, application.exits]).toEqual([true, [0]])
})

test('a page that does not react to the request for 10 seconds is closed without it', () => {
  const window = openWindow()
  guard.hasUnsavedText = true
  window.close()
  vi.advanceTimersByTime(9999)
  expect(window.isDestroyed).toBe(false)
  vi.advanceTimersByTime(1)
  expect(window.isDestroyed).toBe(true)
})

test('a page that hangs before the user has answered is closed, and one that hangs later is not', async () => {
  const window = openWindow()
  guard.hasUnsavedText = true
  for (const hasAnswered of [true, false]) {
    window.isHung = false
    window.close()
    guard.noteReaction(window.asWindow)
    await vi.advanceTimersByTimeAsync(60_000)
    if (hasAnswered) guard.cancel()
    window.isHung = true
    await vi.advanceTimersByTimeAsync(60_000)
    expect(window.isDestroyed).toBe(!hasAnswered)
  }
})

test('nothing keeps an idle window open, nor one whose page has crashed', () => {
  const [idle, crashed] = [openWindow(), openWindow()]
  idle.close()
  guard.isAgentRunning = true
  guard.hasUnsavedText = true
  crashed.emit('pageGone', { reason: 'crashed', exitCode: 5 })
  crashed.close()
  application.quit()
  expect([idle.isDestroyed, crashed.isDestroyed, application.exits]).toEqual([true, true, [0]])
})
