import type { Database } from 'better-sqlite3'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { log } from '../base/log'
import { insertBrand } from '../db/testing'
import { areIndicesMissing, IndexAggregationService } from './index-aggregation-service'
import type { AnalysisRepositories } from './repositories'
import { addAnswer, indexRows, openAnalysisTest } from './testing'

const DAY = '2026-03-02'
const morning = { completed_at: '2026-03-02T01:00:00.000Z' }

let db: Database
let repositories: AnalysisRepositories
let indices: IndexAggregationService

beforeEach(() => {
  ;({ db, repositories } = openAnalysisTest())
  indices = new IndexAggregationService(repositories)
  return () => db.close()
})

const mention = (subjectId: string, platform = 'all', day = DAY, productId = subjectId) =>
  db
    .prepare(
      `SELECT conversation_total_count, mention_total_count, top_mention_count, top_three_mention_count,
        related_dialogues
      FROM geo_brand_indices WHERE brand_id = ? AND product_id = ? AND platform_code = ? AND record_date = ?`,
    )
    .raw()
    .get(subjectId, productId, platform, day)
const emotion = (subjectId: string) =>
  repositories.emotionIndexRepo.findByUniqueKey({
    product_id: subjectId,
    platform_code: 'all',
    record_time: DAY,
  })
const recount = () => indices.recalculateDayIndices('brand', DAY)

describe('mentions', () => {
  test('count the brand and each competitor once, per platform and in the total', () => {
    addAnswer(db, {
      ...morning,
      rankings: [
        ['brand', 2],
        ['rival', 4],
        ['rival', 1],
        ['since removed', 1],
      ],
    })
    recount()
    for (const platform of ['qwen', 'all']) {
      expect(mention('brand', platform)).toEqual([1, 1, 0, 1, 1])
      expect(mention('rival', platform)).toEqual([0, 1, 1, 1, 1])
    }
    expect(repositories.brandIndexRepo.list()).toHaveLength(4)
  })

  test("have no rank when the brand's ranking has none", () => {
    addAnswer(db, {
      ...morning,
      rankings: [
        ['brand', 1],
        ['brand', null],
      ],
    })
    recount()
    expect(mention('brand')).toEqual([1, 1, 0, 0, 1])
  })

  test("count for a product in the answers to that product's questions", () => {
    const { id } = repositories.productRepo.create({ brand_id: 'brand', name: '滤芯' })
    addAnswer(db, { ...morning, product_id: id, rankings: [['brand', 1]] })
    addAnswer(db, { ...morning, rankings: [['rival', 1]] })
    recount()
    expect(mention('brand')).toEqual([2, 1, 1, 1, 1])
    expect(mention('brand', 'all', DAY, id)).toEqual([1, 1, 1, 1, 1])
  })
})

describe('emotions', () => {
  test.each([
    [[2], [1, 0, 0, 1, 10]],
    [[7], [0, 0, 0, 1, 5]],
    [
      [2, 0],
      [1, 0, 1, 2, 5],
    ],
    [
      [2, 1, 1, 1],
      [1, 3, 0, 4, 6.3],
    ],
    [
      [2, 2, 0],
      [2, 0, 1, 3, 6.7],
    ],
  ])('rankings with the sentiments %j give %j', (sentiments, counts) => {
    addAnswer(db, { ...morning, rankings: sentiments.map(sentiment => ['brand', 1, sentiment]) })
    recount()
    const row = emotion('brand')!
    expect([
      ...[row.positive_count, row.neutral_count, row.negative_count, row.related_dialogues],
      row.emotional_score,
    ]).toEqual(counts)
  })

  test('collect each keyword once and fall back on the sentiment of the answer', () => {
    addAnswer(db, {
      ...morning,
      sentiment: 0,
      rankings: [
        ['brand', 1, 2],
        ['rival', 2, null],
      ],
      keywords: [
        ['brand', 1, '好'],
        ['brand', 1, '好'],
        ['brand', 2, '贵'],
        ['rival', 2, '慢'],
      ],
    })
    recount()
    expect(emotion('brand')).toMatchObject({ positive_keyword: '好', negative_keyword: '贵' })
    expect(emotion('rival')).toMatchObject({
      negative_count: 1,
      positive_keyword: null,
      negative_keyword: '慢',
    })

    addAnswer(db, {
      completed_at: '2026-03-02T02:00:00.000Z',
      rankings: [
        ['brand', 1],
        ['rival', 2],
      ],
      keywords: [
        ['brand', 1, '静音'],
        ['brand', 1, '好'],
      ],
    })
    recount()
    expect(emotion('brand')).toMatchObject({ positive_keyword: '好,静音', related_dialogues: 2 })
    expect(emotion('rival')).toMatchObject({ positive_keyword: '', negative_keyword: '慢' })
  })
})

test('citations count the references to a channel and the answers that cite it', () => {
  addAnswer(db, {
    ...morning,
    rankings: [['brand', 1]],
    channels: ['a.com', 'a.com', 'a.com', 'b.com', null],
  })
  recount()
  const rows = repositories.preferenceIndexRepo.findStats('brand', 'all', DAY, DAY)
  expect(rows.map(row => [row.ref_website_count, row.conversation_total_count]).sort()).toEqual([
    [1, 1],
    [3, 1],
  ])
  expect(repositories.preferenceIndexRepo.list()).toHaveLength(4)
})

