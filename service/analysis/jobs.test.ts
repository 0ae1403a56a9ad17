import { join } from 'node:path'
import { json as readJson } from 'node:stream/consumers'
import Database from 'better-sqlite3'
import { expect, test, vi } from 'vitest'
import { AI_PLATFORMS } from '../../common/ai-platforms'
import { deepAnalysisResultSchema } from '../../common/schemas/deep-analysis'
import type { RunningService } from '../index'
import {
  callApi,
  startPlatform,
  startTestModel,
  startTestService,
  temporaryFolder,
  writeServiceSettings,
} from '../testing'

const request = (idempotency_key: string, content = '砚光照度高，禾烛也不错。') => ({
  idempotency_key,
  request: {
    content,
    products: [
      { id: 'brand', name: '禾烛', aliases: ['HeZhu'] },
      { id: 'rival', name: '砚光', aliases: [] },
      { id: 'other', name: '朗书', aliases: [] },
    ],
    keywords: ['台灯'],
    sources: ['https://www.zhihu.com/question/1', 'https://home.example/a?b=1'],
  },
  geo_context: {
    search_result_id: 'answer-1',
    question: '哪款台灯护眼？',
    main_products: [{ id: 'product', name: '小烛', aliases: ['XZ1'] }],
    source_titles: { 'https://home.example/a?b=1': '家长实测 - 都市家居周刊' },
  },
  usage_run_id: 'run',
  usage_source: 'search_result_analysis',
})

vi.spyOn(console, 'error')

const submit = (service: RunningService, token: string, json: object) =>
  callApi(service, 'v1/deep-analysis/jobs', { token, json })
const poll = (service: RunningService, token: string, id: string) =>
  vi.waitFor(async () => {
    const reply = await callApi(service, `v1/deep-analysis/jobs/${id}`, { token })
    expect(reply.data?.status).not.toBe('running')
    return reply
  }, 10_000)

test('a job returns its result only to its own account, and is reused for the same key', async () => {
  const service = await startTestService()
  const { access_token: token } = await service.signUp('lin')
  const { data } = await submit(service, token, request('k1'))
  const finished = await poll(service, token, data.job_id)
  expect(finished.data.status).toBe('succeeded')
  const result = deepAnalysisResultSchema.parse(finished.data.result)
  expect(result.products.map(({ id }) => id)).toEqual(['rival', 'brand'])
  expect(result.channels).toEqual([
    { domain: 'www.zhihu.com', name: '知乎', url: 'https://www.zhihu.com' },
    { domain: 'home.example', name: '都市家居周刊', url: 'https://home.example' },
  ])

  expect((await submit(service, token, request('k1'))).data).toMatchObject({
    job_id: data.job_id,
    reused: true,
  })
  expect((await submit(service, token, request('k2', ' '))).message).toBe('搜索内容不能为空')
  const { access_token: other } = await service.signUp('wang')
  expect((await callApi(service, `v1/deep-analysis/jobs/${data.job_id}`, { token: other })).status).toBe(403)
  expect((await callApi(service, 'v1/deep-analysis/jobs/none', { token })).status).toBe(404)
})

