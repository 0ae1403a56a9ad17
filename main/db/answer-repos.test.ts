import type { Database } from 'better-sqlite3'
import { beforeEach, describe, expect, test } from 'vitest'
import type { EmotionCategory } from '../../common/insights'
import { GeoContentChannelsRepo } from './geo-content-channels-repo'
import { SearchResultKeywordRepo } from './search-result-keyword-repo'
import { SearchResultProdRepo } from './search-result-prod-repo'
import { SearchResultRefRepo } from './search-result-ref-repo'
import { SearchResultRepo } from './search-result-repo'
import { insertBrand, openTestDatabase } from './testing'

let db: Database
let answers: SearchResultRepo
let rankings: SearchResultProdRepo
let references: SearchResultRefRepo
let keywords: SearchResultKeywordRepo
let channels: GeoContentChannelsRepo

beforeEach(() => {
  db = openTestDatabase()
  answers = new SearchResultRepo(db)
  rankings = new SearchResultProdRepo(db)
  references = new SearchResultRefRepo(db)
  keywords = new SearchResultKeywordRepo(db)
  channels = new GeoContentChannelsRepo(db)
  insertBrand(db, 'brand')
  return () => db.close()
})

const addAnswer = (fields: Partial<Parameters<SearchResultRepo['create']>[0]> = {}) =>
  answers.create({ brand_id: 'brand', platform_code: 'qwen', ...fields }).id
const addJob = (id: string, status: string) =>
  db
    .prepare(
      'INSERT INTO search_result_analysis_jobs (id, search_result_id, brand_id, status) VALUES (?, ?, ?, ?)',
    )
    .run(id, id, 'brand', status)
const everyDay = { startIso: '2000', endIso: '2100', pageNo: 1, pageSize: 10 }

