import { afterEach, expect, test, vi } from 'vitest'
import { AI_PLATFORMS } from '../../common/ai-platforms'
import { TokenStore } from '../accounts/token-store'
import { BrandRepo } from '../db/brand-repo'
import { insertBrand } from '../db/testing'
import { WorkflowRepo, workflowRowToDefinition } from '../db/workflow-repo'
import type { DeliveredPlatform } from './manifest'
import { openSearches, signIn } from './testing-searches'

afterEach(() => {
  vi.useRealTimers()
})

const MANIFEST = 'GET /api/v1/ai-platforms/manifest'
const platform = (
  revision: number | undefined,
  fields: Partial<DeliveredPlatform> = {},
): DeliveredPlatform => ({
  code: 'chat',
  name: '聊天',
  execution_mode: 'browser',
  is_active: true,
  browser_workflow: { id: 'chat-v1', revision, steps: [{ id: 'a', type: 'snapshot', params: {} }] },
  ...fields,
})

test("the service's manifest supplies the platforms and their workflow", async () => {
  const { workflowSync, db, service } = await openSearches()
  expect(await workflowSync.syncAll()).toEqual({ ok: true, synced: 1, skipped: AI_PLATFORMS.length })
  expect(await workflowSync.syncAll()).toEqual({ ok: true, synced: 0, skipped: AI_PLATFORMS.length + 1 })
  const row = new WorkflowRepo(db).findByPlatformCode('practice')!
  expect(workflowRowToDefinition(row)).toMatchObject({
    id: 'practice_search_workflow',
    targetUrl: service.practiceUrl,
    requireLogin: true,
    anomalyConfig: { rate_limit: { selectors: ['.notice'] } },
    retryPolicy: { maxRetries: 2 },
  })
  expect(db.prepare("SELECT value FROM app_settings WHERE key = 'workflow_last_sync_at'").get()).toBeDefined()
})

test('a workflow is stored as delivered, with the usual values for what is left out', async () => {
  const { workflowSync, db } = await openSearches()
  const steps = [{ id: 'a', type: 'snapshot' as const, params: {} }]
  const full = {
    id: 'full',
    revision: 7,
    name: '名',
    description: '说明',
    target_url: 'https://a.test/',
    steps,
    anomaly_config: { rate_limit: { texts: ['排队'] } },
    retry_policy: { maxRetries: 3, retryDelayMs: 5 },
    require_login: true,
    fallback_to_agent: false,
    output_type: 'text',
  }
  workflowSync.applyManifest([
    platform(1, { code: 'full', browser_workflow: full as DeliveredPlatform['browser_workflow'] }),
    platform(1, { code: 'bare', name: undefined, browser_workflow: {} }),
  ])
  const stored = (code: string) => {
    const row = new WorkflowRepo(db).findByPlatformCode(code)!
    const { createdAt, updatedAt, ...definition } = workflowRowToDefinition(row)
    return definition
  }
  const { target_url: targetUrl, anomaly_config: anomalyConfig, retry_policy: retryPolicy, ...own } = full
  const { require_login: requireLogin, fallback_to_agent: fallbackToAgent, ...same } = own
  expect(stored('full')).toEqual({
    ...{ ...same, targetUrl, anomalyConfig, retryPolicy, requireLogin, fallbackToAgent },
    executionMode: 'browser',
    platform_code: 'full',
  })
  expect(stored('bare')).toEqual({
    id: 'bare_search_workflow',
    name: 'bare 搜索',
    revision: 0,
    steps: [],
    requireLogin: false,
    fallbackToAgent: true,
    output_type: 'ai_search_result',
    executionMode: 'browser',
    platform_code: 'bare',
  })
})

test('a workflow is replaced whenever its revision differs, and is deleted with its platform', async () => {
  const { workflowSync, db } = await openSearches()
  insertBrand(db, 'mine', '系统')
  const workflows = new WorkflowRepo(db)
  const apply = (delivered: DeliveredPlatform) => workflowSync.applyManifest([delivered])
  const written = { synced: 1, skipped: 0 }
  const current = { synced: 0, skipped: 1 }

  expect(apply(platform(4))).toEqual(written)
  const { created_at } = workflows.get('chat-v1')
  expect(apply(platform(2))).toEqual(written)
  expect(apply(platform(2))).toEqual(current)
  expect(workflows.get('chat-v1')).toMatchObject({
    revision: 2,
    created_at,
    name: '聊天 搜索',
    status: 'active',
  })
  expect(apply(platform(undefined))).toEqual(written)
  expect(apply(platform(undefined))).toEqual(written)

  // The service may withdraw a workflow in favour of one with another id.
  apply(platform(1, { browser_workflow: { id: 'chat-v2' } }))
  expect(workflows.list().map(({ id }) => id)).toEqual(['chat-v2'])
  expect(() => apply({ ...platform(9), execution_mode: undefined as never })).toThrow()
  expect(workflows.findByPlatformCode('chat')?.id).toBe('chat-v2')
  expect(apply(platform(5, { execution_mode: 'server_api' }))).toEqual(written)
  expect(apply(platform(5, { is_active: false }))).toEqual(current)
  expect(workflows.list()).toEqual([])
  expect(new BrandRepo(db).get('__system__').name).toBe('系统 2')
})

