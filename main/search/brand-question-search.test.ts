// biome-ignore-all lint/suspicious/noTemplateCurlyInString: placeholders of workflows look like that
import { setTimeout as delay } from 'node:timers/promises'
import type { Database } from 'better-sqlite3'
import { afterEach, expect, test, vi } from 'vitest'
import type { AiPlatformCode } from '../../common/ai-platforms'
import { AppError } from '../../common/app-error'
import { startProvider } from '../../service/providers/testing-providers'
import { log } from '../base/log'
import { BrandRepo } from '../db/brand-repo'
import { GeoQuestionsRepo } from '../db/geo-questions-repo'
import { ProductRepo } from '../db/product-repo'
import type { DeliveredPlatform } from './manifest'
import { TestBrowser, workflowOf } from './testing'
import { addBrand, BRAND_ID, OTHER_RUN, openSearches } from './testing-searches'

afterEach(() => vi.restoreAllMocks())

const timing = { throttleDelayMs: () => 1 }
const questions = (count: number) => Array.from({ length: count }, (_, i) => `台灯怎么选（${i}）？`)

/** Starts models that answer each question after a short delay and count the concurrent requests. */
async function startModels(codes: AiPlatformCode[], holdUntilInFlight = 0) {
  const counts = { now: 0, most: 0, asked: [] as string[] }
  const answer = async (question: string) => {
    counts.most = Math.max(counts.most, ++counts.now)
    counts.asked.push(question)
    do await delay(25)
    while (counts.most < holdUntilInFlight)
    counts.now--
    return {}
  }
  const providers = await Promise.all(codes.map(code => startProvider(code, answer)))
  return { counts, settings: Object.assign({}, ...providers.map(({ settings }) => settings)) }
}

const browserPlatform = (code: string): DeliveredPlatform => ({
  code,
  execution_mode: 'browser',
  is_active: true,
  browser_workflow: workflowOf(
    [
      { id: 'open', type: 'navigate', params: { url: `https://${code}.test/` } },
      { id: 'read', type: 'extract', params: { selector: '${query}', storeKey: 'answer' } },
      {
        id: 'cite',
        type: 'store',
        params: {
          key: 'sources',
          value: [{ link: 'https://b.cn/2', title: '二', snippet: '摘要', published_at: '2026-01-02' }],
        },
      },
    ],
    { id: `${code}_workflow` },
  ),
})
const storedOf = (db: Database) =>
  db
    .prepare(
      `SELECT platform_code, count(*) AS answers,
        sum((SELECT count(*) FROM search_result_refs WHERE search_result_id = result.id)) AS refs,
        sum((SELECT count(*) FROM search_result_analysis_jobs AS job
          WHERE search_result_id = result.id AND job.status = 'pending' AND origin_run_id = 'run')) AS jobs
      FROM search_results AS result GROUP BY platform_code`,
    )
    .all()

test('a matrix of questions is asked on all platforms at the same time, and every answer is kept', async () => {
  const model = await startModels(['deepseek', 'qwen'], 5)
  const { db, browser, broadcast, linkCitations, workflowSync, questionSearch } = await openSearches({
    settings: model.settings,
  })
  await workflowSync.syncAll()
  const retired = { code: 'retired', execution_mode: 'server_api' as const, is_active: false }
  workflowSync.applyManifest([browserPlatform('chat'), retired])
  addBrand(db, ['deepseek', 'qwen', 'chat', 'retired'], questions(20))
  let onPage = 0
  browser.agentExtract = async selector => {
    expect(onPage++).toBe(0)
    await delay(2)
    onPage--
    return { markdown: `答：${selector}${'长'.repeat(600)}`, html: '' }
  }

  const reply = await questionSearch.search({ brandId: BRAND_ID, originRunId: 'run' }, undefined, timing)
  expect(reply.summary).toBe(
    '## 平台问答批量搜索完成\n- 总计: 60\n- 成功: 60\n- 失败: 0\n- 限流避让: 19 次，共约 0s',
  )
  expect(model.counts.most).toBe(5)
  expect(storedOf(db)).toEqual(
    Object.entries({ chat: 20, deepseek: 40, qwen: 40 }).map(([platform_code, refs]) => ({
      platform_code,
      answers: 20,
      refs,
      jobs: 20,
    })),
  )
  expect(db.prepare('SELECT DISTINCT sentiment, question_type, status FROM search_results').all()).toEqual([
    { sentiment: 0, question_type: 2, status: 'completed' },
  ])
  const stored = db.prepare('SELECT id FROM search_results').pluck().all()
  expect(linkCitations.mock.calls.flat().sort()).toEqual(stored.sort())
  const [question] = questions(1)
  expect(
    db
      .prepare(
        `SELECT brand_id, question_id = (SELECT id FROM geo_questions WHERE question_content = question) AS isLinked,
          result_content, length(result_summary) AS summaryLength, ref_url, ref_title, ref_summary, ref_published_at
        FROM search_results AS result JOIN search_result_refs ON search_result_id = result.id
        WHERE platform_code = 'chat' AND question = ?`,
      )
      .all(question),
  ).toEqual([
    {
      brand_id: BRAND_ID,
      isLinked: 1,
      result_content: `答：${question}${'长'.repeat(600)}`,
      summaryLength: 500,
      ref_url: 'https://b.cn/2',
      ref_title: '二',
      ref_summary: '摘要',
      ref_published_at: '2026-01-02',
    },
  ])
  expect(browser.calls.at(-1)).toBe('clear viewport')
  expect(broadcast.mock.calls.map(([, batches]) => batches)).toEqual([
    ...Array.from({ length: 61 }, (_, finishedTasks) => [
      { brandId: BRAND_ID, finishedTasks, totalTasks: 60 },
    ]),
    [],
  ])
})

