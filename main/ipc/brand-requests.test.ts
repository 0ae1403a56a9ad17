import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import type { TaskScheduler } from '../agent-host/scheduled-tasks'
import { createBrands } from '../brands/create-brands'
import { insertBrand, openTestDatabase } from '../db/testing'
import { registerBrandRequests } from './brand-requests'
import { registerDialogSelectedPath } from './dialog-files'
import { createTestApplication } from './testing'

const NOBODY = '6b8f0c1e-1111-4222-8333-444455556666'

let ask: ReturnType<typeof createTestApplication>['ask']
let userDataDir: string
let runningScheduler: TaskScheduler | undefined
let db: ReturnType<typeof openTestDatabase>
let jobs: Map<string, string>
let started: string[]
let events: string[]

const scheduler: TaskScheduler = {
  startTask({ id, cron_expression }) {
    jobs.set(id, cron_expression)
    started.push(cron_expression)
  },
  stopTask: id => void jobs.delete(id),
  getScheduledTasks: () => [...jobs].map(([taskId, cronExpression]) => ({ taskId, cronExpression })),
}

let importFile: (brandId: string) => Promise<unknown>

beforeEach(() => {
  importFile = async () => {}
  jobs = new Map()
  started = []
  events = []
  db = openTestDatabase()
  insertBrand(db, '__system__')
  const { application, ...test } = createTestApplication()
  ask = test.ask
  userDataDir = temporaryFolder()
  runningScheduler = scheduler
  const services = createBrands({
    db,
    userDataDir,
    getScheduler: () => runningScheduler,
    stopWorkers: async () => void events.push('workers stopped'),
    importFile: brandId => importFile(brandId),
  })
  registerBrandRequests(application.ipc, db, services)
})

const create = async (fields: object) => (await ask('brands:create', fields)).data
const failure = async (channel: string, value: unknown) => {
  const { error } = await ask(channel, value)
  return error && `${error.code} ${error.message}`
}

test('a brand whose folders cannot be created leaves nothing behind, and its name stays free', async () => {
  const materials = join(userDataDir, '.materials')
  writeFileSync(materials, '')
  expect(await failure('brands:create', { name: '栗野露营' })).toBe('internal Failed to seed brand dirs')
  expect([(await ask('brands:list')).data, jobs.size]).toEqual([[], 0])
  rmSync(materials)
  expect(await create({ name: '栗野露营' })).toMatchObject({ name: '栗野露营' })
})

test('a brand that is deleted while its files come in is returned as deleted', async () => {
  const path = join(userDataDir, 'a.md')
  writeFileSync(path, '文字')
  registerDialogSelectedPath(path)
  importFile = id => ask('brands:update', { id, data: { status: 'archived' } })
  expect(await create({ name: '栗野', material: { filePaths: [path] } })).toMatchObject({
    status: 'archived',
  })
})

test('a new brand tracks no platforms, and its active tasks are scheduled immediately', async () => {
  const id = NOBODY
  const material = { filePaths: [] }
  expect(await create({ id, name: 'Water', source: 'server_claim', material })).toMatchObject({
    id,
    name: 'Water',
    enabled_platforms: [],
    website_urls: [],
    workflow_status: 'init',
  })
  expect(started).toEqual(['30 10 * * 1,3,5', '0 14 * * 1'])
  expect((await ask('cron:seedDefaults', { brandId: id })).data).toEqual([])
  expect(await failure('brands:create', { name: 'water' })).toBe('constraint 品牌名称已存在')
  const setup = async () => (await ask('brands:getSetup', { brandId: id })).data
  expect(await setup()).toMatchObject({ isImporting: false })
  const draft = join(userDataDir, `accounts/a/unsent-input/${id}.draft-message.json`)
  mkdirSync(dirname(draft), { recursive: true })
  writeFileSync(draft, '"草稿"')
  await ask('brands:update', { id, data: { status: 'archived' } })
  expect([(await ask('brands:list')).data, await setup(), existsSync(draft)]).toEqual([[], null, false])
  expect(events).toEqual(['workers stopped'])
  for (let i = 4; i < 10; i++) await create({ name: `${i}` })
  expect(await failure('brands:create', { name: 'one more' })).toBe(
    'validation Rate limit exceeded for brands:create',
  )
})

