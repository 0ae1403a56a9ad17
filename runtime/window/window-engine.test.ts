import { PassThrough } from 'node:stream'
import { expect, onTestFinished, test, vi } from 'vitest'
import { encodeMessage } from '../engine/binary-format'
import type { Engine, EngineExit } from '../engine/launch'
import { Connection } from '../engine/protocol'
import { WindowEngine } from './window-engine'

/** Starts an engine without a process. `say` sends its events, and `told` lists what the application learns. */
async function startEngine() {
  const fromEngine = new PassThrough()
  const { promise: exited, resolve: exit } = Promise.withResolvers<EngineExit>()
  const told: string[] = []
  const engine = new WindowEngine({
    startPage: () => '',
    launch: async (_, __, onSpawn) => {
      const connection = new Connection(fromEngine, new PassThrough())
      onSpawn(connection)
      return { connection, process: {}, exited } as Engine
    },
    onStrayAddress: url => told.push(url),
    onDockClick: () => told.push('Dock'),
    onQuit: () => told.push('quit'),
  })
  await engine.start({ width: 900, height: 600 })
  const say = (method: string, params: object) => fromEngine.write(encodeMessage({ method, params }))
  const openPage = (targetId: string, url: string) =>
    say('Target.targetCreated', { targetInfo: { type: 'page', url, targetId } })
  return { engine, exit, told, say, openPage }
}

test('closing the empty first window ends the application and opens no other window', async () => {
  const { engine, told, say, openPage } = await startEngine()
  openPage('first', 'data:,')
  say('Target.targetDestroyed', { targetId: 'first' })
  await expect.poll(() => told).toEqual(['quit'])

  const opened = engine.openTarget().then(() => 'opened')
  expect(await Promise.race([opened, new Promise(resolve => setTimeout(resolve, 50, 'nothing'))])).toBe(
    'nothing',
  )
})

test('on macOS, the Dock icon and the menu of the engine are those of the application', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  onTestFinished(() => void vi.restoreAllMocks())
  const { engine, exit, told, say, openPage } = await startEngine()
  openPage('first', 'data:,')
  const { targetId } = await engine.openTarget()
  engine.listen(targetId, {
    crashed() {},
    strayWindow() {},
    engineGone() {},
    closed: () => told.push('closed'),
  })
  say('Target.targetDestroyed', { targetId })
  openPage('empty', 'chrome://newtab/')
  openPage('link', 'https://a.cn/')
  await expect.poll(() => told).toEqual(['closed', 'Dock', 'https://a.cn/'])

  exit({ code: 0, signal: null })
  await expect.poll(() => told.at(-1)).toBe('quit')
})