describe('a day', () => {
  test('ends at 16:00 UTC', () => {
    addAnswer(db, { completed_at: '2026-03-01T17:30:00.000Z', rankings: [['brand', 1]] })
    addAnswer(db, { completed_at: '2026-03-01T15:59:59.999Z', rankings: [['brand', 2]] })
    indices.backfillIndices()
    expect(mention('brand', 'all', DAY)).toEqual([1, 1, 1, 1, 1])
    expect(mention('brand', 'all', '2026-03-01')).toEqual([1, 1, 0, 1, 1])
  })

  test('has the same rows whichever way it is counted', () => {
    const first = addAnswer(db, {
      ...morning,
      rankings: [['brand', 1, 2]],
      channels: ['a.com'],
      keywords: [
        ['brand', 1, '好'],
        ['brand', 2, '贵'],
      ],
    })
    const second = addAnswer(db, {
      ...morning,
      platform_code: 'kimi',
      rankings: [['rival', 1]],
      channels: ['a.com', 'b.com'],
    })
    const job = repositories.jobRepo.create({ search_result_id: addAnswer(db, morning), brand_id: 'brand' })
    repositories.jobRepo.markCompleted(job.id)
    addAnswer(db, { ...morning, channels: ['not analysed.com'] })

    // The days before and after, and another brand on the same day, keep their rows.
    insertBrand(db, 'neighbour')
    const others = ['2026-03-01', '2026-03-02', '2026-03-03'].map(day =>
      addAnswer(db, {
        completed_at: `${day}T01:00:00.000Z`,
        brand_id: day === DAY ? 'neighbour' : 'brand',
        rankings: [[day === DAY ? 'neighbour' : 'brand', 1, 2]],
        channels: ['a.com'],
      }),
    )

    for (const id of [first, second, job.search_result_id, ...others]) indices.aggregate(id)
    const added = indexRows(db)
    expect(mention('brand')).toEqual([3, 1, 1, 1, 1])
    recount()
    expect(indexRows(db)).toEqual(added)
    indices.backfillIndices()
    expect(indexRows(db)).toEqual(added)

    indices.aggregate(first)
    expect(mention('brand')).toEqual([4, 2, 2, 2, 2])
    expect(emotion('brand')).toMatchObject({ positive_keyword: '好', negative_keyword: '贵' })
    indices.deaggregate(first)
    expect(mention('brand')).toEqual([3, 1, 1, 1, 1])
    expect(emotion('brand')).toBeNull()
    recount()
    expect(indexRows(db)).toEqual(added)

    repositories.searchResultRepo.delete(second)
    recount()
    expect([mention('rival'), mention('brand', 'kimi')]).toEqual([undefined, undefined])
  })

  test('writes only the rows that an answer changes', () => {
    addAnswer(db, { ...morning, rankings: [['brand', 1]], channels: ['a.com'] })
    recount()
    const untouched = repositories.brandIndexRepo.findByDateRange('brand', DAY, DAY, 'qwen')
    addAnswer(db, { ...morning, platform_code: 'kimi', rankings: [['brand', 1]] })
    recount()
    expect(repositories.brandIndexRepo.findByDateRange('brand', DAY, DAY, 'qwen')).toEqual(untouched)
  })

  test('never has negative counts', () => {
    const warn = vi.spyOn(log, 'warn')
    const id = addAnswer(db, { ...morning, rankings: [['brand', 1]] })
    indices.deaggregate(id)
    indices.deaggregate(id)
    expect(mention('brand')).toEqual([0, 0, 0, 0, 0])
    expect(warn).toHaveBeenCalled()
    warn.mockRestore()
    indices.aggregate('missing')
    indices.deaggregate('missing')
  })
})

describe('the full rebuild', () => {
  test('is needed while analysed answers have no index rows', () => {
    db.prepare(
      "INSERT INTO brands (id, name, created_at, updated_at) VALUES ('__system__', '系统', '', '')",
    ).run()
    addAnswer(db, { ...morning, brand_id: '__system__', rankings: [['rival', 1]] })
    addAnswer(db, { ...morning, channels: ['a.com'] })
    expect(areIndicesMissing(db)).toBe(false)

    addAnswer(db, { ...morning, rankings: [['brand', 1]], channels: ['a.com'] })
    expect(areIndicesMissing(db)).toBe(true)
    indices.backfillIndices()
    expect(areIndicesMissing(db)).toBe(false)
    expect(mention('brand')).toEqual([1, 1, 1, 1, 1])

    for (const table of ['geo_brand_indices', 'geo_emotion_indices', 'geo_preference_indices']) {
      db.exec(`DELETE FROM ${table}`)
      expect([table, areIndicesMissing(db)]).toEqual([table, true])
      indices.backfillIndices()
    }
  })

  test('is not repeated when the answers neither mention nor cite anyone who is known', () => {
    const job = repositories.jobRepo.create({ search_result_id: addAnswer(db, morning), brand_id: 'brand' })
    repositories.jobRepo.markCompleted(job.id)
    const { search_result_id } = job
    for (const content_channel_id of ['', 'since removed'])
      repositories.searchResultRefRepo.create({ search_result_id, content_channel_id })
    expect(areIndicesMissing(db)).toBe(true)
    indices.backfillIndices()
    expect(areIndicesMissing(db)).toBe(false)
  })

  test('leaves everything as it was when it fails', () => {
    addAnswer(db, { ...morning, rankings: [['brand', 1]], channels: ['a.com'] })
    indices.backfillIndices()
    const before = indexRows(db)
    addAnswer(db, { completed_at: '2026-03-05T01:00:00.000Z', rankings: [['brand', 1]] })
    db.exec(`CREATE TRIGGER fault BEFORE INSERT ON geo_emotion_indices WHEN NEW.record_time = '2026-03-05'
      BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
    expect(() => indices.backfillIndices()).toThrow('disk full')
    expect(indexRows(db)).toEqual(before)
  })
})
