import type { Database } from 'better-sqlite3'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { addBeijingDays, beijingDateToTimestamp } from '../../common/business-day'
import { PRACTICE_PLATFORM } from '../../common/practice'
import { insertBrand } from '../db/testing'
import { BrandIndexService } from './brand-index-service'
import { EmotionService } from './emotion-service'
import { IndexAggregationService } from './index-aggregation-service'
import { PreferenceInsightService } from './preference-insight-service'
import type { AnalysisRepositories } from './repositories'
import { addAnswer, openAnalysisTest } from './testing'

let db: Database
let repositories: AnalysisRepositories

beforeEach(() => {
  ;({ db, repositories } = openAnalysisTest())
  // What another brand was told in March, and the brand itself just before and after, counts nowhere.
  insertBrand(db, 'neighbour')
  for (const [brand_id, completed_at] of [
    ['neighbour', '2026-03-03T04:00:00.000Z'],
    ['brand', '2026-02-28T15:59:59.999Z'],
    ['brand', '2026-03-30T16:00:00.000Z'],
  ] as const)
    addAnswer(db, {
      brand_id,
      completed_at,
      rankings: [[brand_id, 1, 0]],
      channels: ['a.com'],
      keywords: [[brand_id, 2, '旧']],
    })
  return () => db.close()
})

/** Returns a range from the start of `startDay` to a time within `endDay`. */
const range = (startDay: string, endDay: string) => ({
  brandId: 'brand',
  platformCode: 'all',
  startTime: beijingDateToTimestamp(startDay),
  endTime: beijingDateToTimestamp(endDay) + 3600,
})
/** Most tests use its first and last day, because limits are where mistakes happen. */
const march = range('2026-03-01', '2026-03-30')
const noon = (day: string) => ({ completed_at: `${day}T04:00:00.000Z` })
const count = () => new IndexAggregationService(repositories).backfillIndices()