test('the service learns for which brand and run a schedule, the agent or the user asked', async () => {
  const told: unknown[] = []
  const { settings } = await startModels(['qwen'])
  const { db, workflowSync, questionSearch } = await openSearches({
    settings,
    onRequest({ path, body }) {
      if (!path.endsWith('/chat')) return
      const { source, brand_id, run_id } = JSON.parse(body)
      told.push([source, brand_id, run_id])
    },
  })
  await workflowSync.syncAll()
  addBrand(db, ['qwen'], questions(1))
  const requests = [{ triggerSource: 'cron_job', originRunId: 'run' }, { originRunId: 'run' }, {}] as const
  for (const request of requests) await questionSearch.search({ brandId: BRAND_ID, ...request })
  expect(told).toEqual([
    ['scheduled_task', BRAND_ID, 'run'],
    ['agent_chat', BRAND_ID, 'run'],
    ['platform_question_search', BRAND_ID, undefined],
  ])
})

test('a platform that is down is skipped while the others continue', async () => {
  const up = await startModels(['qwen'])
  const requests: string[] = []
  const { db, browser, workflowSync, questionSearch } = await openSearches({
    settings: up.settings,
    onRequest: ({ path }) => void requests.push(path),
  })
  await workflowSync.syncAll()
  workflowSync.applyManifest([{ code: 'gone', execution_mode: 'server_api', is_active: true }])
  addBrand(db, ['gone', 'qwen'], questions(20))
  const { failed, failedTasks } = await questionSearch.search({ brandId: BRAND_ID })
  expect(up.counts.asked).toHaveLength(20)
  expect(requests.filter(path => path.includes('/gone/')).length).toBeLessThan(8)
  expect(failed).toBe(20)
  expect(failedTasks.at(-1)?.error).toBe('检测到该平台当前已下线或服务暂不可用，已跳过后续执行')
  expect(browser.calls).toEqual([])
})

