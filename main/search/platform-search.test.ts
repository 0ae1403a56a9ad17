// biome-ignore-all lint/suspicious/noTemplateCurlyInString: placeholders of workflows look like that
import { expect, test, vi } from 'vitest'
import { clearActiveAccountId } from '../accounts/active-account'
import { TokenStore } from '../accounts/token-store'
import { BROWSER_USER_CONTROL_WAIT_MS } from '../browser/browser-readiness'
import { workflowOf } from './testing'
import { OTHER_RUN, openSearches, signIn } from './testing-searches'
import type { WorkflowSyncService } from './workflow-sync'

const CHAT = 'POST /api/v1/ai-search/:code/chat'
const offer = (sync: WorkflowSyncService, steps: Parameters<typeof workflowOf>[0] = []) =>
  sync.applyManifest([
    { code: 'kimi', execution_mode: 'server_api', is_active: true },
    { code: 'off', execution_mode: 'server_api', is_active: false },
    { code: 'bare', execution_mode: 'browser', is_active: true },
    {
      code: 'chat',
      execution_mode: 'browser',
      is_active: true,
      browser_workflow: workflowOf(steps, { id: 'chat-v2' }),
    },
  ])
const ask = (platformCode: string, query = '问题') => ({ platformCode, query, brandId: 'brand' })

test('a search through the service returns the answer or explains the error', async () => {
  const sent: unknown[] = []
  const { service, workflowSync, platformSearch } = await openSearches({
    onRequest: ({ path, body }) => void (path.endsWith('/chat') && sent.push(JSON.parse(body))),
  })
  offer(workflowSync)
  const sync = vi.spyOn(workflowSync, 'syncAll')
  const replies = {
    good: {
      body: JSON.stringify({
        data: { answer: ' 答 ', sources: [{ url: ' https://a.cn ', title: '一' }, { url: ' ' }, null] },
      }),
    },
    empty: { body: '{"data":{"answer":" "}}' },
    evasive: { body: '{"data":{"answer":"你好，我无法给到相关内容。"}}' },
    broken: { body: 'no json' },
    unavailable: { status: 500, code: 'PLATFORM_UNAVAILABLE', message: '停用' },
    gateway: { status: 502, body: '<html>' },
    refused: { status: 401, code: 'expired', message: '重新登录' },
  }
  const outcomeOf = async (fault: object) => {
    const end = service.misbehave(CHAT, fault)
    const context = { requestId: 'request', runId: 'run', source: 'agent_chat' } as const
    const { durationMs, ...result } = await platformSearch.search({ ...ask(' kimi ', ' 问题 '), ...context })
    end()
    return result
  }
  const common = { platformCode: 'kimi', executionMode: 'server_api' }
  expect(await outcomeOf(replies.good)).toEqual({
    ...common,
    success: true,
    answer: '答',
    sources: [{ url: 'https://a.cn', title: '一', snippet: '' }],
  })
  expect(sent).toEqual([
    { query: '问题', brand_id: 'brand', request_id: 'request', run_id: 'run', source: 'agent_chat' },
  ])
  const failure = { ...common, success: false }
  expect(await outcomeOf(replies.empty)).toEqual({ ...failure, error: 'kimi 返回答案正文为空' })
  expect(await outcomeOf(replies.evasive)).toEqual({
    ...failure,
    error: 'kimi 没有回答，只返回了“你好，我无法给到相关内容。”',
  })
  expect(await outcomeOf(replies.broken)).toMatchObject({
    error: expect.stringMatching(/^kimi API 网络异常: /),
  })
  expect(await outcomeOf(replies.gateway)).toEqual({
    ...failure,
    error: 'kimi 上游服务暂时异常（HTTP 502）',
    errorCode: 'UPSTREAM_AI_SEARCH_ERROR',
  })
  for (const [status, error, errorCode] of [
    [501, 'kimi 平台服务端适配器尚未实现', 'PLATFORM_ADAPTER_NOT_IMPLEMENTED'],
    [429, 'kimi 请求当前较繁忙，请稍后重试', 'RATE_LIMITED'],
    [418, 'kimi API 请求失败（HTTP 418）', undefined],
  ])
    expect(await outcomeOf({ status, body: '{}' })).toEqual({ ...failure, error, errorCode })
  expect(sync).not.toHaveBeenCalled()
  expect(await outcomeOf(replies.unavailable)).toEqual({
    ...failure,
    error: '停用',
    errorCode: 'PLATFORM_UNAVAILABLE',
  })
  expect(sync).toHaveBeenCalledTimes(1)
  expect(await outcomeOf(replies.refused)).toMatchObject({ errorCode: 'expired' })

  offer(workflowSync)
  await service.stop()
  expect((await platformSearch.search(ask('kimi'))).error).toMatch(/^kimi API 网络异常: (?!fetch failed)./)
})

