import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { RUN_PAUSE_HEADER } from '../../../common/retry-delay'
import type { Turn } from '../../../service/testing-model'
import { ChatIndexRepo } from '../../accounts/chat-index'
import { BrandRepo } from '../../db/brand-repo'
import { CronTaskRepo } from '../../db/cron-task-repo'
import { PlatformRepo } from '../../db/platform-repo'
import { buildWorker, startHostWithModel } from '../testing'

const workerPath = await buildWorker('worker/start.ts')
const endless = { text: '正在检查', holdUntil: new Promise(() => {}) }
const slow = { timeout: 30_000 }

async function setUp(...script: Turn[]) {
  const domainHandlers = { browserNavigate: () => ({ data: {} }) }
  const host = await startHostWithModel({ workerPath, domainHandlers }, script)
  const { db, window, scheduledRuns, userDataDir } = host
  const chats = () => new ChatIndexRepo(userDataDir, 'account').load()
  const titleOf = (threadId: string) => chats().find(chat => chat.threadId === threadId)?.title
  const phases = () =>
    window.heard('cron:runPhaseChanged').map(({ threadId, phase }) => `${titleOf(threadId)} ${phase}`)

  const addTask = (name: string, { brandId }: { brandId: string }, timeout_minutes = 30) =>
    new CronTaskRepo(db).create({
      brandId,
      name,
      prompt: `请${name}`,
      task_type: 'prompt',
      cron_expression: '* * * * *',
      timeout_minutes,
    }).id

  /** Fires a new task and returns once its run is waiting for its turn. */
  async function fire(...task: Parameters<typeof addTask>) {
    const outcome = scheduledRuns.executor.executeTask(addTask(...task))
    await expect.poll(phases, slow).toContain(`${task[0]} queuing`)
    return { outcome, threadId: chats()[0].threadId }
  }
  const untilAsked = (count: number) => expect.poll(() => host.model.requests.length, slow).toBe(count)
  return { ...host, chats, phases, addTask, fire, untilAsked }
}

test('runs take turns in the order of their arrival, and a failed run is not recorded as completed', async () => {
  vi.stubEnv('VELMORA_LLM_MAX_WORKERS', '2')
  let finish = () => {}
  const held = { text: '好', holdUntil: new Promise<void>(resolve => (finish = resolve)) }
  const { addBrand, fire, untilAsked, phases, window, chats, model } = await setUp(
    held,
    { status: 400 },
    '好',
  )
  const [a, b] = [addBrand('甲'), addBrand('乙')]
  const runs = [await fire('first', a)]
  await untilAsked(1)
  runs.push(await fire('second', b), await fire('third', a))
  expect(await window.ask('cron:getRunPhase', runs[1])).toEqual({ phase: 'queuing' })
  // Only the first run occupies one of the two workers.
  await addBrand('丙').call('state.get')

  finish()
  expect(await Promise.all(runs.map(run => run.outcome))).toEqual([
    { status: 'completed' },
    { status: 'failed', error: 'Agent 执行失败' },
    { status: 'completed' },
  ])
  expect(phases().join()).toBe(
    'first queuing,first running,second queuing,third queuing,first finished,second running,second finished,third running,third finished',
  )
  expect(chats().at(-1)).toMatchObject({ title: 'first', source: 'cron', brandId: a.brandId })
  expect(chats().map(({ runError }) => runError)).toEqual([
    undefined,
    expect.stringMatching(/^AGENT_RUNTIME.*::BadRequestError::/),
    undefined,
  ])
  expect(JSON.stringify(model.requests[0].body.messages)).toContain('请first')
  expect(await window.ask('cron:getRunPhase', runs[0])).toEqual({ phase: 'not_found' })
})

test('a run has the page to itself from its first call that needs it, after the chat that is using it', async () => {
  const finish: (() => void)[] = []
  const held = () => ({ text: '好', holdUntil: new Promise<void>(resolve => finish.push(resolve)) })
  const navigation = { toolCalls: [{ name: 'browser_navigate', args: { url: 'https://a.test' } }] }
  const { addBrand, fire, untilAsked, pageGate, window, banners } = await setUp(held(), navigation, held())
  const { outcome } = await fire('run', addBrand('甲'))
  await untilAsked(1)
  await addBrand('乙').call('run.start', { input: { messages: [{ type: 'human', content: '打开网页' }] } })
  await untilAsked(3)
  expect(await window.ask('browser:getOccupancy')).toBeNull()

  const used = vi.fn(async () => {})
  const use = pageGate.hold(used, { triggerSource: 'cron_job' })
  await sleep(1500)
  expect(used).not.toHaveBeenCalled()
  finish[1]()
  await sleep(1500)
  expect(used).not.toHaveBeenCalled()
  const now = performance.now.bind(performance)
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + 120_000)
  await use
  clock.mockRestore()
  expect(await window.ask('browser:getOccupancy')).toMatchObject({ brandName: '甲' })
  await expect(pageGate.hold(used)).rejects.toMatchObject({ code: 'browser_busy' })
  finish[0]()
  await outcome
  await pageGate.hold(used)
  expect(banners).toEqual(['甲', null])
  expect(window.heard('browser:occupancyChanged').map(owner => owner?.brandName ?? null)).toEqual(banners)
})

