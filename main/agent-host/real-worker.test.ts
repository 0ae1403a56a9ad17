import { spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { startPlatform } from '../../service/testing'
import { getCheckpointerDbPath, getStoreDbPath } from '../base/user-data'
import { buildWorker, isAlive, startHostWithModel } from './testing'

const workerPath = await buildWorker('worker/start.ts')
const prompt = { input: { messages: [{ type: 'human', content: '你好' }] } }
const codeOf = (call: Promise<unknown>) => call.then(() => 'ok').catch(({ code }) => code)

test('without a channel to the main process the worker exits', () => {
  expect(spawnSync(process.execPath, [workerPath]).status).toBe(1)
})

test('every refused call names its reason, and the worker goes on', async () => {
  const { addBrand, pool } = await startHostWithModel({ workerPath })
  const brand = addBrand('A')
  const cases: [method: string, fields: object, code: string][] = [
    ['state.fork', {}, 'unknown_method'],
    ['constructor', {}, 'unknown_method'],
    ['run.start', { type: 5 }, 'unknown_method'],
    ['run.start', { threadId: [] }, 'invalid_params'],
    ['state.update', { params: { values: 0 } }, 'invalid_params'],
    ['state.update', { payload: { values: {}, asNode: 'nowhere' } }, 'state_update_failed'],
    ['input.respond', { params: 5 }, 'resume_failed'],
    ['subscription.subscribe', { streamId: 'unknown' }, 'stream_not_found'],
    ['subscription.unsubscribe', {}, 'not_found'],
    ['subscription.reconnect', {}, 'reconnect_failed'],
    ['thread.delete', { threadId: '' }, 'invalid_params'],
    ['thread.delete', { threadId: 'never existed' }, 'ok'],
    ['state.listCheckpoints', { params: { limit: 'many' } }, 'ok'],
    ['state.get', {}, 'ok'],
  ]
  for (const [method, fields, code] of cases)
    expect([method, await codeOf(brand.call(method, undefined, fields))]).toEqual([method, code])

  pool.sendCommand(brand, { type: 'Shutdown' })
  expect(await codeOf(brand.call('thread.delete'))).toBe('persistence_not_available')
})

// Windows does not let anyone delete a database that is in use.
test.skipIf(process.platform === 'win32')(
  'a worker whose agent cannot be built stays up and says so, until it is replaced on request',
  async () => {
    const { addBrand, pool, userDataDir, window } = await startHostWithModel({ workerPath })
    const brand = addBrand('A')
    const { supervisor } = await pool.getOrCreateWorker(brand)
    const store = getStoreDbPath(userDataDir, brand.accountId, brand.brandId)
    rmSync(store)
    mkdirSync(store)
    process.kill(supervisor.processId!, 'SIGKILL')

    await expect
      .poll(() => window.heard('agent:app-event').at(-1).status, { timeout: 30_000 })
      .toBe('degraded')
    expect(await codeOf(brand.call('state.get'))).toBe('runtime_not_ready')
    expect(await codeOf(window.ask('agent-transport:open-stream', brand.worker))).toBe('runtime_not_ready')

    rmSync(store, { recursive: true })
    await window.ask('agent-transport:restart-if-broken', brand.worker)
    expect(await codeOf(brand.call('state.get'))).toBe('ok')
  },
)

test('a request fails at once while the agent cannot be built, and works when the cause is gone', async () => {
  const { addBrand, userDataDir } = await startHostWithModel({ workerPath })
  const brand = addBrand('A')
  const store = getStoreDbPath(userDataDir, brand.accountId, brand.brandId)
  mkdirSync(store, { recursive: true })
  await expect(brand.call('state.get')).rejects.toMatchObject({
    message: expect.stringContaining('Agent 创建失败'),
  })
  rmSync(store, { recursive: true })
  expect(await codeOf(brand.call('state.get'))).toBe('ok')
})

test('a damaged conversation file is kept, the window is told, and the agent works', async () => {
  const { addBrand, userDataDir, window } = await startHostWithModel({ workerPath })
  const brand = addBrand('A')
  const file = getCheckpointerDbPath(userDataDir, brand.accountId, brand.brandId)
  const damaged = 'no database'.repeat(1000)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, damaged)

  expect(await codeOf(brand.call('state.get'))).toBe('ok')
  expect(window.heard('agent:app-event')).toContainEqual({ type: 'ConversationsLost' })
  const kept = readdirSync(dirname(file)).find(name => /damaged\.\d+$/.test(name))!
  expect(readFileSync(join(dirname(file), kept), 'utf8')).toBe(damaged)
})

