import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import { startTestService } from '../../service/testing'
import { TokenStore } from '../accounts/token-store'
import { log } from '../base/log'
import { BrandRepo } from '../db/brand-repo'
import type { Dependencies } from './agent-host'
import { buildWorker, isAlive, startTestHost } from './testing'

const workerPath = await buildWorker('main/agent-host/testing-worker.ts')
const start = (options?: Partial<Dependencies>) => startTestHost({ workerPath, ...options })
type Brand = ReturnType<ReturnType<typeof start>['addBrand']>

const processOf = async (brand: Brand) => (await brand.call('describe')).pid as number
const failureOf = (call: Promise<unknown>) => call.then(() => undefined).catch(error => error)
const chunk = (streamId: string) => ({ type: 'TransportStreamChunk', streamId, chunk: { type: 'event' } })
const runChanged = (threadId: string, runId: string, status: string) => ({
  type: 'AppEvent',
  event: { type: 'ThreadRunChanged', threadId, runId, status },
})

afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

describe('worker processes', () => {
  test('two first requests share one process, which gets its settings but no tracing variables', async () => {
    vi.stubEnv('LANGSMITH_TRACING', 'true')
    vi.stubEnv('LANGCHAIN_API_KEY', 'key')
    const logged = vi.spyOn(log, 'info')
    const { addBrand, userDataDir } = start()
    const brand = addBrand('A')
    const [first, second] = await Promise.all([brand.call('describe'), brand.call('describe')])

    expect(second.pid).toBe(first.pid)
    expect(Object.keys(first.env).filter(name => /^LANG(SMITH|CHAIN)_/.test(name))).toEqual([])
    expect(first.env).toMatchObject({
      VELMORA_PROJECT_ROOT: join(userDataDir, '.materials/brands', brand.brandId),
      VELMORA_STORE_DB_PATH: join(userDataDir, 'accounts/account/brands', brand.brandId, 'store.db'),
    })
    await expect.poll(() => logged.mock.calls.flat().join()).toContain('[Worker] [RuntimeWorker] Starting')
  })

  test('refuses bad identities', async () => {
    const { addBrand } = start()
    const brand = addBrand('A')
    for (const fields of [
      { brandId: 'x' },
      { brandId: 5 },
      { accountId: '' },
      { accountId: '..' },
      { accountId: 'a\\b' },
    ])
      await expect(brand.call('describe', null, fields)).rejects.toMatchObject({ code: 'validation' })
  })

  test('beyond the limit, the worker that has been idle longest makes room, but no busy one', async () => {
    vi.stubEnv('VELMORA_LLM_MAX_WORKERS', '3')
    const { addBrand, window } = start()
    const [asking, old, recent] = [addBrand('A'), addBrand('B'), addBrand('C')]
    await asking.call('post', [
      runChanged('thread', 'run', 'started'),
      runChanged('thread', 'run', 'interrupted'),
    ])
    const processes = [await processOf(recent), await processOf(old), await processOf(recent)]

    const running = addBrand('D')
    await running.call('post', [runChanged('thread', 'run', 'started')])
    await expect.poll(() => processes.map(isAlive)).toEqual([true, false, true])
    recent.call('hang').catch(() => {})
    await expect(processOf(old)).rejects.toMatchObject({ code: 'max_workers_reached' })

    await running.call('post', [runChanged('thread', 'run', 'completed')])
    await processOf(old)
    expect(window.heard('agent:app-event').at(-1)).toMatchObject({ type: 'RuntimeRestarted' })
  })

  test('an idle worker ends after some time, but none that asks the user something or has work', async () => {
    const { addBrand, window } = start({ keepIdleMs: 500 })
    const [idle, asking, busy] = [addBrand('A'), addBrand('B'), addBrand('C')]
    await asking.call('post', [
      runChanged('thread', 'run', 'started'),
      runChanged('thread', 'run', 'interrupted'),
    ])
    const processes = [await processOf(idle), await processOf(asking), await processOf(busy)]
    busy.call('hang').catch(() => {})
    await expect.poll(() => isAlive(processes[0]), { timeout: 5000 }).toBe(false)
    await delay(1000)
    expect(processes.map(isAlive)).toEqual([false, true, true])
    expect(await processOf(idle)).not.toBe(processes[0])
    expect(window.heard('agent:app-event').map(({ type }) => type)).not.toContain('RuntimeCrashed')
  })

  test('restarts a killed worker until the restarts are used up, and then on the next request', async () => {
    const { addBrand, pool, window } = start({ timing: { restartDelaysMs: [10, 20] } })
    const brand = addBrand('A')
    const { supervisor } = await pool.getOrCreateWorker(brand)
    const count = (type: string) =>
      window.heard('agent:app-event').filter(event => event.type === type).length
    const warned = vi.spyOn(log, 'warn')
    const countListeners = () => supervisor.eventNames().map(name => supervisor.listenerCount(name))
    const listeners = countListeners()
    for (const restarts of [1, 2]) {
      process.kill(supervisor.processId!, 'SIGKILL')
      await expect.poll(() => count('RuntimeRestarted')).toBe(restarts)
    }
    await expect.poll(countListeners).toEqual(listeners)
    process.kill(supervisor.processId!, 'SIGKILL')
    await expect.poll(() => count('RuntimeCrashed')).toBe(3)
    expect(warned.mock.calls.join().match(/restarting \S+ in \d+ms/g)).toEqual([
      'restarting (1/2) in 10ms',
      'restarting (2/2) in 20ms',
    ])
    expect((await pool.getOrCreateWorker(brand)).supervisor).not.toBe(supervisor)
    expect(count('RuntimeRestarted')).toBe(3)
  })

  test('a worker that no longer replies is replaced on request, and no other', async () => {
    const { addBrand, window } = start({ timing: { replyLimitMs: 1000, restartDelaysMs: [0] } })
    const [hung, healthy] = [addBrand('A'), addBrand('B')]
    const processes = [await processOf(hung), await processOf(healthy)]
    await hung.call('freeze')
    await delay(100)
    const waiting = failureOf(hung.call('describe'))
    for (const { worker } of [hung, healthy]) await window.ask('agent-transport:restart-if-broken', worker)
    expect(await waiting).toMatchObject({ code: 'worker_crashed' })
    expect(await processOf(hung)).not.toBe(processes[0])
    expect(await processOf(healthy)).toBe(processes[1])
  })

  test('an unhandled failure is reported once and ends the worker', async () => {
    const { addBrand, tracked } = start()
    const brand = addBrand('A')
    await expect(brand.call('missing')).rejects.toMatchObject({ code: 'handler_error' })
    await brand.call('crash')
    await expect
      .poll(() => tracked)
      .toMatchObject([
        { name: 'sys_worker_error', error_code: 'unhandledRejection', error_message: 'first' },
        { name: 'sys_process_crash', exit_code: 1 },
      ])
  })

  test.each([
    ['exit', 30_000, 'Runtime Worker 提前退出 (code=3, signal=null)'],
    ['hang', 300, 'Runtime Worker 启动超时 (300ms)'],
  ])('a first start that fails (%s) leaves no process behind', async (how, startTimeoutMs, message) => {
    vi.stubEnv('TEST_WORKER_START', how)
    const { addBrand, pool } = start({ timing: { startTimeoutMs, restartDelaysMs: [0] } })
    const brand = addBrand('A')
    const exits = vi.fn()
    pool.on('exit', exits)
    expect(await failureOf(processOf(brand))).toMatchObject({
      code: 'runtime_error',
      message: `Failed to start worker for brand ${brand.brandId}: ${message}`,
    })
    await expect.poll(() => exits.mock.calls.length).toBe(1)
  })

  test('a worker whose program is missing fails the request at once', async () => {
    const { addBrand } = start()
    const { execPath } = process
    process.execPath = `${workerPath}.missing`
    const failure = await failureOf(processOf(addBrand('A')))
    process.execPath = execPath
    expect(failure.message).toContain('提前退出')
  })

  test('a first start that hangs is begun anew on request, and whoever waits for it goes on', async () => {
    vi.stubEnv('TEST_WORKER_START', 'hang')
    const logged = vi.spyOn(log, 'info')
    const { addBrand, window } = start()
    const brand = addBrand('A')
    const waiting = processOf(brand)
    await expect.poll(() => logged.mock.calls.flat().join()).toContain('[Worker] [RuntimeWorker] Starting')
    vi.unstubAllEnvs()
    await window.ask('agent-transport:restart-if-broken', brand.worker)
    expect(isAlive(await waiting)).toBe(true)
  })

  test('a deleted or archived brand gets no worker and no folder', async () => {
    const { addBrand, db, userDataDir } = start()
    const [deleted, archived] = [addBrand('A'), addBrand('B')]
    new BrandRepo(db).delete(deleted.brandId)
    new BrandRepo(db).update(archived.brandId, { status: 'archived' })
    for (const brand of [deleted, archived])
      expect(await failureOf(processOf(brand))).toMatchObject({ code: 'not_found' })
    expect(existsSync(join(userDataDir, 'accounts'))).toBe(false)
  })

  test('a stop ends a start in progress, and a cancel fails the run that waits for it', async () => {
    vi.stubEnv('TEST_WORKER_START', 'hang')
    const { addBrand, pool, window } = start()
    const brand = addBrand('A')
    const [cancelled, other] = ['thread', 'other'].map(threadId =>
      failureOf(brand.call('run.start', {}, { threadId })),
    )
    await window.ask('agent-transport:cancel-run', { ...brand.worker, threadId: 'thread' })
    expect(await cancelled).toMatchObject({ code: 'aborted' })
    await pool.stopWorkersForBrand(brand.brandId)
    expect(await other).toMatchObject({ code: 'runtime_error' })
  })

  test('a worker that does not end when asked is killed before its successor starts', async () => {
    const { addBrand, pool, tracked, window } = start({ timing: { killAfterMs: 1500 } })
    const brand = addBrand('A')
    await brand.call('hangAtEnd')
    const old = await processOf(brand)
    void pool.stopWorkersForBrand(brand.brandId)
    const successor = await processOf(brand)
    expect([isAlive(old), tracked[0].name]).toEqual([false, 'sys_zombie_process_alert'])

    await pool.stopAll()
    expect(isAlive(successor)).toBe(false)
    await expect(processOf(brand)).rejects.toMatchObject({ code: 'runtime_not_ready' })
    expect(window.heard('agent:app-event').map(event => event.type)).not.toContain('RuntimeCrashed')
  })
})