test('a chat that was refused the page keeps no later run from it', async () => {
  const finish: (() => void)[] = []
  const held = () => ({ text: '好', holdUntil: new Promise<void>(resolve => finish.push(resolve)) })
  const navigation = { toolCalls: [{ name: 'browser_navigate', args: { url: 'https://a.test' } }] }
  const { addBrand, fire, untilAsked, pageGate } = await setUp(held(), navigation, '页面被占用', held())
  const brand = addBrand('甲')
  const first = await fire('first', brand)
  await untilAsked(1)
  const used = vi.fn(async () => {})
  await pageGate.hold(used, { triggerSource: 'cron_job' })
  await addBrand('乙').call('run.start', { input: { messages: [{ type: 'human', content: '打开网页' }] } })
  await untilAsked(3)
  finish[0]()
  await first.outcome

  const second = await fire('second', brand)
  await untilAsked(4)
  void pageGate.hold(used, { triggerSource: 'cron_job' })
  await expect.poll(() => used.mock.calls.length).toBe(2)
  finish[1]()
  await second.outcome
})

test('a waiting run says why it never began', async () => {
  const { addBrand, fire, untilAsked, db, window, chats, scheduledRuns, pool } = await setUp(endless, endless)
  const brand = addBrand('甲')
  const runs = [await fire('first', brand), await fire('paused', brand)]
  await untilAsked(1)
  db.exec("UPDATE cron_tasks SET status = 'paused' WHERE name = 'paused'")
  runs.push(await fire('second', brand), await fire('last', brand))
  await window.ask('cron:stopRun', runs[0])
  await untilAsked(2)
  scheduledRuns.stop()
  await pool.stopAll()
  await Promise.all(runs.map(({ outcome }) => outcome))
  expect(chats().map(({ title, runError }) => `${title} ${runError?.split('::')[2]}`)).toEqual([
    'last app_closed',
    'second worker_stopped',
    'paused task_skipped',
    'first aborted',
  ])
})

test("the first key ends the practice brand's default tasks, but no others", async () => {
  const { db, addBrand, addTask, scheduledRuns } = await setUp('好', '好', '好')
  new PlatformRepo(db).upsertManifestPlatforms([
    { code: 'practice', execution_mode: 'browser', is_active: false },
  ])
  const outcomes = ['禾烛', '栗野'].flatMap(name => {
    const brand = addBrand(name)
    return [true, false].map(async is_default => {
      const id = addTask(name, brand)
      db.prepare('UPDATE cron_tasks SET is_default = ? WHERE id = ?').run(Number(is_default), id)
      return (await scheduledRuns.executor.executeTask(id)).status
    })
  })
  expect(await Promise.all(outcomes)).toEqual(['failed', 'completed', 'completed', 'completed'])
})

test('a run does not cut off the answer to a user who wrote in its conversation while it was queued', async () => {
  const finish: (() => void)[] = []
  const held = (text: string) => ({ text, holdUntil: new Promise<void>(resolve => finish.push(resolve)) })
  const { addBrand, fire, untilAsked, model, phases } = await setUp(held('先'), held('答复'), '诊断')
  const brand = addBrand('甲')
  await fire('first', brand)
  await untilAsked(1)
  const { outcome, threadId } = await fire('second', brand)
  const input = { messages: [{ type: 'human', content: '在吗' }] }
  await brand.call('run.start', { input }, { threadId })
  await untilAsked(2)

  finish[0]()
  await expect.poll(phases).toContain('second running')
  await sleep(300)
  expect(model.requests).toHaveLength(2)
  finish[1]()
  expect(await outcome).toEqual({ status: 'completed' })
  expect(JSON.stringify(model.requests[2].body.messages)).toMatch(/在吗.*答复.*请second/)
})

test('a run whose time is up does not end the answer to a user who wrote in its conversation', async () => {
  const { addBrand, fire, untilAsked, phases, window } = await setUp(endless, endless)
  const brand = addBrand('甲')
  const first = await fire('first', brand)
  await untilAsked(1)
  const { outcome, threadId } = await fire('second', brand, 0.1)
  await brand.call('run.start', { input: { messages: [{ type: 'human', content: '在吗' }] } }, { threadId })
  await untilAsked(2)
  await window.ask('cron:stopRun', first)
  await expect.poll(phases).toContain('second running')
  expect(await outcome).toEqual({ status: 'timeout', error: '执行超时（0.1分钟）' })
  expect(await brand.call('state.get', {}, { threadId })).toMatchObject({ isRunning: true })
})