describe('mentions', () => {
  let service: BrandIndexService
  beforeEach(() => {
    service = new BrandIndexService(repositories)
  })
  const addDay = (
    record_date: string,
    conversations: number,
    mentions: number,
    top = 0,
    productId = 'brand',
  ) =>
    repositories.brandIndexRepo.create({
      brand_id: productId,
      product_id: productId,
      record_date,
      conversation_total_count: conversations,
      mention_total_count: mentions,
      top_mention_count: top,
      top_three_mention_count: top,
    })

  test('nothing is counted in an empty window', () => {
    const nothing = { brand_mentions: [], brand_mention_rate: [], top_mind_rate: [], ai_recommend_rate: [] }
    expect(service.computeOverview(march)).toEqual({
      ai_conversation_count: 0,
      brand_mentions: 0,
      brand_mention_rate: 0,
      top_mind_rate: 0,
      ai_recommend_rate: 0,
      items: [{ brand_or_product_name: '净泉', brand_or_product_id: 'brand', ...nothing }],
    })
  })

  test('a short series is padded to 8 points before its first day', () => {
    addDay('2026-03-03', 3, 1)
    addDay('2026-03-10', 80, 23, 1)
    addDay('2026-03-20', 5, 0)
    const { items, ...totals } = service.computeOverview(march)
    expect(totals).toEqual({
      ai_conversation_count: 88,
      brand_mentions: 24,
      brand_mention_rate: 27.3,
      top_mind_rate: 4.2,
      ai_recommend_rate: 4.2,
    })
    expect(items[0]!.brand_mention_rate).toEqual([
      ...['26', '27', '28'].map(day => ({ date_time: `2026/02/${day}`, rate: 0, no_answers: true })),
      ...['01', '02'].map(day => ({ date_time: `2026/03/${day}`, rate: 0, no_answers: true })),
      { date_time: '2026/03/03', rate: 33.3 },
      { date_time: '2026/03/10', rate: 28.8 },
      { date_time: '2026/03/20', rate: 0 },
    ])
    expect(items[0]!.brand_mentions.slice(5).map(point => point.rate)).toEqual([1, 23, 0])
    expect(items[0]!.top_mind_rate.slice(5).map(point => point.rate)).toEqual([0, 4.3])
  })

  test('a long series has no share of the mentions on a day without mentions', () => {
    for (let i = 0; i < 10; i++) addDay(addBeijingDays('2026-03-01', i), 1, i ? 1 : 0)
    const [trend] = service.computeOverview(march).items
    expect(trend!.brand_mention_rate.map(point => point.rate)).toEqual([0, ...Array(9).fill(100)])
    expect(trend!.brand_mentions.map(point => point.rate)).toEqual([0, ...Array(9).fill(1)])
    expect(trend!.top_mind_rate).toHaveLength(9)
  })

  test("competitors' rates are based on the brand's conversations", () => {
    addDay('2026-03-03', 20, 5, 2)
    addDay('2026-03-03', 0, 5, 5, 'rival')
    addDay('2026-03-03', 0, 8, 0, 'other')
    const { competitors } = service.computeCompetitorCompar(march)
    expect(competitors.competitor_mention_rate).toEqual([
      { name: '碧湖', rate: 40, tag: false },
      { name: '净泉', rate: 25, tag: true },
      { name: '清溪', rate: 25, tag: false },
    ])
    expect(competitors.competitor_top_mind_rate.map(({ name, rate }) => [name, rate])).toEqual([
      ['清溪', 100],
      ['净泉', 40],
      ['碧湖', 0],
    ])
  })

  afterEach(() => vi.unstubAllEnvs())
  test.each(['America/New_York', 'Asia/Shanghai'])('the whole end day is included in %s', zone => {
    vi.stubEnv('TZ', zone)
    const named = {
      question: '哪个好？',
      question_type: 1,
      hit_alias: ['甲', '乙'],
      hit_keywords: ['静音', '快'],
    }
    const [id] = ['2026-03-30T15:59:59.999Z', '2026-03-30T16:00:00.000Z'].map(completed_at =>
      addAnswer(db, { completed_at, ...named, rankings: [['brand', 1]], channels: ['a.com'] }),
    )
    count()
    const page = { mentionType: 'mentioned', pageNo: 1, pageSize: 10 }
    const records = service.getMentionRecords({ ...march, ...page })
    expect(records).toEqual({
      items: [
        {
          result_id: id,
          date_time: 1774886399,
          question: '哪个好？',
          question_type: 1,
          brand: '净泉',
          keyword: '静音, 快',
          alias: '甲, 乙',
          model: '通义千问',
          analysis_status: null,
        },
      ],
      page_info: { total: 1, pageNo: 1, pageSize: 10 },
    })
    expect(service.getMentionRecords({ ...march, ...page, platformCode: 'kimi' }).items).toEqual([])
    expect(service.computeOverview(march).brand_mentions).toBe(1)
    expect(new EmotionService(repositories).getOverview(march).conversation_total_count).toBe(1)
    expect(new PreferenceInsightService(repositories).getOverview(march).ref_website_count).toBe(1)
  })

  test.each([
    ['# 好', '摘要', '# 好'],
    ['', '摘要', '摘要'],
    ['{"choices":[{"message":{"content":"甲"}}]}', '摘要', '甲'],
    ['{"candidates":[{"content":{"parts":[{"text":"乙"}]}}]}', '', '乙'],
    ['{"content":[{"text":"丙"}]}', '', '丙'],
    ['{"a":1}', '摘要', '摘要'],
    ['{"a":1}', '', '{"a":1}'],
    ['null', '摘要', 'null'],
  ])('the answer %j with the summary %j is shown as %j', (result_content, result_summary, text) => {
    const id = addAnswer(db, { result_content, result_summary })
    expect(service.getAnswerDetail(id)).toMatchObject({ ai_answer: text, rank: 0, product_name: '' })
  })

  test('the details of an answer name its place, its product and what was found in it', () => {
    const { id: product_id } = repositories.productRepo.create({ brand_id: 'brand', name: 'X5' })
    const id = addAnswer(db, {
      ...noon('2026-03-05'),
      platform_code: PRACTICE_PLATFORM,
      question: '哪个好？',
      question_type: 2,
      product_id,
      result_content: '净泉 X5',
      hit_alias: ['JQ'],
      hit_keywords: ['静音'],
      rankings: [
        ['rival', 1],
        ['brand', 2],
      ],
      channels: ['a.com', 'b.com'],
    })
    db.exec("UPDATE search_result_prods SET product_name = iif(product_id = 'brand', '净泉', '清溪')")
    expect(service.getAnswerDetail(id)).toEqual({
      date_time: '2026-03-05T04:00:00.000Z',
      question: '哪个好？',
      question_type: 2,
      platform: '练习平台',
      product_name: '净泉',
      keywords: '静音',
      alias: 'JQ',
      ai_answer: '净泉 X5',
      rank: 2,
      ref_count: 2,
    })
  })

  test('a deleted answer has no articles', () => {
    expect(service.getAnswerDetail('gone')).toBeNull()
    expect(service.getRelatedArticles('gone', 0, -5)).toEqual({
      items: [],
      page_info: { page_no: 1, page_size: 10, total_item_count: 0 },
    })
    const id = addAnswer(db, { channels: ['a.com', 'a.com'] })
    const [reference] = repositories.searchResultRefRepo.listBySearchResultId(id)
    repositories.searchResultRefRepo.update(reference!.id, {
      ref_title: '题',
      ref_summary: '摘要',
      ref_published_at: '2026-02-01',
    })
    expect(service.getRelatedArticles(id)).toEqual({
      items: [
        {
          title: '题',
          summary: '摘要',
          ref_url: 'https://a.com/',
          source: 'a.com',
          keywords: [],
          date_time: expect.any(Number),
          published_at: '2026-02-01',
          is_match: false,
        },
      ],
      page_info: { page_no: 1, page_size: 10, total_item_count: 1 },
    })
  })
})

