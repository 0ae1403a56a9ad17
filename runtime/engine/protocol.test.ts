import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { encodeMessage } from './binary-format'
import { Connection } from './protocol'

/** Opens a connection on which the test plays the engine. */
function open() {
  const fromEngine = new PassThrough()
  const say = (...messages: object[]) => fromEngine.write(Buffer.concat(messages.map(encodeMessage)))
  return { connection: new Connection(fromEngine, new PassThrough()), fromEngine, say }
}

test('reassembles split messages, and delivers an event to a listener added after the preceding reply', async () => {
  const { connection, fromEngine } = open()
  const titles: string[] = []
  const ready = connection.browser
    .send('Target.getTargets')
    .then(() => connection.browser.on('Target.targetInfoChanged', e => titles.push(e.targetInfo.title)))
  const event = { method: 'Target.targetInfoChanged', params: { targetInfo: { title: '智谱清言' } } }
  const bytes = Buffer.concat([{ id: 1, result: {} }, event].map(encodeMessage))
  for (let i = 0; i < bytes.length; i += 7) fromEngine.write(bytes.subarray(i, i + 7))
  await ready
  await expect.poll(() => titles).toEqual(['智谱清言'])
})

test('the error of a rejected command names the command, the reason and the caller', async () => {
  const { connection, say } = open()
  const failure = connection.browser.send('Target.closeTarget', { targetId: 'x' }).catch(e => e)
  say({ id: 1, error: { code: -32602, message: 'No target with given id found' } })
  const error = await failure
  expect(error).toMatchObject({ code: -32602, message: 'Target.closeTarget: No target with given id found' })
  expect(error.stack).toContain(error.message)
  expect(error.stack.split('\n')[1]).toContain('protocol.test.ts')
})

test('pending commands reject when their page or the engine is gone', async () => {
  const { connection, fromEngine, say } = open()
  const attaching = connection.attach('page')
  say(
    { method: 'Target.attachedToTarget', params: { sessionId: 's' } },
    { id: 1, result: { sessionId: 's' } },
  )
  const page = await attaching
  const onPage = page.send('Page.enable').catch(e => e.message)
  const onEngine = connection.browser.send('Target.getTargets').catch(e => e.message)
  say({ method: 'Target.detachedFromTarget', params: { sessionId: 's' } })
  expect(await onPage).toBe('Page.enable: the page is gone')
  await expect(page.send('Page.enable')).rejects.toThrow('the page is gone')
  fromEngine.destroy()
  expect(await onEngine).toBe('Target.getTargets: the engine is gone')
})
