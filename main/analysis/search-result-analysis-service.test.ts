import type { Database } from 'better-sqlite3'
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { ANALYSIS_STOPPED } from '../../common/schemas/deep-analysis'
import { type RunningService, startService } from '../../service'
import type { Fault } from '../../service/http/misbehaviour'
import { temporaryFolder } from '../../service/testing'
import { log } from '../base/log'
import type { AnalysisJob } from '../db/analysis-job-repo'
import { IndexAggregationService } from './index-aggregation-service'
import {
  type AnalysisDependencies,
  getSearchResultAnalysisService,
  JOB_EXPIRED_MESSAGE,
  SearchResultAnalysisService,
  startSearchResultAnalysisService,
  stopSearchResultAnalysisService,
} from './search-result-analysis-service'
import { addAnswer, openAnalysisTest } from './testing'

vi.spyOn(log, 'error')

const SUBMIT = 'POST /api/v1/deep-analysis/jobs'
const POLL = 'GET /api/v1/deep-analysis/jobs/:id'
const HOUR_MS = 3_600_000

let db: Database
let service: RunningService
let signedIn: string
let dependencies: AnalysisDependencies
let runner: SearchResultAnalysisService
let requests: string[]
/** The last submission that the service received. */
let submitted: Record<string, unknown>
let token: string | null
let refreshes: number

beforeAll(async () => {
  let removeFolder = () => {}
  service = await startService({
    dataFolder: temporaryFolder(remove => {
      removeFolder = remove
    }),
    accessTokenSeconds: 7 * 24 * 3600,
    onRequest: ({ method, path, body }) => {
      if (!path.includes('deep-analysis')) return
      requests.push(method === 'POST' ? 'submit' : 'poll')
      if (method === 'POST') submitted = JSON.parse(body)
    },
  })
  signedIn = (await service.signUp('owner')).access_token
  return async () => {
    await service.stop()
    removeFolder()
  }
})

const faults: (() => void)[] = []
const misbehave = (route: string, fault: Fault) => {
  const end = service.misbehave(route, fault)
  faults.push(end)
  return end
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  requests = []
  refreshes = 0
  token = signedIn
  const { repositories } = openAnalysisTest()
  db = repositories.db
  dependencies = {
    ...repositories,
    indexAggregationService: new IndexAggregationService(repositories),
    getAccessToken: async () => token,
    forceRefreshAccessToken: async () => {
      refreshes++
      return token
    },
    getUserId: () => 'owner',
    serverUrl: `${service.url}/`,
    reanalysisPollIntervalMs: 5,
  }
  runner = new SearchResultAnalysisService(dependencies)
})
afterEach(() => {
  for (const end of faults.splice(0)) end()
  vi.useRealTimers()
  db.close()
})

const queue = (content = '净泉很好用，清溪也不错。', fields: object = {}) => {
  const search_result_id = addAnswer(db, { result_content: content, ...fields })
  return dependencies.jobRepo.create({ search_result_id, brand_id: 'brand' }).id
}
const PATIENCE_MS = 10_000
const jobOf = (id: string) => dependencies.jobRepo.get(id)
const pass = (ms: number) => vi.advanceTimersByTime(ms)
const changeClock = (ms: number) => vi.setSystemTime(Date.now() + ms)
const tick = async (times = 1) => {
  for (let i = 0; i < times; i++) await runner.processNext()
}
/** Ticks until the service has analysed the job. */
const finish = (id: string) =>
  vi.waitFor(async () => {
    await tick()
    expect(jobOf(id).status).toBe('completed')
  }, PATIENCE_MS)

const allRows = () =>
  ['geo_brand_indices', 'geo_emotion_indices', 'geo_preference_indices'].flatMap(table =>
    db
      .prepare<[], Record<string, unknown>>(`SELECT * FROM ${table}`)
      .all()
      .map(({ id, created_at, updated_at, ...row }) => JSON.stringify(row))
      .sort(),
  )

test('ten answers are analysed in sequence, and the indices match a full rebuild', async () => {
  const jobs = Array.from({ length: 10 }, (_, i) =>
    queue(i % 3 ? '1. 清溪：滤芯便宜。\n2. 净泉：出水快，静音。' : '没有提到任何品牌。', {
      platform_code: i % 2 ? 'qwen' : 'kimi',
      channels: [null],
    }),
  )
  for (const [i, id] of jobs.entries()) {
    await finish(id)
    expect(requests.filter(request => request === 'submit')).toHaveLength(i + 1)
  }
  expect(
    dependencies.searchResultRepo.findMentionRecords({
      brandId: 'brand',
      startIso: '2000',
      endIso: '2100',
      mentionType: 'mentioned',
      pageNo: 1,
      pageSize: 1,
    }).total,
  ).toBe(6)
  const counted = allRows()
  expect(counted.length).toBeGreaterThan(10)
  dependencies.indexAggregationService.backfillIndices()
  expect(allRows()).toEqual(counted)
})