describe('answers', () => {
  test('are stored with their defaults and changed field by field', () => {
    const stored = answers.create({ brand_id: 'brand', question: 'q' })
    expect(stored).toMatchObject({
      question: 'q',
      platform_code: '',
      sentiment: 1,
      status: 'completed',
      question_type: 0,
      hit_keywords: [],
      hit_alias: [],
      product_id: null,
      completed_at: stored.created_at,
    })

    const changed = answers.update(stored.id, { hit_alias: ['别名'], sentiment: 2, id: 'other' })
    expect(changed).toMatchObject({ id: stored.id, question: 'q', hit_alias: ['别名'], sentiment: 2 })
    db.prepare("UPDATE search_results SET hit_keywords = 'no json'").run()
    expect(answers.get(stored.id).hit_keywords).toEqual([])

    expect(() => answers.update('missing', {})).toThrow('search_results with id "missing" not found')
    expect(() => answers.create({ brand_id: 'missing' })).toThrow('FOREIGN KEY')
  })

  test('are deleted together with their related records', () => {
    const id = addAnswer()
    rankings.create({ search_result_id: id })
    references.create({ search_result_id: id })
    keywords.create({ search_result_id: id, sentiment_type: 1, keyword: 'k' })
    addJob(id, 'pending')
    answers.delete(id)
    for (const table of ['prods', 'refs', 'keywords', 'analysis_jobs'])
      expect(db.prepare(`SELECT count(*) FROM search_result_${table}`).pluck().get()).toBe(0)
  })

  test('are listed as mentioning the brand or not', () => {
    const add = (minute: number, question_type: number, productId?: string, status?: string) => {
      const id = addAnswer({ question_type, completed_at: `2024-01-31T08:0${minute}:00.000Z` })
      if (productId) rankings.create({ search_result_id: id, product_id: productId })
      if (status) addJob(id, status)
      return id
    }
    const mentioned = [add(1, 0, 'brand', 'completed'), add(2, 1, 'brand')]
    const unmentioned = [add(3, 0, 'competitor', 'failed'), add(4, 1, undefined, 'processing'), add(5, 0)]
    insertBrand(db, 'other')
    addAnswer({ brand_id: 'other' })

    const find = (mentionType: string, query: object = {}) =>
      answers.findMentionRecords({ brandId: 'brand', mentionType, ...everyDay, ...query })
    const idsOf = (page: ReturnType<typeof find>) => page.items.map(({ id }) => id)

    expect(idsOf(find('mentioned'))).toEqual(mentioned.toReversed())
    expect(idsOf(find('unmentioned'))).toEqual(unmentioned.toReversed())
    // The rankings of an older version count without a finished job.
    expect(find('unmentioned').items.map(item => item.analysis_status)).toEqual([
      'failed',
      'processing',
      null,
    ])
    expect(idsOf(find('unmentioned', { questionType: 0 }))).toEqual([unmentioned[2], unmentioned[0]])
    expect(find('unmentioned', { platformCode: 'kimi' })).toEqual({ items: [], total: 0 })
    expect(find('unmentioned', { platformCode: '', pageNo: 2, pageSize: 2 })).toMatchObject({
      total: 3,
      items: [{ id: unmentioned[0], hit_alias: [], hit_keywords: [] }],
    })
    const edge = { startIso: '2024-01-31T08:01:00.000Z', endIso: '2024-01-31T08:02:00.000Z' }
    expect(idsOf(find('mentioned', edge))).toEqual([mentioned[0]])
  })

  test("report the brand's rank and their number of citations", () => {
    const id = addAnswer({ question: 'q', hit_alias: ['x'] })
    rankings.create({ search_result_id: id, product_id: 'competitor', product_name: '对手', rank: 1 })
    expect(answers.getAnswerDetail(id)).toMatchObject({ rank: null, ref_count: 0, hit_alias: ['x'] })
    expect(answers.getFirstProductName(id)).toBeNull()

    rankings.create({ search_result_id: id, product_id: 'brand', product_name: '品牌', rank: 2 })
    for (let i = 0; i < 3; i++) references.create({ search_result_id: id, ref_url: 'https://a.com/x' })
    expect(answers.getAnswerDetail(id)).toMatchObject({ question: 'q', rank: 2, ref_count: 3 })
    expect(answers.getFirstProductName(id)).toBe('品牌')
    expect([answers.getAnswerDetail('missing'), answers.getFirstProductName('missing')]).toEqual([null, null])
  })

  test('are found by their sentiment toward a product, each once', () => {
    const rank = (id: string, product_id: string, sentiment: number) =>
      rankings.create({ search_result_id: id, product_id, sentiment })
    const praise = addAnswer({ result_summary: 's', completed_at: '2024-01-31T08:00:00.000Z' })
    rank(praise, 'brand', 2)
    rank(praise, 'brand', 2)
    const blame = addAnswer({ platform_code: 'kimi', completed_at: '2024-01-30T08:00:00.000Z' })
    rank(blame, 'brand', 0)
    rank(addAnswer(), 'competitor', 2)
    rank(addAnswer({ status: 'failed' }), 'brand', 2)

    const find = (platformCode: string, emotionCategory: EmotionCategory, startIso = '2000') =>
      answers.findEmotionAnswers({ brandId: 'brand', platformCode, emotionCategory, ...everyDay, startIso })
    expect(find('all', 2)).toMatchObject({
      total: 1,
      items: [{ search_result_id: praise, ref_title: 's', ref_url: '' }],
    })
    expect(find('all', 3).items.map(item => item.search_result_id)).toEqual([praise, blame])
    expect(find('kimi', 3).total).toBe(1)
    expect(find('all', 3, '2024-01-31').total).toBe(1)
  })

  test('belong to the business day of their completion once they are analysed', () => {
    const complete = (time: string, platform_code: string) => addAnswer({ completed_at: time, platform_code })
    const rank = (id: string) => rankings.create({ search_result_id: id })
    rank(complete('2024-01-30T16:00:00.000Z', 'first'))
    addJob(complete('2024-01-31T15:59:59.999Z', 'last, names and cites nothing'), 'completed')
    rank(complete('2024-01-31T16:00:00.000Z', 'next day'))
    const waiting = complete('2024-01-31T08:00:00.000Z', 'not analysed')
    references.create({ search_result_id: waiting })
    addJob(waiting, 'processing')

    const day = (date: string) =>
      answers.listCompletedByBrandAndDate('brand', date).map(answer => answer.platform_code)
    expect(day('2024-01-31')).toEqual(['first', 'last, names and cites nothing'])
    expect(day('2024-02-01')).toEqual(['next day'])
  })
})

test('rankings are written once', () => {
  const id = addAnswer()
  const ranks = [3, undefined, 1].map(rank => rankings.create({ search_result_id: id, rank }))
  expect(rankings.listBySearchResultId(id).map(({ rank }) => rank)).toEqual([null, 1, 3])
  expect(() => rankings.update()).toThrow('update is not supported')
  rankings.deleteBySearchResultId(id)
  expect(() => rankings.get(ranks[0]!.id)).toThrow('not found')
})