describe('streams and events', () => {
  test('chunks reach only the window that opened the stream, until it closes it', async () => {
    const { addBrand, window, openWindow, tracked } = start()
    const brand = addBrand('A')
    const other = openWindow('other')
    const { streamId } = await window.ask('agent-transport:open-stream', brand.worker)
    const usage = { type: 'AppEvent', event: { type: 'TrackingTelemetry', eventName: 'agent_llm_call' } }
    await brand.call('post', [null, 5, { type: 'AppEvent' }, chunk(streamId), chunk('unknown'), usage])
    await window.ask('agent-transport:close-stream', { streamId })
    await brand.call('post', [chunk(streamId)])

    expect(window.heard('agent-transport:stream-chunk')).toEqual([chunk(streamId)])
    expect(other.events).toEqual([['agent:app-event', { type: 'RuntimeHealth', status: 'ready' }]])
    expect(tracked).toEqual([{ name: 'agent_llm_call' }])
  })

  test('a crash fails what that worker was doing, and its streams work again after the restart', async () => {
    const { addBrand, window } = start({ timing: { restartDelaysMs: [10] } })
    const brand = addBrand('A')
    const sameBrand = { accountId: 'another' }
    for (const threadId of ['running', 'ended'])
      await window.ask('agent-transport:open-stream', { ...brand.worker, threadId, streamId: threadId })
    await brand.call('post', [
      runChanged('running', 'old', 'started'),
      runChanged('running', 'new', 'started'),
      runChanged('running', 'old', 'completed'),
      runChanged('ended', 'one', 'started'),
      runChanged('ended', 'one', 'completed'),
    ])
    await brand.call('post', [runChanged('elsewhere', 'two', 'started')], sameBrand)
    const unaffected = vi.fn()
    brand.call('hang', null, sameBrand).catch(unaffected)
    const inFlight = failureOf(brand.call('hang'))
    const processId = await processOf(brand)
    window.events.length = 0

    process.kill(processId, 'SIGKILL')
    expect(await inFlight).toMatchObject({ code: 'worker_crashed' })
    await expect.poll(() => window.events.length).toBe(5)
    await brand.call('post', [chunk('running')])

    const data = { event: 'failed', error: 'AGENT_RUNTIME::AppError::TransportStreamClosed::Worker 进程崩溃' }
    const params = { namespace: [], timestamp: expect.any(Number), data }
    expect(window.events.map(([, value]) => value)).toEqual([
      runChanged('running', 'new', 'failed').event,
      { ...chunk('running'), chunk: { type: 'event', method: 'lifecycle', params } },
      { type: 'RuntimeCrashed', brandId: brand.brandId, error: 'Worker 进程崩溃' },
      { type: 'RuntimeHealth', status: 'ready' },
      { type: 'RuntimeRestarted', reason: 'worker_restarted', brandId: brand.brandId },
      chunk('running'),
    ])
    expect(unaffected).not.toHaveBeenCalled()
  })

  test('an installed application writes metrics only when they are switched on', async () => {
    const { addBrand, userDataDir } = start({ isPackaged: true })
    const brand = addBrand('A')
    const post = (attempt: number) => brand.call('post', [{ type: 'RuntimeMetrics', payload: { attempt } }])
    await post(1)
    vi.stubEnv('VELMORA_LLM_METRICS_ENABLED', 'true')
    await post(2)
    const [file] = readdirSync(join(userDataDir, 'metrics'))
    expect(readFileSync(join(userDataDir, 'metrics', file), 'utf8')).toMatch(
      /^\{"ts":"[^"]+Z","attempt":2\}\n$/,
    )
  })
})

