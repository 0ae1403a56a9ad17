import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { encodeMessage } from '../engine/binary-format'
import type { Engine } from '../engine/launch'
import { Connection } from '../engine/protocol'
import { WindowEngine } from './window-engine'

test('closing the empty first window ends the application and opens no other window', async () => {
  const fromEngine = new PassThrough()
  const say = (method: string, params: object) => fromEngine.write(encodeMessage({ method, params }))
  const closed = Promise.withResolvers<void>()
  const engine = new WindowEngine({
    startPage: () => '',
    launch: async (_, __, onSpawn) => {
      const connection = new Connection(fromEngine, new PassThrough())
      onSpawn(connection)
      return { connection, process: {}, exited: new Promise(() => {}) } as Engine
    },
    onStrayAddress() {},
    onFirstWindowClosed: closed.resolve,
  })
  await engine.start({ width: 900, height: 600 })
  say('Target.targetCreated', { targetInfo: { type: 'page', url: 'data:,', targetId: 'first' } })
  say('Target.targetDestroyed', { targetId: 'first' })
  await closed.promise

  const opened = engine.openTarget().then(() => 'opened')
  expect(await Promise.race([opened, new Promise(resolve => setTimeout(resolve, 50, 'nothing'))])).toBe(
    'nothing',
  )
})