describe('references', () => {
  const url = 'https://www.example.com/news/a1b2c3d4e5f6a7b8.html?utm_source=x'
  const known = { canonical_url_hash: 'given', root_domain: 'given.com', content_id: 'given' }

  test('store the values used for citation matching', () => {
    const add = (fields: object) => references.create({ search_result_id: addAnswer(), ...fields })
    const derived = { canonical_url_hash: expect.stringMatching(/^[\da-f]{64}$/), root_domain: 'example.com' }
    expect(add({ ref_url: url, ref_title: '《净水器》 体验！' })).toMatchObject({
      ...derived,
      content_id: 'a1b2c3d4e5f6a7b8',
      normalized_title: '净水器体验',
    })
    expect(add({ ref_url: url, ...known })).toMatchObject(known)
    expect(add({ ref_url: url, ...known, root_domain: undefined })).toMatchObject({
      ...derived,
      content_id: 'given',
    })
    expect(add({ ref_title: '！', created_at: '2024' })).toMatchObject({
      canonical_url_hash: null,
      root_domain: null,
      normalized_title: null,
      created_at: '2024',
    })
  })

  test('keep their answer when they are changed', () => {
    const stored = references.create({ search_result_id: addAnswer(), ref_url: url })
    const { id } = channels.resolveByDomain('example.com', 'Example')
    const changed = references.update(stored.id, {
      content_channel_id: id,
      search_result_id: 'x',
      created_at: 'x',
    })
    expect(changed).toEqual({ ...stored, content_channel_id: id, updated_at: expect.any(String) })
  })

  test('are listed per cited page, without duplicate URLs', () => {
    const search_result_id = addAnswer()
    const content_channel_id = channels.resolveByDomain('a.com', '甲站').id
    const cite = (ref_url: string | undefined, fields: object = {}) =>
      references.create({ search_result_id, ref_url, ...fields }).id
    const older = cite('https://a.com/1', { ref_title: 'a', created_at: '2024-01-01' })
    cite('https://a.com/1', { ref_title: 'b', content_channel_id, created_at: '2024-01-03' })
    cite('https://a.com/2', { created_at: '2024-01-02' })
    cite(undefined, { created_at: '2024-01-04' })
    const now = new Date().toISOString()
    db.prepare(`INSERT INTO geo_article_publishes (id, brand_id, publish_url, created_at, updated_at)
      VALUES ('p', 'brand', 'x', ?, ?)`).run(now, now)
    db.prepare(`INSERT INTO geo_article_publish_matches
      (id, brand_id, article_publish_id, search_result_ref_id, match_type, confidence, matched_at)
      VALUES ('m', 'brand', 'p', ?, 'canonical_url', 1, ?)`).run(older, now)

    const page = (brandId: string, pageNo: number) =>
      references.getBySearchResultIDPaged(brandId, search_result_id, pageNo, 1)
    expect(page('brand', 1)).toMatchObject({
      total: 2,
      items: [{ ref_url: 'https://a.com/1', ref_title: 'b', source: '甲站', is_match: true }],
    })
    expect(page('brand', 2)).toMatchObject({
      total: 2,
      items: [{ ref_url: 'https://a.com/2', source: null }],
    })
    expect(page('other', 1).items[0]).toMatchObject({ completed_at: '2024-01-03', is_match: false })
  })
})

test('keywords are listed for the products asked for', () => {
  const search_result_id = addAnswer()
  const add = (keyword: string, product_id?: string) =>
    keywords.create({ search_result_id, sentiment_type: 1, keyword, product_id })
  add('a', 'brand')
  add('b')
  add('c', 'competitor')
  const words = (list: { keyword: string }[]) => list.map(({ keyword }) => keyword)
  expect(words(keywords.listBySearchResultId(search_result_id))).toEqual(['a', 'b', 'c'])
  expect(words(keywords.listBySearchResultIdAndProductIds(search_result_id, ['brand']))).toEqual(['a'])
  expect(keywords.listBySearchResultIdAndProductIds(search_result_id, [])).toEqual([])
  keywords.deleteBySearchResultId(search_result_id)
  expect(keywords.listBySearchResultId(search_result_id)).toEqual([])
})

test('a domain has one channel', () => {
  const made = channels.resolveByDomain('a.com', 'A')
  expect(made).toMatchObject({ domain: 'a.com', name: 'A', url: 'https://a.com', alias: null })
  expect(channels.resolveByDomain('a.com', 'Other')).toEqual(made)
  expect(() => channels.create({ domain: 'a.com', name: 'A' })).toThrow('UNIQUE')
  expect(channels.create({ domain: 'A.com', name: 'A' }).url).toBeNull()

  const ids = channels.batchUpsert([
    { domain: 'a.com', name: 'B', url: null },
    { domain: 'b.com', name: 'first' },
    { domain: 'b.com', name: 'second', alias: '["x"]' },
    // The name of a site that no page title gives away.
    { domain: 'b.com', name: 'b.com' },
  ])
  expect([...ids.keys()]).toEqual(['a.com', 'b.com'])
  expect(channels.get(ids.get('a.com')!)).toMatchObject({ id: made.id, name: 'B', url: 'https://a.com' })
  expect(channels.getByIDs([ids.get('b.com')!, 'missing'])).toMatchObject([
    { name: 'second', alias: '["x"]' },
  ])
  expect([channels.getByDomain('c.com'), channels.getByIDs([]), channels.batchUpsert([]).size]).toEqual([
    null,
    [],
    0,
  ])
})