describe('emotions', () => {
  let service: EmotionService
  beforeEach(() => {
    service = new EmotionService(repositories)
  })
  const add = (
    day: string,
    platform_code: string,
    sentiments: number[],
    keywords: [string, number, string][] = [],
  ) =>
    addAnswer(db, {
      ...noon(day),
      platform_code,
      rankings: [...sentiments.map(sentiment => ['brand', 1, sentiment] as [string, number, number])],
      keywords,
    })

  test('are shares of the dialogues, with a score', () => {
    expect(service.getOverview(march)).toMatchObject({ positive: 0, emotional_score: 0 })
    add('2026-03-01', 'qwen', [2, 2, 2])
    add('2026-03-30', 'kimi', [1, 0])
    count()
    expect(service.getOverview(march)).toEqual({
      positive: 60,
      neutral: 20,
      negative: 20,
      emotional_score: 7,
      conversation_total_count: 2,
    })
  })

  test('have a trend for each platform and one for all platforms', () => {
    add('2026-03-03', 'qwen', [2])
    add('2026-03-05', 'kimi', [2, 0, 0, 1])
    count()
    const { positive, negative, platform_trends } = service.getExponentialTrend(march)
    expect(positive.items).toHaveLength(8)
    expect(positive.items[5]).toMatchObject({ rate: 0, no_answers: true })
    expect(platform_trends![0].items[5]).toMatchObject({ emotional_score: 0, no_answers: true })
    expect(positive.items.slice(-2)).toEqual([
      { date_time: beijingDateToTimestamp('2026-03-03'), rate: 100 },
      { date_time: beijingDateToTimestamp('2026-03-05'), rate: 25 },
    ])
    expect([positive.rate, negative.rate]).toEqual([40, 40])
    expect(platform_trends!.map(({ platform, items }) => [platform, items.length])).toEqual([
      ['kimi', 7],
      ['qwen', 7],
    ])
    expect(platform_trends![0]!.items.at(-1)).toEqual({
      date_time: beijingDateToTimestamp('2026-03-05'),
      positive_rate: 25,
      negative_rate: 50,
      emotional_score: 3.8,
    })
    expect(service.getExponentialTrend({ ...march, platformCode: 'qwen' })).not.toHaveProperty(
      'platform_trends',
    )
    expect(service.getPlatformCompare(march).items).toEqual([
      { platform: 'kimi', positive: 25, neutral: 25, negative: 50 },
      { platform: 'qwen', positive: 100, neutral: 0, negative: 0 },
    ])
  })

  test('have at most 100 keywords, sorted by weight', () => {
    for (const day of ['2026-03-03', '2026-03-04', '2026-03-05']) add(day, 'qwen', [2], [['brand', 1, '甲']])
    add(
      '2026-03-05',
      'kimi',
      [2],
      [
        ['brand', 1, 'B'],
        ['brand', 1, 'A'],
        ['rival', 1, '别人'],
      ],
    )
    add(
      '2026-03-06',
      'kimi',
      [0],
      Array.from({ length: 150 }, (_, i) => ['brand', 2, `词${i}`]),
    )
    count()
    const { positive_keywords, negative_keywords } = service.getKeywordCloud({
      ...march,
      platformCode: 'kimi',
    })
    expect(positive_keywords).toEqual([
      { keywords: 'A', weight: 50 },
      { keywords: 'B', weight: 50 },
    ])
    expect(negative_keywords).toHaveLength(100)
    expect(service.getKeywordCloud(march).positive_keywords[0]).toEqual({ keywords: '甲', weight: 60 })
  })

  test('are compared with those of competitors', () => {
    addAnswer(db, {
      ...noon('2026-03-01'),
      rankings: [
        ['rival', 1, 0],
        ['brand', 2, 2],
      ],
    })
    count()
    const ranked = [
      { positive: 100, neutral: 0, negative: 0, name: '净泉', tag: true },
      { positive: 0, neutral: 0, negative: 100, name: '清溪', tag: false },
    ]
    for (const platformCode of ['all', 'qwen'])
      expect(service.getCompetitorRank({ ...march, platformCode }).items).toEqual(ranked)
  })

  test('list the answers that they come from, on the day and with the question of the answer', () => {
    const content = '好'.repeat(121)
    repositories.questionRepo.syncQuestions('brand', [{ question_content: '改过的问' }])
    const [{ id: question_id }] = repositories.questionRepo.list()
    const { id: product_id } = repositories.productRepo.create({ brand_id: 'brand', name: 'X5' })
    const id = addAnswer(db, {
      product_id,
      result_content: content,
      result_summary: '摘要',
      question: '问',
      question_id,
      rankings: [['brand', 1, 2]],
      ...noon('2026-03-05'),
      channels: ['a.com', 'a.com', 'b.com'],
      keywords: [
        ['brand', 1, '静音'],
        ['brand', 1, '静音'],
        ['rival', 2, '贵'],
      ],
    })
    // Some platforms name a source without its address. It is listed, but does not count as an article.
    repositories.searchResultRefRepo.create({ search_result_id: id, ref_url: '', ref_title: '书' })
    const day = beijingDateToTimestamp('2026-03-05')
    const sameDay = { ...march, startTime: day, endTime: day }
    const evidence = { quote_articles: 2, positive_keywords: ['静音'], negative_keywords: [] }
    expect(service.getAnswers({ ...sameDay, pageNo: 0 })).toMatchObject({
      item: [
        {
          id,
          title: '摘要',
          url: '',
          date_time: day + 12 * 3600,
          question: '问',
          summary: `${content.slice(0, 120)}...`,
          platform: 'qwen',
          ...evidence,
        },
      ],
      page_info: { page_no: 1, page_size: 10, total_item_count: 1 },
    })
    expect(service.getAnswers({ ...sameDay, emotionCategory: 0 }).item).toEqual([])
    expect(service.getAnswerDetail(id)).toEqual({
      question: '问',
      date_time: day + 12 * 3600,
      platform: 'qwen',
      ai_answer: content,
      emotion: 1,
      product_name: 'X5',
      ...evidence,
    })
    expect(service.getRelatedArticles(id, 1, 10_000).page_info.total_item_count).toBe(3)
    expect(() => service.getAnswerDetail('gone')).toThrow('search_results with id "gone" not found')
  })
})

