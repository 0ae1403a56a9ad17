import { beforeEach, expect, test, vi } from 'vitest'
import type { DeepAnalysisResult } from '../../common/schemas/deep-analysis'
import { log } from '../base/log'
import { IndexAggregationService } from './index-aggregation-service'
import type { AnalysisRepositories } from './repositories'
import { persistAnalysisResult, validateDeepAnalysisResult } from './store-result'
import { addAnswer, indexRows, openAnalysisTest } from './testing'

let repositories: AnalysisRepositories

beforeEach(() => {
  ;({ repositories } = openAnalysisTest())
  return () => repositories.db.close()
})

const nothing: DeepAnalysisResult = { summary: '', keywords: [], sentiments: [], channels: [], products: [] }
function store(
  search_result_id: string,
  result: Partial<DeepAnalysisResult>,
  options?: { deaggregateFirst: boolean },
) {
  const job =
    repositories.jobRepo.createIfAbsent({ search_result_id, brand_id: 'brand' }) ??
    repositories.jobRepo.findBySearchResultId(search_result_id)!
  const indices = new IndexAggregationService(repositories)
  persistAnalysisResult(repositories, indices, job, { ...nothing, ...result }, options)
  return repositories.jobRepo.get(job.id).status
}

test('a result replaces the earlier one', () => {
  repositories.brandRepo.update('brand', { aliases: ['JQ'] })
  const id = addAnswer(repositories.db, {
    result_content: 'JQ 好',
    rankings: [['rival', 1]],
    keywords: [['rival', 1, '旧']],
  })
  const result: Partial<DeepAnalysisResult> = {
    summary: '摘要',
    keywords: ['净水器'],
    products: [
      { id: 'x1', name: 'JQ Pro', rank: 2 },
      { id: null, name: '清溪', rank: 1 },
      { id: 'x2', name: '无关', rank: 3 },
    ],
    sentiments: [
      { product_id: 'brand', sentiment: 2, sentiment_kws: [{ sentiment: 1, keyword: '静音' }] },
      { product_id: 'x1', sentiment: 0, sentiment_kws: [{ sentiment: 2, keyword: '贵' }] },
      { product_id: 'x2', sentiment: 0, sentiment_kws: [{ sentiment: 2, keyword: '差' }] },
    ],
  }
  for (const options of [undefined, { deaggregateFirst: true }])
    expect(store(id, result, options)).toBe('completed')

  const rankings = repositories.searchResultProdRepo.listBySearchResultId(id)
  expect(
    rankings.map(row => [row.product_id, row.competitor_brand_id, row.product_name, row.rank, row.sentiment]),
  ).toEqual([
    ['rival', 'rival', '清溪', 1, 1],
    ['brand', null, '净泉', 2, 2],
  ])
  const keywords = repositories.searchResultKeywordRepo.listBySearchResultId(id)
  expect(keywords.map(row => [row.product_id, row.sentiment_type, row.keyword])).toEqual([
    ['brand', 1, '静音'],
    ['brand', 2, '贵'],
  ])
  expect(repositories.searchResultRepo.get(id)).toMatchObject({
    result_summary: '摘要',
    sentiment: 2,
    hit_keywords: ['净水器'],
    hit_alias: ['JQ'],
  })
  const day = repositories.brandIndexRepo.list().filter(row => row.platform_code === 'all')
  expect(day.map(row => [row.product_id, row.mention_total_count]).sort()).toEqual([
    ['brand', 1],
    ['rival', 1],
  ])
})