test('a reloaded page loses its streams, in the worker too', async () => {
  const { addBrand, window } = await startHostWithModel({ workerPath })
  const brand = addBrand('A')
  const { streamId } = await window.ask('agent-transport:open-stream', {
    ...brand.worker,
    threadId: 'thread',
  })
  const subscribe = () =>
    codeOf(brand.call('subscription.subscribe', { channels: ['messages'] }, { streamId }))
  expect(await subscribe()).toBe('ok')
  window.reload()
  expect(await subscribe()).toBe('stream_not_found')
})

test('a stopped or terminated worker saves the answer so far, and signals of the terminal do not end it', async () => {
  const { addBrand, model, pool, window } = await startHostWithModel({ workerPath })
  const hasSignals = process.platform !== 'win32'
  const ends = {
    stopped: (brandId: string) => pool.stopWorkersForBrand(brandId),
    ...(hasSignals && {
      terminated: (_: string, processId: number) => process.kill(processId, 'SIGTERM'),
    }),
  }
  for (const [name, end] of Object.entries(ends)) {
    const brand = addBrand(name)
    const thread = { ...brand.worker, threadId: 'thread' }
    const { streamId } = await window.ask('agent-transport:open-stream', thread)
    await brand.call('subscription.subscribe', { channels: ['messages'] }, { streamId })
    const processId = (await pool.getOrCreateWorker(brand)).supervisor.processId!
    if (hasSignals) for (const signal of ['SIGINT', 'SIGHUP']) process.kill(processId, signal)
    model.add({ text: `${name}一半`, holdUntil: new Promise(() => {}) })
    await brand.call('run.start', prompt)
    await expect.poll(() => JSON.stringify(window.events)).toContain(`${name}一半`)

    await end(brand.brandId, processId)
    await expect.poll(() => isAlive(processId)).toBe(false)
    expect(JSON.stringify(await brand.call('state.get'))).toContain(`${name}一半`)
  }
})

test('deleting a thread ends its run first', async () => {
  const endless = { text: '正在', holdUntil: new Promise(() => {}) }
  const { addBrand, model } = await startHostWithModel({ workerPath }, [endless])
  const { call } = addBrand('A')
  await call('run.start', prompt)
  await expect.poll(() => model.requests.length).toBe(1)
  expect(await codeOf(call('state.update', { values: {} }))).toBe('run_active')

  await call('thread.delete')
  await model.requests[0].closed
  expect(await call('state.listCheckpoints')).toEqual({ checkpoints: [] })
})

test('a run that needs a new token ends when it is cancelled or its thread is deleted, and only an ended session signs the user out', async () => {
  const { addBrand, model, tokens, window } = await startHostWithModel({ workerPath })
  const brand = addBrand('A')
  const refreshes: { destroy(): void }[] = []
  vi.stubEnv('VELMORA_SERVICE_URL', await startPlatform((_, response) => refreshes.push(response)))
  tokens.clearAccessToken()
  tokens.setRefreshToken('refresh')

  const other = { threadId: 'other' }
  const cancelled = codeOf(brand.call('run.start', prompt))
  const deleted = codeOf(brand.call('run.start', prompt, other))
  await expect.poll(() => refreshes.length, { timeout: 30_000 }).toBe(1)
  await window.ask('agent-transport:cancel-run', { ...brand.worker, threadId: 'thread' })
  expect(await cancelled).toBe('aborted')
  await brand.call('thread.delete', {}, other)
  expect(await deleted).toBe('aborted')

  vi.stubEnv('VELMORA_SERVICE_URL', 'http://127.0.0.1:1')
  refreshes[0].destroy()
  expect(await codeOf(brand.call('run.start', prompt))).toBe('network_error')
  tokens.clearRefreshToken()
  expect(await codeOf(brand.call('run.start', prompt))).toBe('no_access_token')
  expect(model.requests).toEqual([])
})
