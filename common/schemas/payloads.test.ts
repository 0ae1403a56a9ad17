import { expect, test } from 'vitest'
import type { z } from 'zod'
import { exportSchema } from '../ipc/requests-knowledge'
import * as answers from './answers'
import * as publishing from './article-publishing'
import { contentChannelCreateSchema } from './content-channels'
import * as indices from './indices'
import * as delivery from './media-delivery'

const answer = { brand_id: 'b', platform_code: 'qwen' }
const keyword = { search_result_id: 'a', sentiment_type: 1, keyword: 'k' }
const payment = {
  brand_id: 'b',
  app_article_id: 'd',
  article_title: 't',
  article_content: 'c',
  platform_codes: ['x'],
  expected_total_amount: '1280.00',
  agreement_accepted: true,
}
const outlet = { code: 'x', name: 'X', resource_kind: 'news', price: null, raw_detail: { a: [1] } }
const fulfilment = {
  order_id: 'o',
  order_no: 'n',
  article: { brand_id: 'b', app_article_id: 'd', title: 't' },
  platforms: [outlet],
}

const publishFilters = {
  brandId: 'b',
  page: 2,
  pageSize: 100,
  sortBy: 'created_at',
  source: 'direct',
  searchKeyword: 'k',
  questionType: -1,
  platformCode: 'qwen',
  startTime: 0,
  endTime: 1,
}

test.each<[string, z.ZodType, payload: object, result: object]>([
  [
    'an unknown field is dropped',
    answers.searchResultRefCreateSchema,
    { search_result_id: 'a', ref_url: 'no url', ref_published_at: '2024', content_channel_id: 'c' },
    { search_result_id: 'a', ref_url: 'no url' },
  ],
  [
    'an emotion row starts at zero on all platforms',
    indices.geoEmotionIndicesUpsertSchema,
    { product_id: 'b', record_time: '2024-01-31' },
    {
      product_id: 'b',
      record_time: '2024-01-31',
      platform_code: 'all',
      positive_count: 0,
      neutral_count: 0,
      negative_count: 0,
      emotional_score: 0,
      related_dialogues: 0,
    },
  ],
  [
    'a publish list has a first page',
    publishing.articlePublishListByBrandSchema,
    { brandId: 'b' },
    { brandId: 'b', page: 1, pageSize: 10, sortBy: 'reference_count', source: 'all' },
  ],
  [
    'a publish list passes on each of its filters',
    publishing.articlePublishListByBrandSchema,
    publishFilters,
    publishFilters,
  ],
  [
    'a new publish record is published',
    publishing.articlePublishCreateSchema,
    { brandId: 'b', publishUrl: 'https://example.com/a', previewUrl: 'any' },
    { brandId: 'b', publishUrl: 'https://example.com/a', previewUrl: 'any', type: 'published' },
  ],
  ['an update changes what it names', publishing.articlePublishUpdateSchema, { id: 'p' }, { id: 'p' }],
  [
    'outlets come 20 to a page',
    delivery.queryMediaPlatformsSchema,
    { resource_kind: 'news' },
    { resource_kind: 'news', page_num: 1, page_size: 20 },
  ],
  [
    'any number of media can be checked for duplicates',
    publishing.checkMediaDuplicateSchema,
    { brandId: 'b', docId: 'd', mediaItems: Array(100).fill({ code: 'x', name: 'X' }) },
    { brandId: 'b', docId: 'd', mediaItems: Array(100).fill({ code: 'x', name: 'X' }) },
  ],
  [
    'a document with a long name can be exported',
    exportSchema,
    { markdown: '', format: 'docx', fileName: `${'长'.repeat(250)}.docx`, brandId: 'b', title: 't' },
    { markdown: '', format: 'docx', fileName: `${'长'.repeat(250)}.docx`, brandId: 'b', title: 't' },
  ],
  ['a payment passes whole', delivery.createPaymentTransactionSchema, payment, payment],
  ['a fulfilment passes whole', delivery.initFulfillmentSchema, fulfilment, fulfilment],
  ['every pending order is synced', delivery.syncOrdersSchema, {}, {}],
])('%s', (_, schema, payload, result) => {
  expect(schema.parse(payload)).toEqual(result)
})

test("an answer's completion time defaults to now", () => {
  const before = new Date().toISOString()
  const { completed_at } = answers.searchResultCreateSchema.parse(answer)
  expect(completed_at >= before && completed_at <= new Date().toISOString()).toBe(true)
})

const anyMessage = expect.any(String)
test.each<[schema: z.ZodType, payload: object, path: string, message: unknown]>([
  [answers.searchResultCreateSchema, { ...answer, brand_id: '' }, 'brand_id', '品牌ID不能为空'],
  [answers.searchResultCreateSchema, { ...answer, completed_at: '' }, 'completed_at', anyMessage],
  [answers.searchResultCreateSchema, { ...answer, sentiment: 1.5 }, 'sentiment', anyMessage],
  [answers.searchResultCreateSchema, { ...answer, sentiment: 3 }, 'sentiment', anyMessage],
  [answers.searchResultCreateSchema, { ...answer, question_type: '1' }, 'question_type', anyMessage],
  [answers.searchResultProdCreateSchema, { search_result_id: 'a', rank: 0 }, 'rank', anyMessage],
  [answers.searchResultKeywordCreateSchema, { ...keyword, sentiment_type: 0 }, 'sentiment_type', anyMessage],
  [answers.searchResultKeywordCreateSchema, { ...keyword, keyword: '' }, 'keyword', '关键词不能为空'],
  [
    indices.geoBrandIndicesUpsertSchema,
    { brand_id: 'b', record_date: 'd', question_type: -1 },
    'question_type',
    anyMessage,
  ],
  [contentChannelCreateSchema, { domain: 'a.com', name: '' }, 'name', anyMessage],
  [
    publishing.articlePublishCreateSchema,
    { brandId: 'b', publishUrl: 'example.com/a' },
    'publishUrl',
    anyMessage,
  ],
  [publishing.articlePublishListByBrandSchema, { brandId: 'b', pageSize: 101 }, 'pageSize', anyMessage],
  [publishing.articlePublishListByBrandSchema, { brandId: 'b', source: 'manual' }, 'source', anyMessage],
  ...['12.5', '12', '12.500'].map(
    amount =>
      [
        delivery.createPaymentTransactionSchema,
        { ...payment, expected_total_amount: amount },
        'expected_total_amount',
        '金额格式必须为两位小数',
      ] as [z.ZodType, object, string, string],
  ),
  [
    delivery.createPaymentTransactionSchema,
    { ...payment, agreement_accepted: false },
    'agreement_accepted',
    anyMessage,
  ],
  [delivery.createPaymentTransactionSchema, { ...payment, platform_codes: [] }, 'platform_codes', anyMessage],
  [delivery.createPreviewSchema, { title: 't', content: 'x'.repeat(200_001) }, 'content', anyMessage],
  [delivery.initFulfillmentSchema, { ...fulfilment, platforms: [] }, 'platforms', anyMessage],
  [delivery.syncOrdersSchema, { orderId: '' }, 'orderId', anyMessage],
])('a payload with an invalid field is rejected (%#)', (schema, payload, path, message) => {
  const { error } = schema.safeParse(payload)
  expect(error?.issues.map(issue => [issue.path.join('.'), issue.message])).toEqual([[path, message]])
})