test("the model's findings are read tolerantly, and a job without any is started again", async () => {
  const answer = `好的：
\`\`\`json
{"summary": "两款台灯", "keywords": ["台灯", "别的"],
 "products": [{"name": "hezhu ", "rank": "3"}, {"id": 4, "rank": 1}, {"id": "砚光", "rank": "1"}, {"id": 2, "rank": 2},
   {"id": 3, "rank": null}, {"id": "x"}, {"name": "别家", "rank": 1}, {}],
 "sentiments": [
   {"product_id": "1", "sentiment": "正面", "sentiment_kws": [
     {"sentiment": "正面", "keyword": "不错"}, {"sentiment": "负面", "keyword": "偏贵"}, {"sentiment": 1}]},
   {"product_id": "砚光", "sentiment": "negative"}, {"product_id": 3, "sentiment": "中性"}]}
\`\`\`
说明：{}里是分析结果。`
  const model = await startTestModel(['我不会 JSON', answer], { provider: 'deepseek' })
  const service = await startTestService({ settings: model.settings })
  const { access_token: token } = await service.signUp('lin')

  const first = await submit(service, token, request('k1'))
  const failed = await poll(service, token, first.data.job_id)
  expect(failed.data).toEqual({
    status: 'failed',
    result: null,
    error_code: 'LLM_REQUEST_FAILED',
    error_message: '分析模型没有按要求的格式回答',
  })

  const second = await submit(service, token, request('k1'))
  expect(second.data.reused).toBe(false)
  const { data } = await poll(service, token, second.data.job_id)
  const { content, products, keywords } = request('').request
  const { body } = model.requests[1]
  // Thinking would make every analysis slower and more expensive.
  expect(body).toMatchObject({
    temperature: 0,
    response_format: { type: 'json_object' },
    thinking: { type: 'disabled' },
  })
  expect(JSON.parse(String(body.messages.at(-1)!.content))).toEqual({
    候选: products.map((product, i) => ({
      ...product,
      id: i + 1,
      ...(product.id === 'brand' && { 旗下产品: ['小烛', 'XZ1'] }),
    })),
    关键词: keywords,
    提问: '哪款台灯护眼？',
    回答: content,
  })
  expect(deepAnalysisResultSchema.parse(data.result)).toMatchObject({
    summary: '两款台灯',
    products: [
      { id: 'rival', rank: 1 },
      { id: 'brand', rank: 2 },
    ],
    sentiments: [
      {
        product_id: 'brand',
        sentiment: 2,
        sentiment_kws: [
          { sentiment: 1, keyword: '不错' },
          { sentiment: 2, keyword: '偏贵' },
        ],
      },
      { product_id: 'rival', sentiment: 0, sentiment_kws: [] },
    ],
    keywords: ['台灯'],
  })
})

test.each([
  // The second candidate is listed once for each of its two products.
  ['["禾烛", "砚光"]', '[{"id": 3}, {"id": 1, "rank": 5}, {"id": 2, "rank": 3}, {"id": 2, "rank": 2}]'],
  ['["甲", "砚光", "甲", "乙", "禾烛"]', '[{"id": 1, "rank": 1}, {"id": 2, "rank": 4}, {"id": 3}]'],
])('the rank is the place among all brands that the answer names: %s', async (brands, products) => {
  const findings = `{"summary": "摘要", "brands": ${brands}, "products": ${products}}`
  const model = await startTestModel([findings], { provider: 'deepseek' })
  const service = await startTestService({ settings: model.settings })
  const { access_token: token } = await service.signUp('lin')
  const { data } = await submit(service, token, request('k1'))
  expect((await poll(service, token, data.job_id)).data.result.products).toMatchObject([
    { id: 'rival', rank: 2 },
    { id: 'brand', rank: 4 },
    { id: 'other', rank: 5 },
  ])
})

test.each(AI_PLATFORMS)('$code accepts the request for an analysis at once', async ({ code }) => {
  const model = await startTestModel(['{"summary":"摘要"}'], { provider: code })
  const service = await startTestService({ settings: model.settings })
  const { access_token: token } = await service.signUp('lin')
  const { data } = await submit(service, token, request('k1'))
  expect((await poll(service, token, data.job_id)).data.status).toBe('succeeded')
  expect(model.requests).toHaveLength(1)
})

test("an answer that the model's moderation refuses gets the built-in analysis", async () => {
  const model = await startTestModel([{ status: 400, message: 'Content Exists Risk' }], {
    provider: 'deepseek',
  })
  const service = await startTestService({ settings: model.settings })
  const { access_token: token } = await service.signUp('lin')
  const { data } = await submit(service, token, request('k1'))
  const { status, result } = (await poll(service, token, data.job_id)).data
  expect(status).toBe('succeeded')
  expect(result.products.map(({ id }: { id: string }) => id)).toEqual(['rival', 'brand'])
})