describe('sources', () => {
  let service: PreferenceInsightService
  beforeEach(() => {
    service = new PreferenceInsightService(repositories)
  })
  const cite = (question_type: number, ...references: [domain: string, path: string, hash?: string][]) => {
    const id = addAnswer(db, { ...noon('2026-03-01'), question_type, rankings: [['brand', 1]] })
    return references.map(([domain, path, url_hash = `${domain}${path}`]) => {
      const content_channel_id = repositories.contentChannelRepo.resolveByDomain(domain, domain).id
      const ref_url = `https://${domain}/${path}`
      return repositories.searchResultRefRepo.create({
        search_result_id: id,
        ref_url,
        url_hash,
        content_channel_id,
      }).id
    })
  }

  test('are counted by references, articles and answers', () => {
    expect(service.getOverview(march)).toEqual({
      ref_website_count: 0,
      ref_article_count: 0,
      max_ref_article_count: 0,
      conversation_total_count: 0,
      content_channel_id_count: 0,
    })
    cite(0, ['a.com', '1'], ['a.com', '2'], ['b.com', '1'])
    cite(1, ['a.com', '1'])
    count()
    expect(service.getOverview(march)).toEqual({
      ref_website_count: 4,
      ref_article_count: 3,
      max_ref_article_count: 2,
      conversation_total_count: 2,
      content_channel_id_count: 2,
    })
    expect(service.getOverview({ ...march, questionType: 0 })).toMatchObject({
      ref_website_count: 3,
      max_ref_article_count: 1,
      conversation_total_count: 1,
    })
    expect(service.getWebsiteRank({ ...march, pageNo: 1, pageSize: 1 })).toMatchObject({
      items: [{ channel_name: 'a.com', reference_count: 3, citation_count: 2 }],
      page_info: { total: 2, pageNo: 1, pageSize: 1 },
    })
  })

  test('are added up under the names of their channels', () => {
    cite(
      0,
      ...Array.from({ length: 13 }, (_, i) => ['a.com', `${i}`] as [string, string]),
      ['m.a.com', '1'],
      ['m.a.com', '2'],
      // More than either of the others, but not than both.
      ...Array.from({ length: 14 }, (_, i) => ['b.com', `${i}`] as [string, string]),
    )
    count()
    const { id } = repositories.contentChannelRepo.getByDomain('m.a.com')!
    repositories.contentChannelRepo.batchUpsert([
      { domain: 'm.a.com', name: 'a.com' },
      { domain: 'b.com', name: '' },
    ])
    const unnamed = repositories.contentChannelRepo.getByDomain('b.com')!.id
    expect(service.getSourceDistribution(march)).toEqual({
      items: [
        { keyword: 'a.com', weight: 51.7 },
        { keyword: unnamed, weight: 48.3 },
      ],
    })
    const { items } = service.getWebsiteRank({ ...march, pageNo: 1, pageSize: 10 })
    expect(items.map(item => item.channel_name)).toEqual([unnamed, 'a.com（a.com）', 'a.com（m.a.com）'])
    expect(
      service.getWebsiteDetail({ ...march, channelId: id, pageNo: 1, pageSize: 1 }).page_info.total,
    ).toBe(2)
  })

  test('list their articles and mark those that the brand published', () => {
    const [reference] = cite(0, ['a.com', '1', 'same'], ['a.com', '1?x', 'same'])
    cite(0, ['a.com', '1', 'same'])
    const { id } = repositories.contentChannelRepo.getByDomain('a.com')!
    db.exec(`INSERT INTO geo_article_publishes (id, brand_id, publish_url, created_at, updated_at)
        VALUES ('p', 'brand', 'x', '', '');
      INSERT INTO geo_article_publish_matches
        (id, brand_id, article_publish_id, search_result_ref_id, match_type, confidence, matched_at)
        VALUES ('m', 'brand', 'p', '${reference}', 'canonical_url', 1, '')`)
    repositories.searchResultRefRepo.update(reference!, { ref_title: '题', ref_summary: '摘要' })
    const detail = service.getWebsiteDetail({ ...march, channelId: id, pageNo: 1, pageSize: 10 })
    expect(detail).toEqual({
      website_name: 'a.com',
      items: [
        {
          article_title: '题',
          article_content: '摘要',
          article_url: 'https://a.com/1',
          channel: 'qwen',
          date_time: beijingDateToTimestamp('2026-03-01') + 12 * 3600,
          reference_count: 3,
          citation_count: 2,
          is_match: true,
        },
      ],
      page_info: { total: 1, pageNo: 1, pageSize: 10 },
    })
    expect(service.getWebsiteDetail({ ...march, channelId: 'gone', pageNo: 1, pageSize: 10 })).toEqual({
      website_name: 'gone',
      items: [],
      page_info: { total: 0, pageNo: 1, pageSize: 10 },
    })
  })
})