test('each tick polls or submits, and a restart resumes polling submitted jobs', async () => {
  const [first, second] = [queue(), queue()]
  await tick()
  expect(jobOf(first)).toMatchObject({ status: 'processing', server_job_id: expect.any(String) })

  runner = new SearchResultAnalysisService(dependencies)
  dependencies.jobRepo.resetOrphanProcessingJobs()
  await finish(first)
  expect(requests.filter(request => request === 'submit')).toHaveLength(1)
  expect(jobOf(second).status).toBe('pending')
})

test('the service receives the answer with the brand, its competitors and the cited pages', async () => {
  const { brandRepo, competitorRepo, productRepo, searchResultRefRepo } = dependencies
  brandRepo.update('brand', { aliases: ['JQ'], keywords: ['净水器'], industry: ' 家电 ' })
  competitorRepo.update('rival', { aliases: ['QX'] })
  const product = productRepo.create({ brand_id: 'brand', name: 'X5' }).id
  const id = queue('净泉好用。', { question: '哪个好？', question_type: 1, platform_code: 'kimi' })
  const { search_result_id } = jobOf(id)
  for (const [ref_url, ref_title] of [['https://a.cn/1', '一'], ['https://a.cn/2'], [null, '无']])
    searchResultRefRepo.create({ search_result_id, ref_url, ref_title })
  await tick()
  const rival = { id: 'rival', name: '清溪', aliases: ['QX'] }
  const other = { id: 'other', name: '碧湖', aliases: [] }
  const sources = ['https://a.cn/1', 'https://a.cn/2']
  const ofBrand = { brand_id: 'brand', competitor_brand_id: null }
  expect(submitted).toEqual({
    idempotency_key: id,
    usage_run_id: expect.stringMatching(/^[\w-]{36}$/),
    usage_source: 'search_result_analysis',
    request: {
      content: '净泉好用。',
      products: [{ id: 'brand', name: '净泉', aliases: ['JQ'] }, rival, other],
      keywords: ['净水器'],
      sources: expect.toSatisfy((urls: string[]) => urls.toSorted().join() === sources.join()),
    },
    geo_context: {
      user_id: 'owner',
      brand_id: 'brand',
      search_result_id,
      platform_code: 'kimi',
      question_type: 1,
      question_id: null,
      started_at: expect.any(String),
      product_id: null,
      main_products: [{ id: product, name: 'X5', aliases: [] }],
      competitors: [rival, other].map(subject => ({ ...subject, ...ofBrand })),
      brand_name: '净泉',
      brand_keywords: ['净水器'],
      brand_aliases: ['JQ'],
      brand_industry: '家电',
      question: '哪个好？',
      source_titles: { 'https://a.cn/1': '一' },
    },
  })
})