test('on the pages, a blocking failure skips the platform and a transient one is retried', async () => {
  const { db, browser, service, session, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest(['a', 'b'].map(browserPlatform))
  addBrand(db, ['a', 'b'], ['一？', '二？', '三？'])
  const asked: string[] = []
  browser.agentExtract = async (selector = '') => {
    const platform = browser.calls.findLast(call => call.startsWith('open'))!.at(13)
    asked.push(`${platform}${selector}`)
    browser.anomaly = asked.at(-1) === 'a二？' ? 'captcha' : null
    const isFirstTry = asked.filter(each => each === asked.at(-1)).length === 1
    if (browser.anomaly || (asked.at(-1) === 'b二？' && isFirstTry)) throw new Error('读不到')
    return { markdown: selector, html: '' }
  }
  const reports = vi.spyOn(globalThis, 'fetch')
  const pairs = ['一？', '二？', '三？'].flatMap(content => {
    const { id } = db.prepare('SELECT id FROM geo_questions WHERE question_content = ?').get(content) as {
      id: string
    }
    return ['a', 'b', 'a'].map(platform_code => ({ question_id: id, platform_code }))
  })
  const reply = await questionSearch.search(
    { brandId: BRAND_ID, questionPlatformPairs: pairs },
    undefined,
    timing,
  )

  expect(asked).toEqual(['a一？', 'b一？', 'a二？', 'b二？', 'b三？', 'b二？'])
  expect(reply.summary).toBe(`## 平台问答批量搜索完成
- 总计: 6
- 成功: 4
- 失败: 2
- 限流避让: 2 次，共约 0s
- 自动重试: 1 轮，1 个任务重试成功

### 失败详情
**a**: 2 个问题失败
  - "二？": ${reply.failedTasks[0].error}
  - "三？": 检测到该平台触发人机验证，已跳过后续执行以避免加剧风控`)
  expect(reply.failedTasks[0]).toMatchObject({
    error: expect.stringMatching(/^检测到验证码/),
    screenshot_path: expect.stringMatching(/^\/screenshots\/brand_\d+_\w{8}\.png$/),
    screenshot_reliable: true,
  })
  // Only permanent failures are reported.
  await expect.poll(() => reports).toHaveBeenCalledTimes(1)
  expect(reports.mock.calls[0][0]).toBe(`${service.url}/api/v1/shared-workflows/a_workflow/failures`)
  expect((await reports.mock.results[0].value).status).toBe(200)
  const { error, screenshot_path, questionContent } = reply.failedTasks[0]!
  expect(JSON.parse(String(reports.mock.calls[0][1]!.body))).toEqual({
    report_id: expect.stringMatching(/^a_workflow:3:[\w-]{36}$/),
    revision: 3,
    brand_id: BRAND_ID,
    account_id: session.accountId,
    client_version: '1.8.0',
    platform_code: 'a',
    failed_step: { id: 'read', type: 'extract', params: { selector: questionContent, storeKey: 'answer' } },
    error,
    step_result: {
      stepId: 'read',
      status: 'failed',
      startedAt: expect.any(String),
      error,
      screenshot_path: expect.stringMatching(/^\/screenshots\//),
    },
  })
  expect(screenshot_path).toBeDefined()
})

test('only the chosen questions are asked on the chosen platforms', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest(['a', 'b'].map(browserPlatform))
  addBrand(db, ['a', 'b'], questions(3))
  const [{ id }] = new GeoQuestionsRepo(db).listByBrandId(BRAND_ID)
  const selection = { brandId: BRAND_ID, platformCodes: ['b'], questionIds: [id] }
  const reply = await questionSearch.search(selection, undefined, timing)
  expect(reply).toMatchObject({ platformCode: 'b', totalTasks: 1, succeeded: 1, interrupted: false })
  expect(reply.succeededTasks).toEqual([
    { questionId: id, questionContent: expect.any(String), platformCode: 'b', platformName: 'b' },
  ])
  expect(browser.calls.filter(call => call.startsWith('open'))).toEqual(['open https://b.test/'])
})

test('a batch without anything to ask says why', async () => {
  const { db, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest(['a', 'b'].map(browserPlatform))
  addBrand(db, ['a'], [])
  const outcomeOf = (selection: object) =>
    questionSearch.search({ brandId: BRAND_ID, ...selection }).then(
      ({ summary, totalTasks }) => `${totalTasks} ${summary}`,
      ({ message }) => message,
    )
  expect(await outcomeOf({})).toBe('品牌下没有配置问题')
  expect(await outcomeOf({ platformCodes: ['gone'] })).toMatch(/^平台未启用或已下线/)
  expect(await outcomeOf({ platformCodes: ['b'] })).toBe('0 指定的平台均未被品牌启用')
  const pair = { question_id: 'deleted', platform_code: 'a' }
  expect(await outcomeOf({ questionPlatformPairs: [pair] })).toMatch(/不存在或平台未启用: deleted::a$/)
  new BrandRepo(db).update(BRAND_ID, { enabled_platforms: [], platforms_initialized: true })
  expect(await outcomeOf({})).toMatch(/^0 品牌未启用任何 AI 平台跟踪/)
})

test('a real brand left with the practice platform is asked on those with a key, and the others are named', async () => {
  const { settings } = await startModels(['qwen'])
  const { db, workflowSync, platformSearch, questionSearch } = await openSearches({ settings })
  await workflowSync.syncAll()
  addBrand(db, ['practice'], questions(1))
  const search = (platformCodes?: string[]) => questionSearch.search({ brandId: BRAND_ID, platformCodes })
  expect(await search()).toMatchObject({ succeeded: 0 })
  new BrandRepo(db).update(BRAND_ID, { name: '栗野' })
  const asked = { succeeded: 1, succeededTasks: [{ platformCode: 'qwen' }] }
  expect(await search()).toMatchObject(asked)
  // Nobody has opened the brand's configuration yet.
  new BrandRepo(db).update(BRAND_ID, { enabled_platforms: [] })
  expect(await search()).toMatchObject(asked)

  const noKey =
    '「Kimi」还没有可用的密钥。请用户点击左下角的账户名，在「通用设置」里点击「管理密钥」填写。现在可以提问的平台：通义千问（qwen）'
  expect((await search(['kimi', 'qwen'])).summary).toContain(`- 未提问: ${noKey}`)
  await expect(search(['kimi'])).rejects.toThrow(noKey)
  const request = { platformCode: 'kimi', query: '台灯？', brandId: BRAND_ID }
  expect(await platformSearch.search(request)).toMatchObject({ error: noKey })
})

test('two questions on one page are a minute or two apart, unless the site is for practice', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest(['practice', 'a'].map(browserPlatform))
  addBrand(db, ['practice', 'a'], questions(2))
  const logged = vi.spyOn(log, 'info')
  const pauses = () => logged.mock.calls.filter(parts => parts.join().includes('限流避让等待'))
  const abort = new AbortController()
  const batch = questionSearch.search({ brandId: BRAND_ID, platformCodes: ['practice'] }, abort.signal)
  expect(await batch).toMatchObject({ succeeded: 2 })
  expect(pauses()).toEqual([])

  const interrupted = questionSearch.search({ brandId: BRAND_ID, platformCodes: ['a'] }, abort.signal)
  await expect.poll(pauses).toHaveLength(1)
  abort.abort()
  expect(await interrupted).toMatchObject({ succeeded: 1, interrupted: true })
  const milliseconds = Number(pauses()[0]!.at(-1))
  expect(milliseconds).toBeGreaterThanOrEqual(60_000)
  expect(milliseconds).toBeLessThanOrEqual(120_000)
  expect(browser.calls.filter(call => call === 'open https://a.test/')).toHaveLength(1)
})

test('an abort ends the batch and lists the tasks that never ran', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(3))
  const abort = new AbortController()
  browser.agentExtract = () => {
    setTimeout(() => abort.abort(), 5)
    return new Promise(() => {})
  }
  const reply = await questionSearch.search({ brandId: BRAND_ID }, abort.signal, timing)
  expect(reply).toMatchObject({ interrupted: true, failed: 3, succeeded: 0 })
  expect(reply.failedTasks.map(({ error }) => error)).toEqual(
    reply.failedTasks.map(({ questionId }) => `整体执行已中止: a/${questionId}`),
  )
  expect(browser.calls.filter(call => call.startsWith('capture'))).toEqual([])
})

