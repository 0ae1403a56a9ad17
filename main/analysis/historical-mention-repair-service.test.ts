import { beforeEach, expect, test } from 'vitest'
import {
  HISTORICAL_MENTION_REPAIR_SETTING_KEY,
  HistoricalMentionRepairService,
} from './historical-mention-repair-service'
import { IndexAggregationService } from './index-aggregation-service'
import type { AnalysisRepositories } from './repositories'
import { addAnswer, openAnalysisTest } from './testing'

let repositories: AnalysisRepositories
let repair: HistoricalMentionRepairService

beforeEach(() => {
  ;({ repositories } = openAnalysisTest())
  repair = new HistoricalMentionRepairService(repositories, new IndexAggregationService(repositories))
  return () => repositories.db.close()
})

const setVersion = (value: string) =>
  repositories.db
    .prepare('INSERT OR REPLACE INTO app_settings (key, value) VALUES (?, ?)')
    .run(HISTORICAL_MENTION_REPAIR_SETTING_KEY, value)
const rankingsOf = (id: string) =>
  repositories.searchResultProdRepo
    .listBySearchResultId(id)
    .map(row => [row.product_id, row.product_name, row.rank, row.sentiment])

test.each([
  ['', true],
  ['1', true],
  ['abc', true],
  ['0', true],
  ['2', false],
  ['2.5', false],
  ['10', false],
])('data of version %j needs the repair: %s', (version, needed) => {
  expect(repair.shouldRepair()).toBe(true)
  setVersion(version)
  expect(repair.shouldRepair()).toBe(needed)
})

test('the repair adds a ranking of the brand itself to old answers', () => {
  repositories.brandRepo.update('brand', { aliases: ['JQ', '泉'] })
  const product = repositories.productRepo.create({ brand_id: 'brand', name: '净泉 X5' }).id
  const add = (
    result_content: string | null,
    sentiment: number,
    ...rankings: [string | null, string, number | null, number | null][]
  ) => {
    const id = addAnswer(repositories.db, { result_content, sentiment, keywords: [[product, 1, '好']] })
    for (const [product_id, product_name, rank, sentiment] of rankings)
      repositories.searchResultProdRepo.create({
        search_result_id: id,
        product_id,
        product_name,
        rank,
        sentiment,
        competitor_brand_id: product_id === 'rival' ? 'rival' : null,
      })
    return id
  }
  const products = add('净泉和清溪', 0, [product, '净泉 X5', 1, 2], ['rival', '清溪', 3, 2])
  const unlinked = add(null, 1, [null, '无关', 3, 0], [null, 'jq pro', 2, 0], ['rival', '净泉清溪', 1, 2])
  const unnamed = add('泉水很好', 2)
  const silent = add('JQ', 2, ['brand', '净泉', null, null])

  expect(repair.repairAll()).toEqual({ repairedResultsCount: 4, affectedBrandsCount: 1 })
  expect(rankingsOf(products)).toEqual([
    ['rival', '清溪', 3, 2],
    ['brand', '净泉', 4, 1],
  ])
  expect(rankingsOf(unlinked)).toEqual([
    ['rival', '净泉清溪', 1, 2],
    ['brand', 'jq pro', 2, 0],
    [null, '无关', 3, 0],
  ])
  expect(rankingsOf(unnamed)).toEqual([])
  const answerOf = (id: string) => repositories.searchResultRepo.get(id)
  expect([products, unlinked, unnamed, silent].map(id => answerOf(id).sentiment)).toEqual([1, 0, 1, 2])
  expect(answerOf(silent).hit_alias).toEqual(['JQ'])
  expect(repositories.searchResultKeywordRepo.list()).toEqual([])
  expect(
    repositories.brandIndexRepo.findByUniqueKey({
      brand_id: 'brand',
      product_id: 'brand',
      platform_code: 'all',
      question_type: 0,
      record_date: new IndexAggregationService(repositories).extractRecordDate(answerOf(silent).completed_at),
    }),
  ).toMatchObject({ conversation_total_count: 3, mention_total_count: 3 })
  expect(repair.shouldRepair()).toBe(false)
})

test('a failure partway through changes nothing', () => {
  const id = addAnswer(repositories.db, { result_content: '净泉', rankings: [['rival', 1]] })
  repositories.db.exec(`CREATE TRIGGER fault BEFORE INSERT ON geo_emotion_indices
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
  const before = repositories.searchResultRepo.get(id)
  expect(() => repair.repairAll()).toThrow('disk full')
  expect(repositories.searchResultRepo.get(id)).toEqual(before)
  expect(rankingsOf(id)).toHaveLength(1)
  expect(repair.shouldRepair()).toBe(true)
})