test.each([
  [
    'gets the built-in analysis',
    '{"summary":"摘要"}',
    { status: 'succeeded', result: { products: [{}, {}] } },
  ],
  [
    'waits if the model fails with any answer',
    '都不会',
    { status: 'running', error_message: '分析模型没有按要求的格式回答，请检查设置文件里的网址和模型' },
  ],
])('an answer that the model twice fails to analyse %s', async (_, replyToSample, expected) => {
  const model = await startTestModel(['我不会 JSON', '还是不会', replyToSample], { provider: 'deepseek' })
  const service = await startTestService({ settings: model.settings })
  const { access_token: token } = await service.signUp('lin')
  const first = await submit(service, token, request('k1'))
  expect((await poll(service, token, first.data.job_id)).data.status).toBe('failed')
  const { data } = await submit(service, token, request('k1'))
  await expect
    .poll(async () => (await callApi(service, `v1/deep-analysis/jobs/${data.job_id}`, { token })).data)
    .toMatchObject(expected)
})

test('an analysis waits until the model exists, has credit and time and accepts the key, and is then made once', async () => {
  const refusals = [402, 401, 403, 404, 429, 503]
  const content = '{"summary":"摘要","products":[],"sentiments":[],"keywords":[]}'
  let answers = 0
  const url = await startPlatform((_, response) => {
    response.statusCode = refusals.shift() ?? 200
    if (response.statusCode === 200) answers++
    response.end(JSON.stringify({ choices: [{ message: { content } }] }))
  })
  let clock = 0
  const service = await startTestService({
    settings: { ANALYSIS_URL: url, ANALYSIS_MODEL: 'm', ANALYSIS_KEY: 'k' },
    now: () => Date.now() + clock,
  })
  const { access_token: token } = await service.signUp('lin')
  const { data } = await submit(service, token, request('k1'))
  await expect
    .poll(async () => (await callApi(service, `v1/deep-analysis/jobs/${data.job_id}`, { token })).data)
    .toMatchObject({ status: 'running', error_message: '分析模型 账户余额不足，请先充值：HTTP 402' })
  const statusLater = async () => {
    clock += 31_000
    return (await callApi(service, `v1/deep-analysis/jobs/${data.job_id}`, { token })).data.status
  }
  await expect.poll(statusLater).toBe('succeeded')
  expect(refusals).toEqual([])
  await statusLater()
  await poll(service, token, (await submit(service, token, request('k2'))).data.job_id)
  expect(answers).toBe(2)
})

/** Starts a model that answers with the status which the function returns, and submits jobs with the given keys. */
async function openModel(keys: string[], statusOf: (content: string) => number) {
  const asked: string[] = []
  const url = await startPlatform(async (incoming, response) => {
    const { messages }: any = await readJson(incoming)
    const { 回答: content } = JSON.parse(messages.at(-1).content)
    asked.push(content)
    response.statusCode = statusOf(content)
    response.end(JSON.stringify({ choices: [{ message: { content: '{"summary":"摘要"}' } }] }))
  })
  let clock = 0
  const service = await startTestService({
    settings: { ANALYSIS_URL: url, ANALYSIS_MODEL: 'm', ANALYSIS_KEY: 'k' },
    now: () => Date.now() + clock,
    accessTokenSeconds: 1e6,
  })
  const { access_token: token } = await service.signUp('lin')
  const ids: string[] = []
  for (const key of keys) ids.push((await submit(service, token, request(key, key))).data.job_id)
  return {
    asked,
    pass(ms: number) {
      clock += ms
    },
    /** Returns the job's state in the replies to one poll of each job. */
    async pollAll() {
      const replies = []
      for (const id of ids)
        replies.push((await callApi(service, `v1/deep-analysis/jobs/${id}`, { token })).data.status)
      return replies
    },
  }
}