test('an abort while the batch waits for the page gives the interrupted result', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(2))
  browser.setState('opening')
  const reply = await questionSearch.search({ brandId: BRAND_ID }, AbortSignal.timeout(20), timing)
  expect(reply).toMatchObject({ interrupted: true, failed: 2 })
})

test.each([
  { when: 'the user takes the page for a moment', isLoggedIn: true, succeeded: 1 },
  { when: 'the user hands the page back without signing in', isLoggedIn: false, succeeded: 0 },
])('the sign-in check when $when', async ({ isLoggedIn, succeeded }) => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  const platform = browserPlatform('a')
  Object.assign(platform.browser_workflow!, { target_url: 'https://a.test/', require_login: true })
  workflowSync.applyManifest([platform])
  addBrand(db, ['a'], questions(1))
  browser.loginState = { isLoggedIn, confidence: 0.9 }
  vi.spyOn(browser, 'getLoginState').mockImplementationOnce(async () => {
    browser.takeover()
    throw new Error('状态错误')
  })
  const handingBack = setInterval(browser.release, 20)
  const reply = await questionSearch.search({ brandId: BRAND_ID }, undefined, timing)
  clearInterval(handingBack)
  expect(reply).toMatchObject({ succeeded, failed: 0 })
  expect(reply.summary.includes('未登录')).toBe(!isLoggedIn)
  expect(browser.calls.filter(call => call.startsWith('ask'))).toEqual(
    isLoggedIn ? [] : ['ask 平台「a」未登录，请接管浏览器完成登录后交还控制权'],
  )
})

