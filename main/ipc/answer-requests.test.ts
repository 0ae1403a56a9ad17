import { expect, test } from 'vitest'
import { createAnalysis } from '../analysis/analysis'
import { slowQueries } from '../analysis/slow-queries'
import { insertBrand, openTestDatabase } from '../db/testing'
import { registerAnswerRequests } from './answer-requests'
import { registerInsightRequests } from './insight-requests'
import { createTestApplication } from './testing'

const brandId = '6b8f0c1e-1111-4222-8333-444455556666'

function setUp() {
  const analysis = createAnalysis({ db: openTestDatabase(), userDataDir: '/nowhere', isServiceLocal: true })
  const { repositories } = analysis
  insertBrand(repositories.db, brandId)
  const { application, ask } = createTestApplication()
  registerAnswerRequests(application.ipc, repositories)
  registerInsightRequests(application.ipc, analysis, {
    read: async (name, query) => slowQueries(repositories)[name](query as never) as never,
  })
  return { ask, productId: repositories.productRepo.create({ brand_id: brandId, name: '壶' }).id }
}

test('index rows are listed by day and platform, or all of them', async () => {
  const { ask, productId } = setUp()
  const days = ['2025-01-01', '2025-01-02', '2025-01-03']
  for (const record_date of days)
    for (const platform_code of ['all', 'kimi'])
      await ask('brand-indices:upsert', { brand_id: brandId, platform_code, record_date })
  for (const record_time of days)
    await ask('emotion:upsert', { product_id: record_time === days[1] ? productId : brandId, record_time })

  const listed = async (area: string, query: object) => {
    const { data } = await ask(`${area}:list`, { brandId, ...query })
    return data.map((row: any) => `${row.record_date ?? row.record_time} ${row.platform_code}`)
  }
  const range = { startDate: days[0], endDate: days[1] }
  expect(await listed('brand-indices', {})).toHaveLength(6)
  expect(await listed('brand-indices', { startDate: days[0] })).toHaveLength(6)
  expect(await listed('brand-indices', range)).toEqual([`${days[0]} all`, `${days[1]} all`])
  expect(await listed('brand-indices', { ...range, platformCode: 'kimi' })).toHaveLength(2)
  expect(await listed('emotion', {})).toEqual(days.map(day => `${day} all`))
  expect(await listed('emotion', { ...range, endDate: days[2] })).toEqual([
    `${days[0]} all`,
    `${days[1]} all`,
  ])
})

test('a dashboard query defaults to all platforms and needs a bounded time range', async () => {
  const { ask } = setUp()
  const window = { brandId, startTime: 0, endTime: 86_400 }
  for (const [platform_code, conversation_total_count] of [
    ['all', 2],
    ['kimi', 1],
  ]) {
    const row = { brand_id: brandId, product_id: brandId, record_date: '1970-01-02' }
    await ask('brand-indices:upsert', { ...row, platform_code, conversation_total_count })
  }
  const conversations = async (platformCode?: string) =>
    (await ask('brand-indices:overview', { ...window, platformCode })).data.ai_conversation_count
  expect([await conversations(), await conversations('kimi')]).toEqual([2, 1])

  expect((await ask('brand-indices:overview', { ...window, endTime: 1e15 })).error?.code).toBe('validation')
  expect((await ask('brand-indices:reanalyze', { brandId, resultId: 'a' })).error?.message).toBe(
    'SearchResultAnalysisService is not running',
  )
  expect((await ask('brand-indices:relatedArticles', { resultId: 'a' })).data).toEqual({
    items: [],
    page_info: { page_no: 1, page_size: 10, total_item_count: 0 },
  })
  expect((await ask('emotion:answerDetail', { id: 'a' })).error?.code).toBe('not_found')
})

test('answers are filtered by emotion, and their sources are read page by page', async () => {
  const { ask } = setUp()
  const create = async (area: string, fields: object) => (await ask(`${area}:create`, fields)).data.id
  const answers: string[] = []
  for (const sentiment of [0, 1, 2]) {
    const answer = { brand_id: brandId, platform_code: 'kimi', question: '哪个好？', status: 'completed' }
    const id = await create('search-results', { ...answer, completed_at: '1970-01-01T08:00:00.000Z' })
    await create('search-result-prods', { search_result_id: id, product_id: brandId, sentiment })
    answers.push(id)
  }
  const found = async (emotionCategory?: number) => {
    const { data } = await ask('emotion:answers', { brandId, startTime: 0, endTime: 86_400, emotionCategory })
    return data.item.map((answer: any) => answer.id).sort()
  }
  for (const [emotion, id] of answers.entries()) expect(await found(emotion)).toEqual([id])
  for (const any of [3, undefined]) expect(await found(any)).toEqual(answers.toSorted())

  const [id] = answers
  const urls = ['https://a.cn/1', 'https://a.cn/2', 'https://a.cn/3']
  for (const ref_url of urls) await create('search-result-refs', { search_result_id: id, ref_url })
  for (const [channel, answer] of Object.entries({
    'emotion:relatedArticles': { id },
    'brand-indices:relatedArticles': { resultId: id },
  })) {
    const pages = [1, 2].map(pageNo => ask(channel, { ...answer, pageNo, pageSize: 2 }))
    const items = (await Promise.all(pages)).map(({ data }) => data.items.map((item: any) => item.ref_url))
    expect(items.map(({ length }) => length)).toEqual([2, 1])
    expect(items.flat().sort()).toEqual(urls)
  }
})

test('an answer is stored, listed and deleted with its records', async () => {
  const { ask } = setUp()
  const value = async (channel: string, input?: object) => {
    const { data, error } = await ask(channel, input)
    expect(error).toBeUndefined()
    return data
  }
  const answer = await value('search-results:create', {
    brand_id: brandId,
    platform_code: 'kimi',
    question: '哪个牌子好？',
  })
  expect(await value('search-results:list', { brandId })).toEqual([answer])
  expect(await value('search-results:get', { id: answer.id })).toEqual(answer)
  const channel = await value('content-channels:create', { domain: 'a.cn', name: '甲站' })
  expect(await value('content-channels:list')).toEqual([channel])
  expect(await value('content-channels:get', { id: channel.id })).toEqual(channel)
  expect(await value('content-channels:getByIDs', { ids: [channel.id, 'gone'] })).toEqual([channel])

  const records = {
    'search-result-prods': { product_name: '净泉', rank: 1 },
    'search-result-refs': { ref_url: 'https://a.cn/1', ref_title: '测评' },
    'search-result-keywords': { keyword: '安静', sentiment_type: 2 },
  }
  const answerOf = { searchResultId: answer.id }
  for (const [area, fields] of Object.entries(records)) {
    const record = await value(`${area}:create`, { search_result_id: answer.id, ...fields })
    expect(record).toMatchObject({ search_result_id: answer.id, ...fields })
    expect(await value(`${area}:list`, answerOf)).toEqual([record])
  }
  await value('search-results:delete', { id: answer.id })
  expect(await value('search-results:list', { brandId })).toEqual([])
  for (const area of Object.keys(records)) expect(await value(`${area}:list`, answerOf)).toEqual([])
})