test('a search whose token is refused is sent again with a new one', async () => {
  const { workflowSync, platformSearch, userDataDir, session } = await openSearches()
  offer(workflowSync)
  const claims = Buffer.from(JSON.stringify({ exp: Date.now() / 1000 + 3600 })).toString('base64url')
  const revoked = `header.${claims}.signature`
  new TokenStore(userDataDir, session.accountId).setAccessToken(revoked)
  const fetches = vi.spyOn(globalThis, 'fetch')
  await platformSearch.search(ask('kimi'))
  const tokens = fetches.mock.calls.flatMap(([url, init]) =>
    String(url).endsWith('/chat') ? new Headers(init?.headers).get('Authorization') : [],
  )
  fetches.mockRestore()
  expect(tokens).toEqual([`Bearer ${revoked}`, expect.not.stringContaining(revoked)])
})

test('a service that cannot renew the token for the moment does not mean that the user must sign in again', async () => {
  const { service, workflowSync, platformSearch, userDataDir, session } = await openSearches()
  offer(workflowSync)
  const end = service.misbehave('POST /api/v1/auth/refresh', { status: 502 })
  const tokens = new TokenStore(userDataDir, session.accountId)
  tokens.clearAccessToken()
  const error = 'kimi API 网络异常: 刷新登录凭证失败'
  expect(await platformSearch.search(ask('kimi'))).toMatchObject({ error })
  tokens.setAccessToken(session.access_token)
  service.misbehave(CHAT, { status: 401 })
  expect(await platformSearch.search(ask('kimi'))).toMatchObject({ error })
  end()
})

test('five concurrent searches with an expired token cause one refresh', async () => {
  const requests: string[] = []
  let clock = -3600_000
  const { service, workflowSync, platformSearch, userDataDir } = await openSearches({
    now: () => Date.now() + clock,
    onRequest: ({ path }) => void requests.push(path),
  })
  const expired = await service.signUp('mei')
  clock = 0
  signIn(userDataDir, expired)
  offer(workflowSync)
  service.misbehave(CHAT, { body: '{"data":{"answer":"答"}}' })
  const results = await Promise.all(Array.from({ length: 5 }, () => platformSearch.search(ask('kimi'))))
  expect(results.map(({ answer }) => answer)).toEqual(Array(5).fill('答'))
  expect(requests.filter(path => path.endsWith('/refresh'))).toHaveLength(1)
})

test('an abort returns immediately at any stage of the search', async () => {
  const { service, workflowSync, platformSearch, browser, pageGate } = await openSearches()
  offer(workflowSync, [{ id: 'open', type: 'navigate', params: { url: 'https://chat.test/' } }])
  service.misbehave(CHAT, { delayMs: 5000 })
  browser.ensureOpen = () => new Promise(() => {})
  const fetches = vi.spyOn(globalThis, 'fetch')
  const abort = new AbortController()
  const searches = ['kimi', 'chat', 'chat'].map(code =>
    platformSearch.search({ ...ask(code), signal: abort.signal }),
  )
  await expect.poll(() => browser.listenerCount('stateChanged')).toBe(1)
  const startedAt = Date.now()
  abort.abort()
  expect((await Promise.all(searches)).map(({ error }) => error)).toEqual([
    '整体执行已中止',
    'Execution aborted',
    'Execution aborted',
  ])
  expect(Date.now() - startedAt).toBeLessThan(2000)
  // The service stops asking the platform, which costs the user money, only when its request is aborted.
  expect(fetches.mock.calls.map(([, init]) => init?.signal?.aborted)).toEqual([true])
  fetches.mockRestore()
  await pageGate.hold(async () => {})
})