test('a sign-in check that fails, as without a connection, does not mean that nobody is signed in', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  const platform = browserPlatform('a')
  Object.assign(platform.browser_workflow!, { target_url: 'https://a.test/', require_login: true })
  workflowSync.applyManifest([platform])
  addBrand(db, ['a'], questions(2))
  const failure = new AppError('browser_navigation_failed', '页面加载失败: -106 - ERR_INTERNET_DISCONNECTED')
  vi.spyOn(browser, 'ensureOpen').mockRejectedValueOnce(failure)
  expect(await questionSearch.search({ brandId: BRAND_ID }, undefined, timing)).toMatchObject({
    succeeded: 2,
    skippedPlatforms: [],
  })
})

test('a user who closes the page instead of signing in is not asked again', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  const platform = browserPlatform('a')
  Object.assign(platform.browser_workflow!, { target_url: 'https://a.test/', require_login: true })
  workflowSync.applyManifest([platform])
  addBrand(db, ['a'], questions(1))
  browser.loginState = { isLoggedIn: false, confidence: 0.9 }
  const request = vi.spyOn(browser, 'requestTakeover').mockImplementation(async () => {
    browser.takeover()
    await delay(20)
    browser.setState('idle')
    throw new AppError('browser_closed', '浏览器已被关闭')
  })
  const reply = await questionSearch.search({ brandId: BRAND_ID }, AbortSignal.timeout(1000), timing)
  expect(request).toHaveBeenCalledOnce()
  expect(reply.skippedPlatforms).toEqual(['a'])
})

test('a user who does not sign in again is asked once, not for every question', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  const platform = browserPlatform('a')
  Object.assign(platform.browser_workflow!, { require_login: true })
  workflowSync.applyManifest([platform])
  addBrand(db, ['a'], questions(3))
  browser.loginState = { isLoggedIn: false, confidence: 0.9 }
  const handingBack = setInterval(browser.release, 20)
  const { failedTasks } = await questionSearch.search({ brandId: BRAND_ID }, undefined, timing)
  clearInterval(handingBack)
  expect(browser.calls.filter(call => call.startsWith('ask'))).toHaveLength(1)
  expect(failedTasks.map(({ error }) => error)).toEqual([
    '用户未完成登录',
    ...Array(2).fill('检测到该平台在问题执行中途登录态失效，已跳过后续执行以免无效重试'),
  ])
})

test.each([
  { when: 'needs the page for some minutes', minutes: 9, succeeded: 4 },
  { when: 'forgets to hand it back', minutes: 60, succeeded: 1 },
])('a user who takes the page between two questions and $when', async ({ minutes, succeeded }) => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(4))
  vi.useFakeTimers()
  const startedAt = Date.now()
  const throttleDelayMs = vi
    .fn(() => 1)
    .mockImplementationOnce(() => {
      browser.takeover()
      setTimeout(browser.release, minutes * 60_000)
      return 1
    })
  let hasEnded = false
  const reply = questionSearch
    .search({ brandId: BRAND_ID }, undefined, { throttleDelayMs })
    .finally(() => (hasEnded = true))
  // The pauses between questions are real.
  for (; !hasEnded; await delay(2)) await vi.advanceTimersByTimeAsync(5000)
  const durationMs = Date.now() - startedAt
  vi.useRealTimers()
  const { failedTasks, interrupted } = await reply
  expect(failedTasks.map(({ error }) => error)).toEqual(Array(4 - succeeded).fill('等待用户交还浏览器超时'))
  expect(interrupted).toBe(succeeded < 4)
  expect(durationMs).toBeLessThan(12 * 60_000)
})

test('a batch waits while the connection is lost, but only once for a platform that stays out of reach', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest(['a', 'b'].map(browserPlatform))
  addBrand(db, ['a', 'b'], questions(5))
  vi.useFakeTimers()
  const startedAt = Date.now()
  let lostUntil = startedAt + 60_000
  const open = browser.ensureOpen
  let opened = 0
  browser.ensureOpen = async url => {
    if (url.includes('//b') && Date.now() > lostUntil && ++opened === 3) lostUntil = Date.now() + 200_000
    if (url.includes('//a') || Date.now() < lostUntil)
      throw new Error(`ERR_NAME_NOT_RESOLVED (-105) loading ${url}`)
    return open(url)
  }
  let hasEnded = false
  const reply = questionSearch
    .search({ brandId: BRAND_ID }, undefined, timing)
    .finally(() => (hasEnded = true))
  for (; !hasEnded; await delay(2)) await vi.advanceTimersByTimeAsync(5000)
  const durationMs = Date.now() - startedAt
  vi.useRealTimers()
  expect(await reply).toMatchObject({ succeeded: 5, failed: 5 })
  expect(durationMs).toBeLessThan(8 * 60_000)
})

