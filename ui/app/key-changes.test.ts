// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query'
import { expect, onTestFinished, test } from 'vitest'
import type { AiPlatform } from '../../common/schemas/platforms'
import { fakeMain } from '../testing-bridge'

const { watchKeyChanges } = await import('./key-changes')

test('returning to the window syncs the platforms, but only with the local service', async () => {
  const services = [['deepseek'], ['deepseek', 'practice']]
  fakeMain.handle({
    'platforms:listTrackable': () =>
      services.shift()!.map(code => ({ ...({ code } as AiPlatform), isAvailable: false })),
    'workflow:syncNow': () => ({ ok: true, synced: 1, skipped: 0 }),
  })
  const client = new QueryClient()
  const key = ['platform-tracking', 'brand']
  client.setQueryData(key, [])
  onTestFinished(watchKeyChanges(client)!)
  dispatchEvent(new Event('focus'))
  dispatchEvent(new Event('focus'))
  await expect.poll(() => client.getQueryState(key)?.isInvalidated).toBe(true)
  expect(fakeMain.calls('workflow:syncNow')).toHaveLength(1)
})