test('a manifest is applied completely or not at all', async () => {
  const { workflowSync, db } = await openSearches()
  db.exec(`CREATE TRIGGER refuse BEFORE INSERT ON browser_workflows WHEN new.platform_code = 'second'
    BEGIN SELECT raise(ABORT, 'refused'); END`)
  const manifest = ['first', 'second'].map(code => platform(1, { code, browser_workflow: {} }))
  expect(() => workflowSync.applyManifest(manifest)).toThrow('refused')
  expect(new WorkflowRepo(db).list()).toEqual([])
})

test('a failing service is retried with increasing delays', async () => {
  const { workflowSync, service } = await openSearches()
  const fetches = vi.spyOn(globalThis, 'fetch')
  vi.spyOn(Math, 'random').mockReturnValue(0)
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  service.misbehave(MANIFEST, { status: 502, times: 2 })
  const failed = { ok: true, synced: 0, skipped: 0 }
  expect(await workflowSync.syncAll()).toEqual({ ...failed, error: 'http-502' })
  vi.advanceTimersByTime(29_000)
  expect(await workflowSync.syncAll()).toEqual({ ...failed, error: 'backoff' })
  expect(fetches).toHaveBeenCalledTimes(1)
  // The clock was ahead and is corrected.
  vi.setSystemTime(Date.now() - 3_600_000)
  vi.advanceTimersByTime(1000)
  expect((await workflowSync.syncAll()).error).toBe('http-502')
  vi.advanceTimersByTime(59_000)
  expect((await workflowSync.syncAll()).error).toBe('backoff')
  vi.advanceTimersByTime(1000)
  expect((await workflowSync.syncAll()).error).toBeUndefined()

  // After a success the delays begin anew.
  service.misbehave(MANIFEST, { status: 502, times: 1 })
  expect((await workflowSync.syncAll()).error).toBe('http-502')
  vi.advanceTimersByTime(30_000)
  expect((await workflowSync.syncAll()).error).toBeUndefined()
})

test('the sync after a new sign-in does not wait because the old session had ended', async () => {
  const { workflowSync, userDataDir, session } = await openSearches()
  const tokens = new TokenStore(userDataDir, session.accountId)
  tokens.setAccessToken('expired')
  tokens.setRefreshToken('refused')
  expect((await workflowSync.syncAll()).error).toBe('no-token')
  signIn(userDataDir, session)
  expect(await workflowSync.syncAll()).toEqual({ ok: true, synced: 1, skipped: AI_PLATFORMS.length })
})

test('a sync whose token is refused goes on with a new one', async () => {
  const { workflowSync, userDataDir, session } = await openSearches()
  const claims = Buffer.from(JSON.stringify({ exp: Date.now() / 1000 + 3600 })).toString('base64url')
  new TokenStore(userDataDir, session.accountId).setAccessToken(`header.${claims}.signature`)
  expect(await workflowSync.syncAll()).toEqual({ ok: true, synced: 1, skipped: AI_PLATFORMS.length })
})

test.each([
  ['{"data":[]}', { synced: 0, skipped: 0 }],
  ['{"platforms":[]}', { synced: 0, skipped: 0 }],
  ['{"data":[{"id":"qwen_search_workflow","status":"disabled"}]}', { synced: 0, skipped: 1 }],
  ['{"data":[{"id":"new_search_workflow","steps":[]}]}', { synced: 1, skipped: 0 }],
  ['{"data":{"message":"?"}}', { synced: 0, skipped: 0, error: 'invalid-manifest' }],
  ['[]', { synced: 0, skipped: 0, error: 'invalid-manifest' }],
])('handles the response %s', async (body, result) => {
  const { workflowSync, service } = await openSearches()
  service.misbehave(MANIFEST, { body })
  expect(await workflowSync.syncAll()).toEqual({ ok: true, ...result })
})