test('references are linked to the sites named by the service or an earlier answer', () => {
  const { contentChannelRepo, searchResultRefRepo } = repositories
  const known = contentChannelRepo.resolveByDomain('known.com', '旧名').id
  const id = addAnswer(repositories.db)
  const refer = (ref_url: string, content_channel_id?: string) =>
    searchResultRefRepo.create({ search_result_id: id, ref_url, content_channel_id }).id
  const references = {
    named: refer('https://WWW.Named.com:8080/a'),
    known: refer('https://known.com/b'),
    unknown: refer('https://named.com/c'),
    unreadable: refer('named.com'),
    filed: refer('https://www.named.com/d', known),
  }
  store(id, {
    channels: [
      { domain: 'www.named.com', name: '', alias: ['别名'] },
      { domain: 'other.com', name: '其他' },
    ],
  })
  const named = contentChannelRepo.getByDomain('www.named.com')!
  expect(named).toMatchObject({ name: 'www.named.com', url: null, alias: '["别名"]' })
  const channelOf = (reference: string) => searchResultRefRepo.get(reference).content_channel_id
  expect(Object.values(references).map(channelOf)).toEqual([named.id, known, null, null, known])
})

test('the indices equal a full recount after new, repeated, re-analysed and deleted answers', () => {
  const storeAndCompare = (id: string, result: Partial<DeepAnalysisResult>, deaggregateFirst = false) => {
    store(id, result, { deaggregateFirst })
    const stored = indexRows(repositories.db)
    new IndexAggregationService(repositories).backfillIndices()
    expect(stored).toEqual(indexRows(repositories.db))
    expect(repositories.preferenceIndexRepo.list()).not.toEqual([])
  }
  const praising = (id: string): Partial<DeepAnalysisResult> => ({
    products: [{ id, name: id, rank: 1 }],
    sentiments: [{ product_id: id, sentiment: 2, sentiment_kws: [{ sentiment: 1, keyword: '静音' }] }],
  })
  const [first, second, third, fourth] = [['a.com', 'a.com', 'b.com'], ['a.com'], ['c.com'], ['a.com']].map(
    channels => addAnswer(repositories.db, { channels, completed_at: '2025-03-01T02:00:00.000Z' }),
  )
  repositories.searchResultRefRepo.create({ search_result_id: first, ref_url: 'https://named-later.com/' })
  storeAndCompare(first, praising('rival'))
  storeAndCompare(second, praising('brand'))
  storeAndCompare(second, praising('brand'))
  storeAndCompare(first, { ...praising('brand'), channels: [{ domain: 'named-later.com', name: '' }] }, true)
  storeAndCompare(second, {}, true)
  // This answer was never counted, so subtracting it takes away a citation of another answer.
  storeAndCompare(fourth, {}, true)
  repositories.searchResultRepo.delete(first)
  storeAndCompare(third, {})
  repositories.searchResultRepo.delete(second)
  storeAndCompare(third, praising('other'), true)
})

test('an answer whose product was deleted keeps its data', () => {
  const warn = vi.spyOn(log, 'warn')
  const id = addAnswer(repositories.db, { result_summary: 's' })
  repositories.db.pragma('foreign_keys = OFF')
  repositories.searchResultRepo.update(id, { product_id: 'gone' })
  expect(store(id, { summary: 'new' })).toBe('completed')
  expect(repositories.searchResultRepo.get(id).result_summary).toBe('s')
  expect(warn).toHaveBeenCalledOnce()
  warn.mockRestore()
})

test('each section of a result is validated separately', () => {
  const product = { id: null, name: 'x', rank: 1, is_recommended: true, more: 1 }
  expect(
    validateDeepAnalysisResult({ ...nothing, geo_search_result_id: null, products: [product] }),
  ).toMatchObject({
    products: [{ id: null, name: 'x', rank: 1 }],
  })
  const broken = { ...nothing, summary: undefined, channels: [{ domain: 'a.com', name: 'a', url: null }] }
  expect(() => validateDeepAnalysisResult(broken)).toThrow(
    expect.objectContaining({
      message: 'DeepAnalysis 返回结果格式无效',
      details: { error: expect.stringMatching(/^summary: .+; channels\.0\.url: .+$/) },
    }),
  )
})