test("stopping or deleting a run, or its worker's death, lets the next run begin", async () => {
  const { addBrand, fire, phases, window, model, untilAsked, pool, chats } = await setUp(
    endless,
    endless,
    '好',
  )
  const a = addBrand('甲')
  const running = await fire('running', a)
  const [waiting, deleted] = [await fire('waiting', a), await fire('deleted', a)]
  const [killed, last] = [await fire('killed', a), await fire('last', a)]
  await untilAsked(1)

  expect(await window.ask('cron:stopRun', waiting)).toEqual({ success: true, phase: 'queuing' })
  await a.call('thread.delete', {}, { threadId: deleted.threadId })
  expect(await window.ask('cron:stopRun', running)).toEqual({ success: true, phase: 'running' })
  await model.requests[0].closed
  await untilAsked(2)
  process.kill((await pool.getOrCreateWorker(a)).supervisor.processId!, 'SIGKILL')

  expect(await last.outcome).toEqual({ status: 'completed' })
  for (const { outcome } of [running, waiting, deleted])
    expect(await outcome).toEqual({ status: 'failed', error: '任务被用户停止' })
  expect(await killed.outcome).toEqual({ status: 'failed', error: 'Worker 进程崩溃' })
  const codes = new Map(chats().map(({ title, runError }) => [title, runError?.split('::')[2]]))
  expect(Object.fromEntries(codes)).toEqual({
    running: 'aborted',
    waiting: 'aborted',
    deleted: 'aborted',
    killed: 'worker_crashed',
    last: undefined,
  })
  expect(phases().slice(6).join()).toBe(
    'waiting aborted,deleted aborted,running aborted,killed running,killed aborted,last running,last finished',
  )
  expect(model.requests).toHaveLength(3)
  expect(await window.ask('cron:stopRun', last)).toEqual({ success: false, reason: 'not_found' })
})

test('a run whose time is up has stopped before the next one begins, whose own time begins then', async () => {
  const { addBrand, fire, window, model } = await setUp(endless, '好')
  const brand = addBrand('甲')
  const slowRun = await fire('slow', brand, 0.15)
  const next = await fire('next', brand, 0.1)

  expect(await slowRun.outcome).toEqual({ status: 'timeout', error: '执行超时（0.15分钟）' })
  await model.requests[0].closed
  expect(await next.outcome).toEqual({ status: 'completed' })
  const position = (threadId: string, step: string) =>
    window.events.findIndex(
      ([, event]) => event?.threadId === threadId && (event.status ?? event.phase) === step,
    )
  expect(position(slowRun.threadId, 'completed')).toBeGreaterThan(0)
  expect(position(slowRun.threadId, 'completed')).toBeLessThan(position(next.threadId, 'running'))
})

test('a run waits for its model for as long as the service asks, which does not count as its own time', async () => {
  vi.stubEnv('VELMORA_LLM_MAX_RETRY_ATTEMPTS', '1')
  const unreachable = { status: 502, code: 'LLM_UNREACHABLE', headers: { [RUN_PAUSE_HEADER]: '4' } }
  const { addBrand, fire } = await setUp(unreachable, unreachable, '好')
  const { outcome } = await fire('run', addBrand('甲'), 0.1)
  expect(await outcome).toEqual({ status: 'completed' })
})

test('a run that begins before the network is back, as after a night, waits for it', async () => {
  const { addBrand, addTask, scheduledRuns, tokens } = await setUp('好')
  const access_token = tokens.getAccessToken()
  tokens.clearAccessToken()
  tokens.setRefreshToken('refresh')
  const offline = () => Promise.reject(new TypeError('fetch failed'))
  const requests = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation(async () => Response.json({ data: { access_token } }))
  requests.mockImplementationOnce(offline).mockImplementationOnce(offline)
  expect(await scheduledRuns.executor.executeTask(addTask('task', addBrand('甲')))).toEqual({
    status: 'completed',
  })
  requests.mockRestore()
})

test('a skipped or signed-out run counts as failed', async () => {
  const { addBrand, addTask, scheduledRuns, db, tokens, chats } = await setUp()
  const execute = (id: string) => scheduledRuns.executor.executeTask(id)
  const archived = addBrand('甲')
  new BrandRepo(db).update(archived.brandId, { status: 'archived' })
  for (const id of ['missing', addTask('skipped', archived)])
    expect((await execute(id)).status).toBe('failed')

  tokens.clearAccessToken()
  expect(await execute(addTask('task', addBrand('乙')))).toEqual({
    status: 'failed',
    error: '会话过期，请重新登录',
  })
  expect(chats()).toEqual([])
})