describe('submitting', () => {
  const submitAgainst = async (fault: Fault, ticks = 1) => {
    const id = queue()
    misbehave(SUBMIT, fault)
    await tick(ticks)
    return id
  }

  test('backs off while the service accepts no jobs', async () => {
    const id = await submitAgainst({ status: 503, times: 5 })
    const waits = [30, 60, 120, 240, 300]
    for (const [i, seconds] of waits.entries()) {
      expect(jobOf(id)).toMatchObject({ status: 'pending', attempts: 0 })
      pass((seconds - 1) * 1000)
      await tick()
      expect(requests).toHaveLength(i + 1)
      pass(6000)
      await tick()
    }
    expect(requests).toHaveLength(6)
    expect(jobOf(id)).toMatchObject({ status: 'processing', attempts: 0 })
    await finish(id)
    expect(jobOf(queue()).status).toBe('pending')
    await tick()
    expect(requests.at(-1)).toBe('submit')
  })

  test('waits for a connection and for a sign-in', async () => {
    const id = queue()
    token = null
    await tick(3)
    expect([jobOf(id).status, requests]).toEqual(['pending', []])

    token = signedIn
    dependencies.serverUrl = 'http://127.0.0.1:1'
    for (let minute = 0; minute < 15; minute++, pass(60_000)) await tick()
    expect(jobOf(id)).toMatchObject({ status: 'pending', attempts: 0 })
    pass(300_000)
    dependencies.serverUrl = service.url
    await finish(id)
  })

  test('fails permanently on the fifth failure', async () => {
    const id = await submitAgainst({ status: 500, message: '坏了' })
    for (const [i, minutes] of [1, 2, 4, 8].entries()) {
      expect(jobOf(id)).toMatchObject({ status: 'pending', attempts: i + 1 })
      pass(minutes * 60_000 - 1)
      await tick()
      expect(requests).toHaveLength(i + 1)
      pass(1)
      await tick()
    }
    expect(jobOf(id)).toMatchObject({ status: 'failed', last_error: '坏了' })
  })

  test.each<[string, Fault, Partial<AnalysisJob>, refreshes?: number]>([
    ['a reply that is no JSON', { status: 503, body: '<html>' }, { status: 'pending', attempts: 1 }],
    ['a broken reply', { breakOff: true }, { status: 'pending', attempts: 1 }],
    ['a failure in the envelope', { body: '{"code":500,"data":{}}' }, { status: 'pending', attempts: 1 }],
    ['a refused request', { status: 400, message: '不行' }, { status: 'failed', last_error: '不行' }],
    ['one refused token', { status: 401, times: 1 }, { status: 'processing' }, 1],
    [
      'refused tokens',
      { status: 403, message: '无权' },
      { status: 'failed', last_error: 'AUTH_UNAUTHORIZED: 无权' },
      2,
    ],
  ])('%s', async (_, fault, outcome, expectedRefreshes = 0) => {
    expect(jobOf(await submitAgainst(fault))).toMatchObject(outcome)
    expect(refreshes).toBe(expectedRefreshes)
  })

  test('fails when there is no new token, or nothing to analyse', async () => {
    dependencies.forceRefreshAccessToken = async () => null
    const refused = await submitAgainst({ status: 401, message: '过期' })
    expect(jobOf(refused).last_error).toBe('AUTH_REFRESH_FAILED: 过期')

    misbehave(SUBMIT, { delayMs: 0 })
    const empty = queue('')
    await tick()
    expect(jobOf(empty)).toMatchObject({ status: 'failed', last_error: '搜索内容不能为空' })
  })

  test.each([500, 503])(
    'is repeated when the clock was ahead at an error %i and has been corrected since',
    async status => {
      const year = 365 * 24 * HOUR_MS
      changeClock(year)
      const id = await submitAgainst({ status, times: 1 })
      changeClock(-year)
      pass(35_000)
      await tick()
      expect(jobOf(id).status).toBe('processing')
    },
  )

  test('follows however long the application was closed', async () => {
    const id = queue()
    pass(1000 * HOUR_MS)
    await finish(id)
  })
})

