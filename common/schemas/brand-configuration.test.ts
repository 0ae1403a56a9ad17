import { expect, test } from 'vitest'
import type { z } from 'zod'
import { isCronExpression } from '../cron'
import { brandClaimCreateSchema, brandCreateSchema, brandUpdateSchema } from './brands'
import { competitorUpdateSchema } from './competitors'
import { cronTaskCreateSchema, cronTaskUpdateSchema } from './cron-tasks'
import { knowledgeItemCreateSchema } from './knowledge-items'
import { opportunityCreateSchema, opportunityUpdateSchema } from './opportunities'
import { productCreateSchema, productUpdateSchema } from './products'
import { questionSyncSchema } from './questions'

const brandId = '2c963f66-58cc-4372-a567-0e02b2c3d479'
const task = { brandId: 'b', name: 't', cron_expression: '0 9 * * *' }
const risk = { brand_id: 'b', type: 'risk', title: 't' }
const item = { brand_id: 'b', item_type: 'text', title: 't', file_path: 'notes/a.md' }
const question = { question_content: 'q' }

test.each<[string, z.ZodType, payload: object, result?: object]>([
  [
    'brand defaults',
    brandCreateSchema,
    { name: 'n' },
    { name: 'n', website_urls: [], workflow_status: 'init' },
  ],
  [
    'longest brand name, any logo text',
    brandCreateSchema.pick({ name: true, logo_url: true }),
    { name: 'n'.repeat(200), logo_url: 'no url' },
  ],
  [
    'unknown fields go, sites stay as written',
    brandUpdateSchema,
    { website_urls: ['https://A.cn'], x: 1 },
    { website_urls: ['https://A.cn'] },
  ],
  ...(['manual', 'server_claim'] as const).map(
    source =>
      [
        `brand with an id (${source})`,
        brandClaimCreateSchema,
        { name: 'n', id: brandId, source },
        { name: 'n', id: brandId, source, website_urls: [], workflow_status: 'init' },
      ] as [string, z.ZodType, object, object],
  ),
  ['brand update of one field', brandUpdateSchema, { enabled_platforms: ['kimi'] }],
  ['product update of one field', productUpdateSchema, { description: null }],
  [
    'task update of one field',
    cronTaskUpdateSchema,
    { status: 'paused', task_type: 'x' },
    { status: 'paused' },
  ],
  ['competitor update of nothing', competitorUpdateSchema, { brand_id: 'b' }, {}],
  ['opportunity update of nothing', opportunityUpdateSchema, { brand_id: 'b' }, {}],
  [
    'product defaults',
    productCreateSchema,
    { name: 'n', price_range: null },
    { name: 'n', price_range: null, features: [], aliases: [], keywords: [] },
  ],
  [
    'longest task',
    cronTaskCreateSchema,
    { ...task, timeout_minutes: 720 },
    { ...task, timeout_minutes: 720, task_type: 'prompt' },
  ],
  ['further metadata', opportunityCreateSchema, { ...risk, metadata: { priority: 'P0', chat_id: 'c' } }],
  [
    'question defaults',
    questionSyncSchema,
    { brand_id: 'b', items: [question] },
    { brand_id: 'b', items: [{ ...question, source_type: 0, question_type: 0 }] },
  ],
  [
    'knowledge item without address',
    knowledgeItemCreateSchema,
    { ...item, source_url: '', parse_status: 'skipped', confidence: 0, expire_at: '2024-01-31T00:00:00Z' },
  ],
])('%s', (_, schema, payload, result = payload) => {
  expect(schema.parse(payload)).toEqual(result)
})

test.each<[string, z.ZodType, payload: object, path: string, message?: string]>([
  ['empty brand name', brandCreateSchema, { name: '' }, 'name', '品牌名称不能为空'],
  ['long brand name', brandCreateSchema, { name: 'n'.repeat(201) }, 'name'],
  [
    'site that is no address',
    brandUpdateSchema,
    { website_urls: ['https://a.cn', 'a.cn'] },
    'website_urls.1',
    '请输入有效的网址',
  ],
  ['claimed id that is none', brandClaimCreateSchema, { name: 'n', id: '__system__' }, 'id'],
  ['long feature', productCreateSchema, { name: 'n', features: ['f'.repeat(501)] }, 'features.0'],
  ['number as text', cronTaskCreateSchema, { ...task, timeout_minutes: '30' }, 'timeout_minutes'],
  ['task without time', cronTaskCreateSchema, { ...task, timeout_minutes: 0 }, 'timeout_minutes'],
  ['task longer than half a day', cronTaskUpdateSchema, { timeout_minutes: 721 }, 'timeout_minutes'],
  ['script task', cronTaskCreateSchema, { ...task, task_type: 'script' }, 'task_type'],
  ['third kind of opportunity', opportunityCreateSchema, { ...risk, type: 'threat' }, 'type'],
  [
    'fourth kind of question',
    questionSyncSchema,
    { brand_id: 'b', items: [{ ...question, question_type: 3 }] },
    'items.0.question_type',
  ],
  [
    'source that is no address',
    knowledgeItemCreateSchema,
    { ...item, source_url: 'not a url' },
    'source_url',
    '请输入有效的网址',
  ],
  [
    'state that the table refuses',
    knowledgeItemCreateSchema,
    { ...item, parse_status: 'pending_upload' },
    'parse_status',
  ],
  ['too much confidence', knowledgeItemCreateSchema, { ...item, confidence: 10.5 }, 'confidence'],
])('%s is rejected', (_, schema, payload, path, message) => {
  const issues = schema.safeParse(payload).error?.issues ?? []
  expect(issues.map(issue => issue.path.join('.'))).toEqual([path])
  if (message) expect(issues[0].message).toBe(message)
})

test('cron expressions have five fields', () => {
  const accepted = ['30 10 * * 1,3,5', '*/5 * * * *', '0 9 * * MON']
  const refused = ['', '@daily', '0 0 9 * * *', '61 * * * *', 'a b c d e', '2030-01-01T00:00:00']
  expect([...accepted, ...refused].filter(isCronExpression)).toEqual(accepted)
})