test('the service says when a platform cannot be reached, and the batch waits for it', async () => {
  const { db, workflowSync, questionSearch } = await openSearches({
    settings: { YUANBAO_URL: 'http://127.0.0.1:59999', YUANBAO_KEY: 'sk-key' },
  })
  await workflowSync.syncAll()
  addBrand(db, ['yuanbao'], questions(1))
  const waits = vi.spyOn(log, 'warn')
  const abort = new AbortController()
  const reply = questionSearch.search({ brandId: BRAND_ID }, abort.signal)
  await expect.poll(() => waits.mock.calls.join()).toContain('网络中断，稍后重试')
  abort.abort()
  expect(await reply).toMatchObject({ interrupted: true, failed: 1 })
})

test('a platform gets a pause between two questions, and no second round when it answered none', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(2))
  const askedAt: number[] = []
  browser.agentExtract = async () => {
    askedAt.push(performance.now())
    return { markdown: '', html: '' }
  }
  await questionSearch.search({ brandId: BRAND_ID }, undefined, { throttleDelayMs: () => 300 })
  expect(askedAt).toHaveLength(2)
  expect(askedAt[1] - askedAt[0]).toBeGreaterThan(290)
})

test('two batches at the same time leave a platform in peace like one', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(1))
  const askedAt: number[] = []
  browser.ensureOpen = async () => void askedAt.push(performance.now())
  const search = () => questionSearch.search({ brandId: BRAND_ID }, undefined, { throttleDelayMs: () => 300 })
  await Promise.all([search(), search()])
  expect(askedAt).toHaveLength(2)
  expect(askedAt[1] - askedAt[0]).toBeGreaterThan(290)
})

test('a platform without a workflow fails without pauses', async () => {
  const { db, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([{ code: 'bare', execution_mode: 'browser', is_active: true }])
  addBrand(db, ['bare'], questions(3))
  const throttleDelayMs = vi.fn(() => 1)
  const { failedTasks } = await questionSearch.search({ brandId: BRAND_ID }, undefined, { throttleDelayMs })
  expect(failedTasks.map(({ error }) => error)).toEqual(
    Array(3).fill('未提供平台 [bare] 对应的浏览器自动化工作流定义'),
  )
  expect(throttleDelayMs).not.toHaveBeenCalled()
})

test('a missing answer is asked for again, but not one that could not be stored, which leaves no trace', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(3))
  const answers = ['', '答', '答', '答']
  browser.agentExtract = async () => ({ markdown: answers.shift()!, html: '' })
  db.exec(`CREATE TRIGGER broken BEFORE INSERT ON search_result_analysis_jobs
    WHEN (SELECT count(*) FROM search_result_analysis_jobs) = 1 BEGIN SELECT raise(ABORT, 'disk'); END`)
  const { failedTasks, succeeded } = await questionSearch.search({ brandId: BRAND_ID }, undefined, timing)
  expect(succeeded).toBe(1)
  expect(failedTasks).toMatchObject([{ error: 'disk' }, { error: 'disk' }])
  expect(answers).toEqual([])
  expect(db.prepare('SELECT count(*) AS n FROM search_results').get()).toEqual({ n: 1 })
  expect(db.prepare('SELECT count(*) AS n FROM search_result_refs').get()).toEqual({ n: 1 })
})

test('a platform is asked again when it was busy or failing, but not when it refused the question', async () => {
  const refusals = new Map([429, 500, 503, 402].map(status => [`状态 ${status}？`, status]))
  const provider = await startProvider('yuanbao', question => {
    const status = refusals.get(question)
    refusals.delete(question)
    return { status }
  })
  const { db, workflowSync, questionSearch } = await openSearches({ settings: provider.settings })
  await workflowSync.syncAll()
  addBrand(db, ['yuanbao'], ['台灯怎么选？', ...refusals.keys()])
  const { succeeded, failedTasks } = await questionSearch.search({ brandId: BRAND_ID }, undefined, timing)
  expect(failedTasks.map(({ questionContent }) => questionContent)).toEqual(['状态 402？'])
  expect(succeeded).toBe(4)
})

