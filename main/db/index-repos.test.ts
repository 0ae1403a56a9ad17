import type { Database } from 'better-sqlite3'
import { beforeEach, expect, test, vi } from 'vitest'
import { log } from '../base/log'
import { GeoBrandIndicesRepo } from './geo-brand-indices-repo'
import { GeoContentChannelsRepo } from './geo-content-channels-repo'
import { GeoEmotionIndicesRepo } from './geo-emotion-indices-repo'
import { GeoPreferenceIndicesRepo } from './geo-preference-indices-repo'
import { SearchResultRefRepo } from './search-result-ref-repo'
import { SearchResultRepo } from './search-result-repo'
import { insertBrand, openTestDatabase } from './testing'

let db: Database
let mentions: GeoBrandIndicesRepo
let emotions: GeoEmotionIndicesRepo
let preferences: GeoPreferenceIndicesRepo

beforeEach(() => {
  db = openTestDatabase()
  mentions = new GeoBrandIndicesRepo(db)
  emotions = new GeoEmotionIndicesRepo(db)
  preferences = new GeoPreferenceIndicesRepo(db)
  insertBrand(db, 'brand')
  return () => db.close()
})

const daysOf = (rows: { record_date: string }[]) => rows.map(row => row.record_date)

test('a row is found by its key, even without a product', () => {
  const first = mentions.upsert({ brand_id: 'brand', record_date: '2026-03-01', top_mention_count: 1 })
  expect(first).toMatchObject({
    platform_code: 'all',
    question_type: 0,
    product_id: null,
    mention_total_count: 0,
  })
  const second = mentions.upsert({ brand_id: 'brand', record_date: '2026-03-01', mention_total_count: 3 })
  expect(second).toMatchObject({ id: first.id, mention_total_count: 3, top_mention_count: 1 })
  expect(mentions.list()).toHaveLength(1)

  const emotion = { product_id: 'brand', record_time: '2026-03-01' }
  expect(emotions.upsert(emotion)).toMatchObject({ platform_code: 'all', positive_keyword: null })
  expect(emotions.upsert({ ...emotion, neutral_count: 2 }).id).toBe(
    emotions.findByUniqueKey(emotions.list()[0]!)!.id,
  )
})

test('a counter never falls below 0', () => {
  const warn = vi.spyOn(log, 'warn')
  const key = {
    brand_id: 'b',
    product_id: 'b',
    platform_code: 'all',
    question_type: 0,
    record_date: '2026-03-01',
  }
  const delta = (count: number) => ({
    mention_total_count: count,
    top_mention_count: count,
    top_three_mention_count: 0,
    conversation_total_count: 1,
    related_dialogues: 0,
  })
  mentions.upsertWithDelta(key, delta(-1))
  expect(mentions.findByUniqueKey(key)).toMatchObject({ mention_total_count: 0, conversation_total_count: 1 })
  expect(warn).not.toHaveBeenCalled()

  mentions.upsertWithDelta(key, delta(-1))
  expect(mentions.findByUniqueKey(key)).toMatchObject({ mention_total_count: 0, conversation_total_count: 2 })
  expect(warn.mock.calls.map(([text]) => text)).toEqual([
    'brand_index mention_total_count would go negative: 0 + -1, clamping to 0',
    'brand_index top_mention_count would go negative: 0 + -1, clamping to 0',
  ])
  mentions.upsertWithDelta(key, delta(2))
  expect(mentions.findByUniqueKey(key)).toMatchObject({ mention_total_count: 2 })
  warn.mockRestore()
})

test('rows are found by day, platform and question type', () => {
  for (const record_date of ['2026-03-01', '2026-03-02', '2026-03-03'])
    for (const platform_code of ['qwen', 'all'])
      for (const question_type of [0, 1]) {
        mentions.create({ brand_id: 'brand', product_id: 'brand', platform_code, question_type, record_date })
        mentions.create({ brand_id: 'rival', product_id: 'rival', platform_code, question_type, record_date })
        if (question_type === 0)
          emotions.create({ product_id: 'brand', platform_code, record_time: record_date })
      }
  const find = (products: string[], platform: string, type?: number) =>
    mentions.findByStats('brand', products, platform, '2026-03-01', '2026-03-02', type)
  expect(daysOf(find(['brand'], 'all'))).toEqual(['2026-03-01', '2026-03-01', '2026-03-02', '2026-03-02'])
  expect(daysOf(find(['brand'], 'qwen', 0))).toEqual(['2026-03-01', '2026-03-02'])
  expect(find([], 'all')).toEqual([])
  expect(mentions.findByDateRange('brand', '2026-03-03', '2026-03-09', 'all', 1)).toHaveLength(1)

  const feelings = (platform: string) =>
    emotions.findByStats(['brand'], platform, '2026-03-01', '2026-03-02').map(row => row.platform_code)
  expect(feelings('all').sort()).toEqual(['all', 'qwen'])
  expect(feelings('qwen')).toEqual(['qwen'])

  mentions.deleteByDate('brand', '2026-03-01')
  expect(find(['brand'], 'all')).toHaveLength(2)
  expect(mentions.listByBrandId('rival')).toHaveLength(12)
  emotions.deleteByDate('brand', '2026-03-01')
  expect(feelings('all')).toEqual([])
})

test('channels are ranked by their references, with the articles that are cited', () => {
  const channels = new GeoContentChannelsRepo(db)
  const answer = new SearchResultRepo(db).create({
    brand_id: 'brand',
    platform_code: 'qwen',
    completed_at: '2026-03-02T15:59:59.999Z',
  })
  const ids = Array.from({ length: 15 }, (_, i) => channels.resolveByDomain(`site${i}.com`, `${i}`).id)
  const key = { brand_id: 'brand', platform_code: 'all', question_type: 0 }
  ids.forEach((content_channel_id, i) => {
    for (const record_date of ['2026-03-01', '2026-03-02'])
      preferences.upsertWithDelta(
        { ...key, content_channel_id, record_date },
        { ref_website_count: 20 - i, conversation_total_count: 1 },
      )
    for (const url_hash of i ? ['a', 'a', 'b'] : [undefined])
      new SearchResultRefRepo(db).create({ search_result_id: answer.id, content_channel_id, url_hash })
  })
  const rank = (start: string, end: string, page: number, type?: number) =>
    preferences.getWebsiteRankStats('brand', 'all', start, end, page, 10, type)

  const first = rank('2026-03-01', '2026-03-02', 1)
  expect(first.items.slice(0, 2)).toEqual([
    { content_channel_id: ids[0], ref_website_count: 40, citation_count: 0 },
    { content_channel_id: ids[1], ref_website_count: 38, citation_count: 2 },
  ])
  const second = rank('2026-03-01', '2026-03-02', 2)
  expect(second.total).toBe(15)
  expect(second.items.map(item => item.content_channel_id)).toEqual(ids.slice(10))
  expect(rank('2026-03-01', '2026-03-01', 1).items[1]).toMatchObject({
    ref_website_count: 19,
    citation_count: 0,
  })
  expect(rank('2026-03-01', '2026-03-02', 1, 1)).toEqual({ items: [], total: 0 })
})