test('deleting a brand that no longer exists still removes its folders', async () => {
  const folders = ['.materials', 'accounts/a'].map(path => join(userDataDir, path, 'brands', NOBODY))
  for (const folder of folders) mkdirSync(join(folder, 'x'), { recursive: true })
  expect(await failure('brands:delete', { id: `${NOBODY} ` })).toBe('validation Invalid brand ID format')
  expect(folders.map(existsSync)).toEqual([true, true])
  expect(await failure('brands:delete', { id: NOBODY })).toMatch(/^not_found/)
  expect(folders.map(existsSync)).toEqual([false, false])
  expect(events).toEqual(['workers stopped'])
})

test('the scheduler follows every change of a task', async () => {
  const brandId = insertBrand(db, NOBODY)
  const task = { brandId, name: '早报', prompt: '写早报', cron_expression: '0 8 * * *' }
  const { id } = (await ask('cron:create', task)).data
  const steps: [data: object, job: string | undefined, starts: number][] = [
    [{ timeout_minutes: 5 }, '0 8 * * *', 1],
    [{ cron_expression: '0 9 * * *' }, '0 9 * * *', 2],
    [{ status: 'paused' }, undefined, 2],
    [{ cron_expression: '0 10 * * *' }, undefined, 2],
    [{ status: 'active' }, '0 10 * * *', 3],
  ]
  for (const [data, job, starts] of steps) {
    await ask('cron:update', { id, data })
    expect([jobs.get(id), started.length], JSON.stringify(data)).toEqual([job, starts])
  }
  for (const expression of ['* * * *', '@daily', '61 * * * *', '0 0 8 * * *']) {
    const refusal = { code: 'validation', message: '无效的 cron 表达式', details: { expression } }
    expect((await ask('cron:create', { ...task, cron_expression: expression })).error).toEqual(refusal)
    expect((await ask('cron:update', { id, data: { cron_expression: expression } })).error).toEqual(refusal)
  }
  expect((await ask('cron:stopAllForBrand', { brandId })).data).toEqual({ stopped: 1 })
  expect(jobs.size).toBe(0)

  await ask('cron:update', { id, data: { status: 'active' } })
  runningScheduler = undefined
  await ask('cron:delete', { id })
  expect((await ask('cron:list', { brandId })).data).toEqual([])
})

test('a question is removed only by its own brand', async () => {
  const [brand_id, other] = [insertBrand(db, NOBODY), insertBrand(db, NOBODY.replace('6', '7'))]
  await ask('questions:sync', { brand_id, items: [{ question_content: '哪个牌子好？' }] })
  const list = async () => (await ask('questions:list', { brandId: brand_id })).data.brandQuestions
  const [{ id: questionId }] = await list()
  expect(await failure('questions:remove', { brandId: other, questionId })).toBe(
    'forbidden Question does not belong to this brand',
  )
  expect(await list()).toHaveLength(1)
  expect((await ask('questions:remove', { brandId: brand_id, questionId })).data).toEqual({ success: true })
  expect(await list()).toEqual([])
})

test('a deleted brand leaves no job scheduled', async () => {
  const id = insertBrand(db, NOBODY)
  await ask('cron:create', { brandId: id, name: 'Daily', cron_expression: '0 9 * * *' })
  expect(jobs.size).toBe(1)
  await ask('brands:delete', { id })
  expect(jobs.size).toBe(0)
})

test.each([
  ['products', { name: '壶' }, { features: ['轻'] }],
  ['competitors', { name: '山泉' }, { strengths: ['快'] }],
  ['opportunities', { type: 'risk', title: '差评增多' }, { status: 'dismissed' }],
])("a brand's %s are created, listed, changed and deleted", async (area, fields, changes) => {
  const [brandId, other] = [insertBrand(db, NOBODY), insertBrand(db, NOBODY.replace('6', '7'))]
  const isFlat = area === 'opportunities'
  const add = async (brandId: string) =>
    (await ask(`${area}:create`, isFlat ? { brand_id: brandId, ...fields } : { brandId, data: fields })).data
  const list = async (brandId: string) =>
    (await ask(isFlat ? 'opportunities:listByBrand' : `${area}:list`, { brandId })).data
  const [mine, theirs] = [await add(brandId), await add(other)]
  expect(mine).toMatchObject({ brand_id: brandId, ...fields })
  expect([await list(brandId), await list(other)]).toEqual([[mine], [theirs]])

  const changed = (await ask(`${area}:update`, { id: mine.id, data: changes })).data
  expect(changed).toEqual({ ...mine, ...changes, updated_at: expect.any(String) })
  expect(await list(brandId)).toEqual([changed])
  expect(await ask(`${area}:delete`, { id: mine.id })).toEqual({})
  expect([await list(brandId), await list(other)]).toEqual([[], [theirs]])
})