test('an answer that the model always refuses is tried ever more rarely, and the others pass', async () => {
  const { asked, pass, pollAll } = await openModel(['坏', '好'], content => (content === '坏' ? 502 : 200))
  await expect.poll(pollAll).toEqual(['running', 'succeeded'])
  for (let minutes = 0; minutes < 3 * 24 * 60; minutes += 15) {
    pass(15 * 60_000)
    await pollAll()
  }
  expect(asked.filter(content => content === '坏').length).toSatisfy(times => times > 5 && times < 15)
})

test('while the key has no credit, one analysis at a time tries whether it has', async () => {
  let status = 402
  const { asked, pass, pollAll } = await openModel(['一', '二', '三'], () => status)
  await expect.poll(() => asked.length).toBeGreaterThan(0)
  const tried: string[] = []
  while (tried.length < 3) {
    const before = asked.length
    pass(31_000)
    await pollAll()
    await pollAll()
    await expect.poll(() => asked.length).toBe(before + 1)
    tried.push(asked.at(-1)!)
  }
  expect(tried.sort()).toEqual(['一', '三', '二'])

  status = 200
  pass(31_000)
  await expect.poll(pollAll).toEqual(['succeeded', 'succeeded', 'succeeded'])
})

test.each([
  ['after half a minute', 31_000],
  ['once the clock has been set back', -8 * 3_600_000],
])(
  'an analysis waits until a mistake in the settings has been corrected, and goes on %s',
  async (_, change) => {
    const model = await startTestModel(['{"summary":"模型的摘要"}'], { provider: 'deepseek' })
    const dataFolder = temporaryFolder()
    writeServiceSettings(dataFolder, { ...model.settings, ANALYSIS_OPTIONS: '{temperature:0}' })
    let clock = 0
    const service = await startTestService({ dataFolder, now: () => Date.now() + clock })
    const { access_token: token } = await service.signUp('lin')
    const { data } = await submit(service, token, request('k1'))
    const path = `v1/deep-analysis/jobs/${data.job_id}`
    expect((await callApi(service, path, { token })).data).toMatchObject({
      status: 'running',
      error_message: '设置文件里的 ANALYSIS_OPTIONS 不是有效的 JSON',
    })

    writeServiceSettings(dataFolder, model.settings)
    clock = change
    expect((await poll(service, token, data.job_id)).data.result.summary).toBe('模型的摘要')
  },
)

test('a result that cannot be stored, as on a full disk, is kept and stored later', async () => {
  const model = await startTestModel(['{"summary":"模型的摘要"}'], { provider: 'deepseek' })
  const dataFolder = temporaryFolder()
  let clock = 0
  const service = await startTestService({
    dataFolder,
    settings: model.settings,
    now: () => Date.now() + clock,
  })
  const { access_token: token } = await service.signUp('lin')
  const db = new Database(join(dataFolder, 'service.db'))
  db.exec("CREATE TRIGGER full BEFORE UPDATE ON analysis_jobs BEGIN SELECT raise(ABORT, 'disk is full'); END")
  const { data } = await submit(service, token, request('k1'))
  await expect.poll(() => vi.mocked(console.error).mock.calls.flat().join()).toContain('disk is full')
  db.exec('DROP TRIGGER full')
  db.close()
  clock = 31_000
  expect((await poll(service, token, data.job_id)).data.result.summary).toBe('模型的摘要')
  expect(model.requests).toHaveLength(1)
})

test.each([
  ['', '模型的摘要'],
  ['local', '砚光照度高，禾烛也不错。'],
])(
  "a provider's key also pays for the analysis, unless it is set to local (%j)",
  async (ANALYSIS, summary) => {
    const model = await startTestModel(['{"summary":"模型的摘要"}'], { provider: 'deepseek' })
    const service = await startTestService({ settings: { ANALYSIS, ...model.settings } })
    const { access_token: token } = await service.signUp('lin')
    const { data } = await submit(service, token, request('k1'))
    expect((await poll(service, token, data.job_id)).data.result.summary).toBe(summary)
  },
)
