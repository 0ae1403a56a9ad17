import { expect, onTestFinished, test, vi } from 'vitest'
import type { Engine } from '../engine/launch'
import { PageEngine } from './page-engine'

vi.mock('node:timers/promises', () => ({
  setTimeout: (milliseconds: number) => new Promise<void>(resolve => setTimeout(resolve, milliseconds)),
}))

test('an engine that needs long for a new page keeps its other pages as long as it replies', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const replies: Record<string, object> = {
    'Target.getTargets': { targetInfos: [{ targetId: 'own' }] },
    'Target.createTarget': { targetId: 'new' },
    'Browser.getWindowForTarget': { windowId: 1 },
  }
  const browser = {
    on: () => {},
    send: async (method: string) => {
      if (method === 'Target.createTarget') await new Promise(resolve => setTimeout(resolve, 20_000))
      return replies[method] ?? {}
    },
  }
  const kill = vi.fn()
  const launched = { connection: { browser, attach: async () => ({}) }, exited: new Promise(() => {}), kill }
  const engine = new PageEngine({
    launch: async () => launched as unknown as Engine,
    prepare: async () => {},
    beforeRest: async () => {},
    onStrayAddress: () => {},
    idleLimitMs: 60_000,
  })
  const page = engine.open()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(kill).not.toHaveBeenCalled()
  expect((await page).targetId).toBe('new')
})