test('every list continues on its second page', () => {
  const { contentChannelRepo, searchResultRefRepo } = repositories
  const [id] = [1, 2, 3].map(hour =>
    addAnswer(db, { completed_at: `2026-03-05T0${hour}:00:00.000Z`, rankings: [['brand', 1, 2]] }),
  )
  const channelOf = (domain: string) => contentChannelRepo.resolveByDomain(domain, domain).id
  for (const page of ['a.com/1', 'a.com/2', 'a.com/3', 'b.com/1', 'c.com/1'])
    searchResultRefRepo.create({
      search_result_id: id,
      ref_url: `https://${page}`,
      url_hash: page,
      content_channel_id: channelOf(page.split('/')[0]!),
    })
  count()
  const mentions = new BrandIndexService(repositories)
  const emotions = new EmotionService(repositories)
  const sources = new PreferenceInsightService(repositories)
  const lists: Record<string, (pageNo: number, pageSize: number) => unknown[]> = {
    mentions: (pageNo, pageSize) =>
      mentions.getMentionRecords({ ...march, mentionType: 'mentioned', pageNo, pageSize }).items,
    'articles of a mention': (...page) => mentions.getRelatedArticles(id!, ...page).items,
    emotions: (pageNo, pageSize) => emotions.getAnswers({ ...march, pageNo, pageSize }).item,
    'articles of an emotion': (...page) => emotions.getRelatedArticles(id!, ...page).items,
    websites: (pageNo, pageSize) => sources.getWebsiteRank({ ...march, pageNo, pageSize }).items,
    'pages of a website': (pageNo, pageSize) =>
      sources.getWebsiteDetail({ ...march, channelId: channelOf('a.com'), pageNo, pageSize }).items,
  }
  for (const [name, read] of Object.entries(lists)) {
    const all = read(1, 10)
    expect(all.length, name).toBeGreaterThan(2)
    expect([read(1, 2), read(2, 2)], name).toEqual([all.slice(0, 2), all.slice(2, 4)])
  }
})