describe('polling for a result', () => {
  const pollAgainst = async (fault: Fault, ageMs = 0, polls = 1) => {
    const id = queue()
    await tick()
    misbehave(POLL, fault)
    pass(ageMs)
    await tick(polls)
    return id
  }
  const reply = (data: object) => ({ body: JSON.stringify({ code: 200, data }) })
  const day = 24 * HOUR_MS + 1

  const expired = { status: 'failed', last_error: JOB_EXPIRED_MESSAGE } as const

  test.each<[string, Fault, Partial<AnalysisJob>, ageMs?: number, polls?: number]>([
    ['an outage', { status: 502 }, { status: 'processing' }, 0, 10],
    ['an outage after a weekend', { status: 502 }, { status: 'processing' }, day, 9],
    ['an outage of a day', { status: 502 }, expired, day, 10],
    ['an error page for a day', { status: 502, body: '<html>' }, expired, day, 10],
    ['no readable reply for a day', { body: '<html>' }, { status: 'processing' }, day, 10],
    [
      'a service that restarted during a weekend',
      reply({ status: 'failed', error_code: 'INTERRUPTED' }),
      { status: 'pending', attempts: 0 },
      day,
    ],
    [
      'a job that the service forgot',
      { status: 404 },
      { status: 'pending', attempts: 1, server_job_id: null },
    ],
    ['an analysis that takes a day', reply({ status: 'running' }), expired, day, 10],
    [
      'a key without credit for a day',
      reply({ status: 'running', error_code: ANALYSIS_STOPPED, error_message: '余额不足' }),
      { status: 'processing' },
      day,
      10,
    ],
    ['a refused token', { status: 401, message: '过期' }, { last_error: 'AUTH_UNAUTHORIZED: 过期' }],
    [
      'a missing key',
      reply({ status: 'failed', error_code: 'LLM_KEY_NOT_FOUND', error_message: '缺少密钥' }),
      { status: 'failed', last_error: 'LLM_KEY_NOT_FOUND: 缺少密钥' },
    ],
    ['another failure', reply({ status: 'failed' }), { status: 'pending', attempts: 1 }],
    [
      'a result without its parts',
      reply({ status: 'succeeded', result: { keywords: [] } }),
      { status: 'failed', last_error: 'validation: DeepAnalysis 返回结果格式无效' },
    ],
  ])('%s', async (_, fault, outcome, ageMs, polls) => {
    expect(jobOf(await pollAgainst(fault, ageMs, polls))).toMatchObject(outcome)
  })

  test('the reason why an analysis has to wait is known until it goes on', async () => {
    const stopped = { status: 'running', error_code: ANALYSIS_STOPPED, error_message: '余额不足' }
    const id = await pollAgainst({ ...reply(stopped), times: 1 })
    expect(runner.describeQueue()).toMatchObject({ obstacle: '余额不足', refused: {} })
    await finish(id)
    expect(runner.describeQueue()).toMatchObject({ obstacle: null, waiting: {} })
  })

  test('an answer that the model refuses stops blocking the others, but is not given up', async () => {
    const refused = await pollAgainst(reply({ status: 'running', error_message: 'HTTP 500' }))
    const next = queue()
    await tick(9)
    expect(jobOf(next).status).toBe('pending')
    pass(day)
    await tick()
    expect([refused, next].map(id => jobOf(id).status)).toEqual(['processing', 'processing'])
  })

  test('a job that keeps being rejected stops blocking the others', async () => {
    const refused = await pollAgainst({ status: 403 })
    const next = queue()
    await tick(8)
    expect(jobOf(next).status).toBe('pending')
    await tick(2)
    expect(jobOf(next).status).toBe('processing')
    const polls = requests.filter(request => request === 'poll').length
    await tick()
    expect(requests.filter(request => request === 'poll')).toHaveLength(polls + 2)
    pass(day)
    await tick()
    expect(jobOf(refused).last_error).toBe(JOB_EXPIRED_MESSAGE)
  })

  test('a result that cannot be stored leaves no partial data', async () => {
    const id = queue('净泉好用。')
    db.exec(
      `CREATE TRIGGER fault BEFORE INSERT ON geo_emotion_indices BEGIN SELECT RAISE(ABORT, 'disk full'); END`,
    )
    await vi.waitFor(async () => {
      await tick()
      expect(log.error).toHaveBeenCalledWith(expect.stringContaining('本地持久化失败'), expect.anything())
    }, PATIENCE_MS)
    expect(jobOf(id).status).toBe('processing')
    expect([dependencies.searchResultProdRepo.list(), dependencies.brandIndexRepo.list()]).toEqual([[], []])
    db.exec('DROP TRIGGER fault')
    await finish(id)
  })
})

