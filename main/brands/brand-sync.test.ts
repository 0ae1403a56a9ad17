import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { RunningService } from '../../service'
import type { Fault } from '../../service/http/misbehaviour'
import { callApi, startTestService, temporaryFolder } from '../../service/testing'
import { setActiveAccountId } from '../accounts/active-account'
import { TokenStore } from '../accounts/token-store'
import { BrandRepo } from '../db/brand-repo'
import { insertBrand, openTestDatabase } from '../db/testing'
import { seedBrandDirs } from '../materials/folders'
import { BrandSyncService, isSchemaValidationError } from './brand-sync'

const SYNC = 'POST /api/v1/brands/sync'
const BAD_SHAPE = { status: 400, body: '{"detail":[{"loc":["brands",0,"analysis_status"]}]}' }

describe('pushing the brand list', () => {
  let service: RunningService
  let token: string
  let sync: BrandSyncService
  let brands: BrandRepo
  let pushes: number
  let folder: string

  async function signIn(name: string) {
    const { accountId, access_token } = await service.signUp(name)
    setActiveAccountId(folder, accountId)
    new TokenStore(folder, accountId).setAccessToken(access_token)
    return access_token
  }

  beforeEach(async () => {
    pushes = 0
    service = await startTestService({
      onRequest: ({ method, path }) => {
        if (`${method} ${path}` === SYNC) pushes++
      },
    })
    vi.stubEnv('VELMORA_SERVICE_URL', service.url)
    folder = temporaryFolder()
    token = await signIn('owner')

    const db = openTestDatabase()
    insertBrand(db, '__system__', '系统')
    brands = new BrandRepo(db)
    sync = new BrandSyncService(db, undefined, folder)
  })
  afterEach(() => vi.unstubAllEnvs())

  const listed = async () => (await callApi(service, 'v1/brands', { token })).data.items

  test('sends the whole list, once for all concurrent callers', async () => {
    const old = brands.create({ name: '旧', status: 'archived' })
    const recent = brands.create({
      name: '新',
      website_urls: ['https://a.cn', 'https://b.cn'],
      workflow_status: 'analyzing',
    })
    expect(await Promise.all([sync.syncAll(), sync.syncAll(), sync.syncAll()])).toEqual([true, true, true])
    expect(pushes).toBe(1)
    expect(await listed()).toEqual([
      {
        brand_id: recent.id,
        brand_name: '新',
        status: 'active',
        website_url: 'https://a.cn',
        analysis_status: 'analyzing',
      },
      {
        brand_id: old.id,
        brand_name: '旧',
        status: 'archived',
        website_url: null,
        analysis_status: 'init',
      },
    ])

    brands.delete(old.id)
    brands.delete(recent.id)
    expect(await sync.syncAll()).toBe(true)
    expect(await listed()).toEqual([])
  })

  test('sends changes made during a push afterwards', async () => {
    brands.create({ name: '先' })
    const push = sync.syncAll()
    brands.create({ name: '后' })
    expect(await Promise.all([push, sync.syncAll()])).toEqual([true, true])
    expect(pushes).toBe(2)
    expect(await listed()).toHaveLength(2)
  })

  test('sends a rename before the next run, and nothing while the service has the present list', async () => {
    const { id } = brands.create({ name: '旧' })
    service.misbehave(SYNC, { status: 500, times: 2 })
    expect(await sync.syncAll()).toBe(false)
    for (const [name, total] of [
      ['旧', 3],
      ['旧', 3],
      ['新', 4],
    ] as const) {
      brands.update(id, { name })
      sync.syncChanges()
      await expect.poll(listed).toMatchObject([{ brand_name: name }])
      expect(pushes).toBe(total)
    }
  })

  test('sends the list to another account before its first run', async () => {
    brands.create({ name: '品牌' })
    await sync.syncAll()
    token = await signIn('second')
    expect(await listed()).toEqual([])
    sync.syncChanges()
    await expect.poll(listed).toMatchObject([{ brand_name: '品牌' }])
  })

  test('brings back the brands that a restored database lacks, before the service forgets them', async () => {
    const replaced = brands.create({ name: '品牌' })
    const backup = openTestDatabase()
    new BrandRepo(backup).create(replaced, { id: replaced.id })
    brands.update(replaced.id, { name: '品牌-archived-1', status: 'archived' })
    const recent = brands.create({ name: '品牌', website_urls: ['https://a.cn'] })
    for (const { id } of [replaced, recent]) seedBrandDirs(folder, id)
    await sync.syncAll()

    const restored = new BrandSyncService(backup, undefined, folder)
    service.misbehave('GET /api/v1/brands', { status: 500, times: 2 })
    expect(await restored.syncAll()).toBe(false)
    expect(await restored.syncAll()).toBe(true)
    const names = new BrandRepo(backup).list().map(({ id, name, status }) => ({ id, name, status }))
    expect(names).toEqual([
      { id: recent.id, name: '品牌', status: 'active' },
      { id: replaced.id, name: '品牌-archived-1', status: 'archived' },
    ])
    expect(await listed()).toHaveLength(2)
  })

  test.each<[string, Fault, { requests: number; analysis_status?: string | null }]>([
    ['one failure', { status: 500, times: 1 }, { requests: 2, analysis_status: 'init' }],
    ['a shape that it refuses', { ...BAD_SHAPE, times: 1 }, { requests: 2, analysis_status: null }],
    ['refusing also the smaller one', { ...BAD_SHAPE, times: 3 }, { requests: 4, analysis_status: null }],
    ['refusing every shape', { status: 422 }, { requests: 4 }],
    ['refusing for another reason', { status: 400, body: '{"detail":"no"}' }, { requests: 2 }],
  ])("the service's brand list after %s", async (_, fault, { requests, analysis_status }) => {
    brands.create({ name: '品牌' })
    service.misbehave(SYNC, fault)
    expect(await sync.syncAll()).toBe(analysis_status !== undefined)
    expect(pushes).toBe(requests)
    expect(await listed()).toMatchObject(analysis_status === undefined ? [] : [{ analysis_status }])
  })

  test('does not throw when nobody is signed in or the service is unreachable', async () => {
    for (const account of [null, 'one whose tokens are gone']) {
      const nobody = new BrandSyncService(openTestDatabase(), () => account, temporaryFolder())
      expect(await nobody.syncAll()).toBe(false)
    }
    expect(pushes).toBe(0)
    await service.stop()
    expect(await sync.syncAll()).toBe(false)
  })

  test('gives up on a service that does not reply, so that the next push can follow', async () => {
    let passTimeLimit = () => {}
    const limits = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => {
      const limit = new AbortController()
      passTimeLimit = () => limit.abort()
      return limit.signal
    })
    onTestFinished(() => limits.mockRestore())
    brands.create({ name: '品牌' })
    service.misbehave(SYNC, { delayMs: 5000, times: 2 })
    const push = sync.syncAll()
    for (const attempt of [1, 2]) {
      await expect.poll(() => pushes).toBe(attempt)
      passTimeLimit()
    }
    expect(await push).toBe(false)
    expect(await sync.syncAll()).toBe(true)
  })
})

test.each([
  [422, '', true],
  [400, '{"detail":[]}', true],
  [400, 'null', false],
  [400, 'no json', false],
  [500, '{"detail":[]}', false],
])('status %i with %j is a schema error: %s', (status, text, refused) => {
  expect(isSchemaValidationError(status, text)).toBe(refused)
})
