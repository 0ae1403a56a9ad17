import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { ThreadClient } from './thread-client'

const folder = mkdtempSync(join(tmpdir(), 'velmora-thread-'))
afterAll(() => rmSync(folder, { recursive: true }))
const script = join(folder, 'thread.cjs')
writeFileSync(
  script,
  `require('node:worker_threads').parentPort.on('message', ({ request, replyPort }) =>
    replyPort.postMessage({ reply: eval(request) }))`,
)

test.each([
  ['never ends', 'for (;;);', 2000],
  ['fills the heap', 'for (const all = []; ; ) all.push(Array(1e6).fill(0.5))'],
  ['fills memory with buffers', 'for (const all = []; ; ) all.push(Buffer.alloc(1e7, 1))'],
])('a request that %s fails, and the next one is handled', async (_, request, timeoutMs?: number) => {
  const thread = new ThreadClient<string, number>(script, { timeoutMs, maxMemoryMb: 300 })
  const replies = [thread.send(request), thread.send('1 + 1')]
  await expect(replies[0]).rejects.toMatchObject({ code: 'too_complex' })
  expect(await replies[1]).toBe(2)
  await thread.stop()
})

test('an aborted request fails at once and ends its thread', async () => {
  const thread = new ThreadClient<string, number>(script)
  const abort = new AbortController()
  const blocked = thread.send('for (;;);', abort.signal)
  abort.abort(new Error('stopped'))
  await expect(blocked).rejects.toThrow('stopped')
  expect(await thread.send('1 + 1')).toBe(2)
  await thread.stop()
})