test('a full disk ends the batch before more answers are paid for', async () => {
  const model = await startModels(['deepseek'])
  const { db, browser, workflowSync, questionSearch } = await openSearches({ settings: model.settings })
  await workflowSync.syncAll()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['deepseek', 'a'], questions(30))
  const asked: string[] = []
  browser.agentExtract = async (selector = '') => {
    asked.push(selector)
    return { markdown: '答'.repeat(100_000), html: '' }
  }
  db.pragma(`max_page_count = ${Number(db.pragma('page_count', { simple: true })) + 100}`)
  const { summary, interrupted, failedTasks } = await questionSearch.search(
    { brandId: BRAND_ID },
    undefined,
    timing,
  )
  expect(interrupted).toBe(false)
  expect(summary).toContain('- 提前结束: 磁盘空间不足')
  expect(failedTasks.at(-1)!.error).toMatch(/^磁盘空间不足，回答无法保存: /)
  expect(asked).toHaveLength(2)
  expect(model.counts.asked.length).toBeLessThan(30)
})

test('a question that is deleted during the batch is left out, and not asked any more', async () => {
  const { db, browser, broadcast, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(4))
  const asked: string[] = []
  browser.agentExtract = async (selector = '') => {
    asked.push(selector)
    if (asked.length === 2)
      db.prepare('DELETE FROM geo_questions WHERE question_content IN (?, ?)').run(selector, questions(1)[0])
    return { markdown: selector, html: '' }
  }
  const reply = await questionSearch.search({ brandId: BRAND_ID }, undefined, timing)
  expect(reply).toMatchObject({ totalTasks: 2, succeeded: 2, failed: 0 })
  expect(asked).toHaveLength(3)
  expect(storedOf(db)).toMatchObject([{ answers: 2 }])
  expect(broadcast.mock.calls.at(-2)![1]).toMatchObject([{ finishedTasks: 4, totalTasks: 4 }])
})

test('an answer is kept although its product was merged into another one during the batch', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(1))
  const products = new ProductRepo(db)
  const [old, merged] = ['旧', '新'].map(name => products.create({ brand_id: BRAND_ID, name }).id)
  const moveTo = db.prepare('UPDATE geo_questions SET product_id = ?')
  moveTo.run(old)
  browser.agentExtract = async () => {
    moveTo.run(merged)
    products.delete(old)
    return { markdown: '答', html: '' }
  }
  await questionSearch.search({ brandId: BRAND_ID }, undefined, timing)
  expect(db.prepare('SELECT product_id FROM search_results').pluck().all()).toEqual([merged])
})

test('a question that is edited during the pause before it is asked as it reads now', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(2))
  browser.agentExtract = async (selector = '') => ({ markdown: selector, html: '' })
  const throttleDelayMs = () => {
    db.exec("UPDATE geo_questions SET question_content = '新' || question_content")
    return 1
  }
  const { succeededTasks } = await questionSearch.search({ brandId: BRAND_ID }, undefined, {
    throttleDelayMs,
  })
  const { questionContent } = succeededTasks[1]
  expect(questionContent).toMatch(/^新/)
  expect(db.prepare('SELECT question, result_content FROM search_results ORDER BY rowid').all()[1]).toEqual({
    question: questionContent,
    result_content: questionContent,
  })
})

test('while the user controls the page, the batch waits and does not inspect it', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(3))
  const fetches = vi.spyOn(globalThis, 'fetch')
  const asked: string[] = []
  browser.agentExtract = async (selector = '') => {
    asked.push(selector)
    if (asked.length !== 2) return { markdown: selector, html: '' }
    browser.takeover()
    setTimeout(browser.release, 50)
    throw new Error('状态错误')
  }
  const { summary } = await questionSearch.search({ brandId: BRAND_ID }, undefined, timing)
  expect(asked).toHaveLength(4)
  expect(asked[3]).toBe(asked[1])
  expect(summary).toContain('- 自动重试: 1 轮，1 个任务重试成功')
  expect(browser.calls.filter(call => /^(capture|stop)/.test(call))).toEqual([])

  // A question that stays failed would be reported, had it not failed under the user's hands.
  browser.agentExtract = async () => {
    browser.takeover()
    setTimeout(browser.release, 50)
    throw new Error('状态错误')
  }
  expect(await questionSearch.search({ brandId: BRAND_ID }, undefined, timing)).toMatchObject({ failed: 3 })
  await delay(100) // Reports are sent in the background.
  expect(fetches).not.toHaveBeenCalled()

  browser.takeover()
  await expect(questionSearch.search({ brandId: BRAND_ID })).rejects.toThrow(
    '用户正在接管浏览器，无法执行后台任务',
  )
})