test('searches on the page run one at a time, whoever starts them', async () => {
  const { workflowSync, platformSearch, browser, db } = await openSearches()
  offer(workflowSync, [
    { id: 'ask', type: 'extract', params: { selector: '${query}', storeKey: 'answer' } },
    {
      id: 'cite',
      type: 'store',
      params: {
        key: 'sources',
        value: [
          { link: 'https://a.cn', url: 'x', title: '题', snippet: '摘要' },
          5,
          {},
          { url: 'https://b.cn' },
        ],
      },
    },
  ])
  const order: string[] = []
  browser.agentExtract = async (question = '') => {
    order.push(`${question} begins`)
    await browser.delay(5)
    order.push(`${question} ends`)
    return { markdown: question, html: '' }
  }
  const results = await Promise.all(
    ['一', '二'].map(question => platformSearch.search(ask('chat', question))),
  )
  expect(order).toEqual(['一 begins', '一 ends', '二 begins', '二 ends'])
  expect(results[1]).toMatchObject({
    success: true,
    executionMode: 'browser',
    answer: '二',
    sources: [{ url: 'https://a.cn', title: '题', snippet: '摘要' }, { url: 'https://b.cn' }],
  })
  expect(db.prepare('SELECT count(*) AS n FROM search_results').get()).toEqual({ n: 0 })
})

test('a search that had to queue leaves the page to a scheduled run that began meanwhile', async () => {
  const { workflowSync, platformSearch, pageGate, browser, services } = await openSearches()
  offer(workflowSync, [{ id: 'open', type: 'navigate', params: { url: 'https://chat.test/' } }])
  let queued: ReturnType<typeof platformSearch.search>
  await pageGate.hold(async () => {
    queued = platformSearch.search(ask('chat'))
    await browser.delay(20)
    services.occupancy = OTHER_RUN
  })
  const refusal = { success: false, error: expect.stringContaining('「砚光」的定时任务占用') }
  expect(await queued!).toMatchObject(refusal)
  expect(await platformSearch.search(ask('chat'))).toMatchObject(refusal)
  expect(browser.calls).toEqual([])
  expect(await platformSearch.search({ ...ask('chat'), triggerSource: 'cron_job' })).toMatchObject({
    success: true,
  })
})

test('a search that cannot run reports the reason', async () => {
  const { workflowSync, platformSearch, browser, services } = await openSearches()
  offer(workflowSync)
  const errorOf = async (code: string) => (await platformSearch.search(ask(code))).errorCode
  expect(await errorOf('  ')).toBe('INVALID_PLATFORM_CODE')
  expect(await errorOf('off')).toBe('PLATFORM_UNAVAILABLE')
  expect(await errorOf('nobody')).toBe('PLATFORM_UNAVAILABLE')
  expect(await errorOf('bare')).toBe('WORKFLOW_NOT_FOUND')

  browser.takeover()
  expect(await platformSearch.search(ask('chat'))).toMatchObject({
    errorCode: 'WORKFLOW_DRIVER_ERROR',
    error: '用户正在接管浏览器，无法执行后台任务',
  })
  Object.assign(services, { browserHost: undefined }) // The window has closed.
  expect((await platformSearch.search(ask('chat'))).error).toBe('BrowserHost 未初始化')
})

test('a search that fails on the page shows what the page looked like', async () => {
  const { workflowSync, platformSearch } = await openSearches()
  offer(workflowSync, [{ id: 'read', type: 'extract', params: { selector: ['.a', '.b'] } }])
  expect(await platformSearch.search(ask('chat'))).toMatchObject({
    success: false,
    errorCode: 'WORKFLOW_EXECUTION_FAILED',
    error: expect.stringContaining('selector 数组'),
    screenshotPath: expect.stringMatching(/^\/screenshots\/.+\.png$/),
  })
})

test.each([
  ['an empty question', '搜索问题不能为空'],
  ['nobody signed in', '当前未检测到有效登录账号，请先登录后重试'],
])('with %s the service is not asked', async (reason, error) => {
  const { workflowSync, platformSearch, userDataDir } = await openSearches()
  offer(workflowSync)
  if (reason === 'nobody signed in') clearActiveAccountId(userDataDir)
  const fetches = vi.spyOn(globalThis, 'fetch')
  expect(await platformSearch.search(ask('kimi', reason === 'an empty question' ? ' ' : '问'))).toMatchObject(
    {
      error,
    },
  )
  expect(fetches).not.toHaveBeenCalled()
  fetches.mockRestore()
})

test('a scheduled search waits for the hand-back', async () => {
  const { workflowSync, platformSearch, browser } = await openSearches()
  offer(workflowSync)
  browser.takeover()
  vi.useFakeTimers()
  const scheduled = () => platformSearch.search({ ...ask('chat'), triggerSource: 'cron_job' })
  const patient = scheduled()
  await vi.advanceTimersByTimeAsync(BROWSER_USER_CONTROL_WAIT_MS - 10)
  browser.release()
  vi.useRealTimers()
  expect((await patient).success).toBe(true)
})
