import { afterEach, expect, test, vi } from 'vitest'
import type { WheelTurn } from './messages'
import { SmoothScroll } from './smooth-scroll'

afterEach(() => void vi.useRealTimers())

test('quick turns of a wheel add up in small steps, and a touchpad moves the page at once', async () => {
  vi.useFakeTimers()
  const steps: WheelTurn[] = []
  const scroll = new SmoothScroll(step => steps.push(step))
  const turn = (deltaX: number, deltaY: number) => scroll.turn({ x: 5, y: 6, deltaX, deltaY, modifiers: 8 })
  const takeSum = () =>
    steps.splice(0).reduce((sum, { deltaX, deltaY }) => [sum[0] + deltaX, sum[1] + deltaY], [0, 0])

  turn(0, 100)
  await vi.advanceTimersByTimeAsync(20)
  turn(-60, 100)
  turn(0, 100)
  await vi.advanceTimersByTimeAsync(2000)
  expect(Math.max(...steps.map(({ deltaY }) => deltaY))).toBeLessThan(100)
  expect(steps.at(-1)).toMatchObject({ x: 5, y: 6, modifiers: 8 })
  expect(takeSum()).toEqual([-60, 300])

  turn(3, -20)
  expect(takeSum()).toEqual([3, -20])
  await vi.advanceTimersByTimeAsync(2000)
  expect(steps).toEqual([])
})