test('a scheduled run that begins during the batch has the page to itself', async () => {
  const { db, browser, workflowSync, questionSearch, services, pageGate } = await openSearches()
  const platform = browserPlatform('a')
  Object.assign(platform.browser_workflow!, { target_url: 'https://a.test/', require_login: true })
  workflowSync.applyManifest([platform])
  addBrand(db, ['a'], questions(2))
  const busyWhenUsed: boolean[] = []
  const runFor = (milliseconds: number) => {
    services.occupancy = OTHER_RUN
    setTimeout(() => {
      services.occupancy = null
    }, milliseconds)
  }
  const open = browser.ensureOpen
  browser.ensureOpen = url => {
    busyWhenUsed.push(services.occupancy !== null)
    return open(url)
  }
  browser.agentExtract = async () => {
    runFor(500)
    return { markdown: '答', html: '' }
  }
  let batch: ReturnType<typeof questionSearch.search>
  await pageGate.hold(async () => {
    batch = questionSearch.search({ brandId: BRAND_ID }, undefined, timing)
    await delay(20)
    runFor(500)
  })
  expect((await batch!).succeeded).toBe(2)
  // The sign-in check and both questions.
  expect(busyWhenUsed).toEqual([false, false, false])
})

test('answers from the service are reported even if the page cannot be used', async () => {
  const model = await startModels(['deepseek'])
  const { db, browser, workflowSync, questionSearch } = await openSearches({ settings: model.settings })
  await workflowSync.syncAll()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['deepseek', 'a'], questions(2))
  browser.takeover()
  const { succeededTasks, failedTasks } = await questionSearch.search({ brandId: BRAND_ID })
  expect(succeededTasks.map(({ platformCode }) => platformCode)).toEqual(['deepseek', 'deepseek'])
  expect(failedTasks.map(({ platformCode, error }) => [platformCode, error])).toEqual(
    Array(2).fill(['a', '用户正在接管浏览器，无法执行后台任务']),
  )
})

test('a window reopened during a batch supplies the page for the remaining tasks', async () => {
  const { db, browser, services, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(2))
  const next = new TestBrowser()
  browser.agentExtract = async () => {
    services.browserHost = next.asHost as typeof services.browserHost
    return { markdown: '答', html: '' }
  }
  expect(await questionSearch.search({ brandId: BRAND_ID }, undefined, timing)).toMatchObject({
    succeeded: 2,
  })
  expect(next.calls).toContain('open https://a.test/')
})

test('a question that times out does not block the next one', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  workflowSync.applyManifest([browserPlatform('a')])
  addBrand(db, ['a'], questions(2))
  const answers = [new Promise<never>(() => {}), Promise.resolve({ markdown: '答', html: '' })]
  browser.agentExtract = () => answers.shift() ?? new Promise(() => {})
  const short = { ...timing, workerTimeoutMs: 100 }
  const { succeeded, failedTasks } = await questionSearch.search({ brandId: BRAND_ID }, undefined, short)
  expect(succeeded).toBe(1)
  expect(failedTasks).toMatchObject([
    { error: `执行超时（0.1s）: a/${failedTasks[0].questionId}`, screenshot_reliable: false },
  ])
})

test('an answer that is still being written at the time limit is not stored', async () => {
  const { db, browser, workflowSync, questionSearch } = await openSearches()
  const platform = browserPlatform('a')
  const params = { condition: 'stable', value: '.answer', timeout: 20 }
  platform.browser_workflow!.steps!.splice(1, 0, { id: 'wait', type: 'wait', params })
  workflowSync.applyManifest([platform])
  addBrand(db, ['a'], questions(1))
  browser.runScript = async () => {
    await delay(20)
    return false
  }
  const short = { ...timing, workerTimeoutMs: 100 }
  const { failedTasks } = await questionSearch.search({ brandId: BRAND_ID }, undefined, short)
  expect(failedTasks).toMatchObject([{ error: '回答没有写完' }])
  expect(storedOf(db)).toEqual([])
})