describe('domain requests', () => {
  test('validates the payload, keeps a worker to its own brand and announces changed data', async () => {
    const pushBrands = vi.fn()
    const { addBrand, window } = start({
      pushBrands,
      domainHandlers: {
        syncDomainData: (payload, { brandId, triggerSource }) => ({
          data: { payload, brandId, triggerSource },
          syncDomains: ['brand_analysis_status'],
        }),
      },
    })
    const { call, brandId } = addBrand('A')
    const domain = 'brand_identity'
    const sync = (fields: object) => call('ask', ['syncDomainData', { domain, ...fields }])

    for (const method of ['nothing', 'constructor'])
      expect(await call('ask', [method, {}])).toEqual({
        code: 'internal',
        message: `未知的 domain 方法: ${method}`,
      })
    expect((await sync({ domain: 'x' })).message).toMatch(/^\[syncDomainData\] 参数校验失败: /)
    for (const fields of [{ brandId: 'other' }, { brandId, brand_id: 'other' }, { accountId: 'other' }])
      expect((await sync(fields)).code).toBe('validation')
    expect(pushBrands).not.toHaveBeenCalled()

    const scheduled = await sync({ brandId, extra: 1, triggerSource: 'cron_job' })
    expect(scheduled).toEqual({ payload: { domain }, brandId, triggerSource: 'cron_job' })
    const empty = await sync({ brandId: '', brand_id: brandId, triggerSource: 'CRON_JOB' })
    expect(empty).toMatchObject({ brandId: '', triggerSource: 'user_click' })
    expect(pushBrands).toHaveBeenCalledTimes(2)
    expect(window.heard('agent:app-event')).toContainEqual({
      type: 'DomainDataSynced',
      domain: 'brand_analysis_status',
    })
  })

  test('turns a failure into a message that the agent can act on', async () => {
    const cases: [Error, RegExp][] = [
      [new AppError('not_found', 'Element not found'), /^Element not found。恢复建议：元素未找到/],
      [Object.assign(new Error('ref=3'), { code: 'browser_closed' }), /^ref=3。恢复建议：浏览器已被关闭/],
      [new Error('浏览器未打开'), /恢复建议：请先使用 browser_navigate/],
      [new Error('SQLITE_CONSTRAINT: brands.name'), /^系统内部错误，请联系平台反馈问题$/],
      [new Error('plain'), /^plain$/],
    ]
    const { addBrand } = start({
      domainHandlers: {
        browserClick: ({ ref }) => Promise.reject(cases[Number(ref)][0]),
        browserScreenshot: () => ({ data: 1n }),
      },
    })
    const { call, brandId } = addBrand('A')
    for (const [ref, [, message]] of cases.entries())
      expect(await call('ask', ['browserClick', { brandId, ref: `${ref}` }])).toEqual({
        code: 'internal',
        message: expect.stringMatching(message),
      })
    expect((await call('ask', ['browserScreenshot', {}])).message).toMatch(/BigInt/)
  })

  test("a cancel, a timeout and the worker's exit each abort their own requests", async () => {
    const signals = new Map<string, AbortSignal>()
    const { addBrand, window } = start({
      domainHandlers: {
        browserTakeover: ({ reason }, { signal }) => {
          signals.set(reason, signal)
          return new Promise(resolve => signal.addEventListener('abort', () => resolve({ data: 'partial' })))
        },
        browserScreenshot: () => new Promise(() => {}),
      },
    })
    const brand = addBrand('A')
    const ask = (reason: string, options: object) =>
      brand.call('ask', ['browserTakeover', { brandId: brand.brandId, reason }, options])
    const [cancelled, other] = ['cancelled', 'other'].map(threadId => ask(threadId, { threadId }))

    expect(await ask('slow', { timeoutMs: 10, graceAfterTimeoutMs: 30_000 })).toBe('partial')
    expect((await brand.call('ask', ['browserScreenshot', {}, { timeoutMs: 10 }])).code).toBe('timeout')
    await window.ask('agent-transport:cancel-run', { ...brand.worker, threadId: 'cancelled' })
    expect((await cancelled).code).toBe('aborted')
    expect([signals.get('cancelled')!.aborted, signals.get('other')!.aborted]).toEqual([true, false])

    process.kill(await processOf(brand), 'SIGKILL')
    await failureOf(other)
    expect(signals.get('other')!.aborted).toBe(true)
  })

  test.each([
    ['LLMToken', 'GLOBAL_CONCURRENCY', 'SubAgentSlot'],
    ['SubAgentSlot', 'SUB_AGENT_CONCURRENCY', 'LLMToken'],
  ])(
    'a %s beyond the limit waits until a holder gives one back or its worker dies',
    async (kind, limit, other) => {
      vi.stubEnv(`VELMORA_LLM_${limit}`, '2')
      const { addBrand } = start()
      const [a, b] = [addBrand('A'), addBrand('B')]
      const ask = ({ call, worker }: Brand, method: string, requestId: string, timeoutMs = 30_000) =>
        call('ask', [`concurrency:${method}`, { ...worker, requestId, timeoutMs }])

      expect(await ask(a, `acquire${kind}`, '1')).toEqual({ ok: true, activeCount: 1, pendingCount: 0 })
      await ask(b, `acquire${kind}`, '1')
      const [third, fourth] = ['3', '4'].map(id => ask(b, `acquire${kind}`, id))
      const refused = await ask(b, `acquire${kind}`, '5', 0)
      expect(refused).toEqual({ ok: false, error: 'acquire_timeout', activeCount: 2, pendingCount: 2 })
      expect((await ask(b, `acquire${other}`, '1')).ok).toBe(true)

      process.kill(await processOf(a), 'SIGKILL')
      expect(await third).toEqual({ ok: true, activeCount: 2, pendingCount: 1 })
      await ask(b, `release${kind}`, '1')
      expect(await fourth).toEqual({ ok: true, activeCount: 2, pendingCount: 0 })
    },
  )
})

test("refreshes only the worker's own token, and tells an unreachable service from an ended session", async () => {
  const service = await startTestService()
  vi.stubEnv('VELMORA_SERVICE_URL', service.url)
  const { addBrand, userDataDir } = start()
  const [own, other] = await Promise.all(
    ['own', 'other'].map(async name => {
      const store = new TokenStore(userDataDir, name)
      mkdirSync(join(userDataDir, 'accounts', name), { recursive: true })
      store.setRefreshToken((await service.signUp(name)).refresh_token)
      return store
    }),
  )
  const { call } = addBrand('A', 'own')
  expect([await call('refresh', 'other'), null]).toEqual([own.getAccessToken(), other.getAccessToken()])

  vi.stubEnv('VELMORA_SERVICE_URL', 'http://127.0.0.1:1')
  expect((await call('refresh')).code).toBe('network_error')
  vi.stubEnv('VELMORA_SERVICE_URL', service.url)
  own.setRefreshToken('revoked')
  expect(await call('refresh')).toEqual({ code: 'timeout', message: 'Token refresh failed in main process' })
})