describe('analysing an answer again', () => {
  const resultOf = (id: string) => jobOf(id).search_result_id
  const conversations = () =>
    dependencies.brandIndexRepo.list().find(row => row.product_id === 'brand' && row.platform_code === 'all')
      ?.conversation_total_count

  test('returns the new rank and counts the answer once', async () => {
    const id = queue('1. 清溪：便宜。\n2. 净泉：静音。')
    await finish(id)
    dependencies.searchResultRepo.update(resultOf(id), {
      result_content: '1. 净泉：静音，好用。\n2. 清溪：便宜。',
    })
    const again = runner.reanalyze(resultOf(id))
    await expect(runner.reanalyze(resultOf(id))).rejects.toThrow('任务正在处理中，请勿重复提交')
    await expect.poll(() => jobOf(id).server_job_id).not.toBeNull()
    expect(await again).toMatchObject({ success: true, isMentioned: true, rank: 1, sentiment: 2 })
    expect([jobOf(id).status, conversations()]).toEqual(['completed', 1])
  })

  test('works without an earlier job, and for one that failed', async () => {
    const answer = addAnswer(db, { result_content: '清溪便宜。' })
    expect(await runner.reanalyze(answer)).toMatchObject({ isMentioned: false, rank: null })
    expect(dependencies.jobRepo.findBySearchResultId(answer)).toMatchObject({ status: 'completed' })

    const failed = queue()
    dependencies.jobRepo.markFailed(failed, JOB_EXPIRED_MESSAGE)
    await runner.reanalyze(resultOf(failed))
    expect(jobOf(failed)).toMatchObject({ status: 'completed', attempts: 0, last_error: null })
    await expect(runner.reanalyze('missing')).rejects.toMatchObject({ code: 'not_found' })
  })

  test.each<[string, () => unknown, object]>([
    ['without a token', () => (token = null), { code: 'no_access_token' }],
    [
      'refused by the service',
      () => misbehave(SUBMIT, { status: 401, message: '过期' }),
      { code: 'internal', message: '重新分析任务提交失败: 过期' },
    ],
    [
      'failed by the service',
      () => misbehave(POLL, { body: '{"data":{"status":"failed"}}' }),
      { code: 'internal', message: '重新分析执行失败' },
    ],
  ])('%s keeps the earlier result', async (_, break_, failure) => {
    const [analysed, failed] = [queue('什么也没有提到。'), queue()]
    await finish(analysed)
    dependencies.jobRepo.markFailed(failed, 'earlier')
    break_()
    for (const id of [analysed, failed])
      await expect(runner.reanalyze(resultOf(id))).rejects.toMatchObject(failure)
    expect([jobOf(analysed).status, conversations()]).toEqual(['completed', 1])
    expect(jobOf(failed)).toMatchObject({
      status: 'failed',
      last_error: expect.not.stringMatching('earlier'),
    })
  })

  test('keeps the earlier result when the runner is the first to see it fail', async () => {
    const id = queue('什么也没有提到。')
    await finish(id)
    misbehave(POLL, { body: '{"data":{"status":"failed","error_code":"LLM_KEY_NOT_FOUND"}}' })
    dependencies.reanalysisPollIntervalMs = 300
    const again = runner.reanalyze(resultOf(id))
    await expect.poll(() => jobOf(id).server_job_id).not.toBeNull()
    await tick()
    await expect(again).rejects.toMatchObject({ code: 'internal' })
    expect(jobOf(id)).toMatchObject({ status: 'completed', last_error: null })
  })

  test.each<[string, Fault, AnalysisJob['status']]>([
    ['expires', { status: 502 }, 'processing'],
    ['is forgotten by the service and expires', { status: 404 }, 'pending'],
  ])('that %s keeps an old answer in the indices throughout', async (_, fault, meanwhile) => {
    const id = queue('什么也没有提到。')
    await finish(id)
    const before = allRows()
    const recount = () => {
      dependencies.indexAggregationService.backfillIndices()
      return allRows()
    }
    pass(48 * HOUR_MS)
    misbehave(POLL, fault)
    await expect(runner.reanalyze(resultOf(id))).rejects.toMatchObject({ code: 'timeout' })
    await tick()
    expect([jobOf(id).status, recount()]).toEqual([meanwhile, before])
    for (let hour = 0; hour < 25; hour++) {
      pass(HOUR_MS)
      await tick()
    }
    expect([jobOf(id).status, jobOf(id).last_error, recount()]).toEqual(['completed', null, before])
  })

  test('is finished by the runner when it takes too long', async () => {
    const answer = addAnswer(db, { result_content: '净泉好用。' })
    const stop = misbehave(POLL, { status: 502 })
    await expect(runner.reanalyze(answer)).rejects.toMatchObject({ code: 'timeout' })
    expect(requests.filter(request => request === 'poll')).toHaveLength(12)
    stop()
    await finish(dependencies.jobRepo.findBySearchResultId(answer)!.id)
  })

  test('that was interrupted does not end with the earlier result', async () => {
    const id = queue('什么也没有提到。')
    await finish(id)
    dependencies.searchResultRepo.update(resultOf(id), { result_content: '净泉好用。' })
    const stop = misbehave(POLL, { body: '{"data":{"status":"failed","error_code":"INTERRUPTED"}}' })
    dependencies.jobRepo.resetForReanalysis(id)
    dependencies.jobRepo.markSubmitted(id, 'interrupted')
    await tick()
    stop()
    await finish(id)
    expect(dependencies.searchResultProdRepo.listBySearchResultId(resultOf(id))).toHaveLength(1)
  })
})

test('there is one runner, and it waits before its first tick', () => {
  vi.useFakeTimers()
  expect(getSearchResultAnalysisService).toThrow('SearchResultAnalysisService is not running')
  startSearchResultAnalysisService(dependencies)
  const running = getSearchResultAnalysisService()
  const processNext = vi.spyOn(running, 'processNext').mockResolvedValue()
  startSearchResultAnalysisService(dependencies)
  running.start()
  expect(getSearchResultAnalysisService()).toBe(running)
  vi.advanceTimersByTime(29_999)
  expect(processNext).not.toHaveBeenCalled()
  vi.advanceTimersByTime(30_001)
  expect(processNext).toHaveBeenCalledTimes(2)
  stopSearchResultAnalysisService()
  expect(vi.getTimerCount()).toBe(0)
})
