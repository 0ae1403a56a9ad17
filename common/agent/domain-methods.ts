// The requests that an agent worker can send to the main process. A schema drops the fields that it does not name.
import { z } from 'zod'
import { cronCreatePayloadSchema } from '../schemas/cron-tasks'
import { unixSeconds, urlText } from '../schemas/forms'
import { findWaitValueFault, MAX_WAIT_MS, MIN_WAIT_MS, WAIT_CONDITIONS } from './browser-wait'
import type { TriggerSource } from './protocol'

export const READ_DOMAINS = [
  'brand_identity',
  'brand_products',
  'brand_competitors',
  'brand_questions',
  'opportunities',
  'brand_index_overview',
  'brand_index_competitor_compare',
  'brand_mention_records',
  'answer_detail',
  'emotion_overview',
  'emotion_trend',
  'emotion_keyword_cloud',
  'emotion_platform_compare',
  'emotion_competitor_rank',
  'emotion_answers',
  'preference_overview',
  'preference_source_distribution',
  'preference_website_rank',
  'article_publishes',
] as const

export const WRITE_DOMAINS = [
  'brand_identity',
  'brand_analysis_status',
  'opportunities',
  'scenario_questions',
  'brand_products',
  'brand_competitors',
] as const

export type ReadDomain = (typeof READ_DOMAINS)[number]
export type WriteDomain = (typeof WRITE_DOMAINS)[number]

/** The descriptions are read by the model. Models often send null for a field that they mean to leave out. */
export const queryFilterSchema = z.object({
  startTime: unixSeconds.nullish().describe('开始时间，Unix 秒（不是毫秒）；默认为现在往前 30 天'),
  endTime: unixSeconds
    .nullish()
    .describe('结束时间，Unix 秒（不是毫秒），它所在的那一天整天计入；默认为现在'),
  platformCode: z.string().nullish().describe('AI 平台编码，如 deepseek；默认 all（全部平台）'),
  questionType: z
    .int()
    .min(-1)
    .max(2)
    .nullish()
    .describe('问题类型：0 推荐类（默认），1 对比类，2 评价类，-1 全部'),
  emotionCategory: z.int().min(0).max(2).nullish().describe('0 负面，1 中性，2 正面；emotion_answers 必填'),
  mentionType: z
    .enum(['mentioned', 'unmentioned', 'all'])
    .nullish()
    .describe(
      'brand_mention_records 列出提到品牌的回答（mentioned，默认）、没有提到的（unmentioned）还是全部（all）',
    ),
  answerId: z.string().nullish().describe('answer_detail 必填：一条回答的 result_id'),
  pageNo: z.int().min(1).max(1_000_000).nullish().describe('页码，从 1 开始'),
  pageSize: z.int().min(1).nullish().describe('每页条数'),
  sortBy: z
    .enum(['reference_count', 'last_referenced_at', 'created_at'])
    .nullish()
    .describe('article_publishes 的排序字段，默认 reference_count'),
})

export type QueryFilter = z.output<typeof queryFilterSchema>

const filled = z.string().min(1)
const brandId = filled.max(36)
const ref = z.string().regex(/^\d+$/, 'ref 必须是来自 browser_snapshot 的数字字符串')

const browserWait = z
  .object({
    condition: z.enum(WAIT_CONDITIONS),
    value: z.string().max(500).optional(),
    timeout: z.number().min(MIN_WAIT_MS).max(MAX_WAIT_MS).optional(),
    brandId,
  })
  .superRefine((wait, context) => {
    const message = findWaitValueFault(wait)
    if (message) context.addIssue({ code: 'custom', message })
  })

const cronUpdate = cronCreatePayloadSchema
  .pick({ name: true, cron_expression: true, prompt: true, status: true })
  .partial()
  .extend({ brandId: filled, task_id: z.string().min(1, 'task_id 不能为空') })
  .refine(
    ({ name, cron_expression, prompt, status }) =>
      (name ?? cron_expression ?? prompt ?? status) !== undefined,
    '至少需要提供一个需要更新的字段',
  )

const release = z.object({ requestId: z.string(), accountId: z.string(), brandId: z.string() })
const acquire = release.extend({ timeoutMs: z.number() })

/** The methods that are refused to a chat while a scheduled run holds the embedded browser. */
const gatedBrowserSchemas = {
  browserNavigate: z.object({ url: urlText('Invalid URL'), brandId }),
  browserSnapshot: z.object({ brandId }),
  browserClick: z.object({ ref, brandId }),
  browserType: z.object({
    ref,
    text: z.string().max(10_000),
    mode: z.enum(['insert', 'replace']).optional(),
    brandId,
  }),
  browserScroll: z.object({
    direction: z.enum(['up', 'down']),
    amount: z.number().min(50).max(2000).optional(),
    brandId,
  }),
  browserWait,
  browserExtract: z.object({ brandId }),
  browserEvaluate: z.object({ expression: filled.max(12_000), brandId }),
  browserTakeover: z.object({ reason: filled.max(200), brandId }),
  browserPressKey: z.object({ key: filled.max(50), ref: ref.optional(), brandId }),
  browserScreenshot: z.object({}),
  browserSetViewport: z.object({
    width: z.number().min(320),
    height: z.number().min(240).optional(),
    brandId,
  }),
}

export const BROWSER_METHODS: ReadonlySet<string> = new Set(Object.keys(gatedBrowserSchemas))

export const mayUsePage = (method: string) =>
  BROWSER_METHODS.has(method) ||
  ['aiPlatform:search', 'workflow:executePlatformQuestionSearch'].includes(method)

export const payloadSchemas = {
  queryDbData: z.object({ domain: z.enum(READ_DOMAINS), filter: queryFilterSchema.nullish() }),
  syncDomainData: z.object({ domain: z.enum(WRITE_DOMAINS), data: z.unknown().optional() }),
  knowledgeSearch: z.object({
    brandId,
    query: z.string(),
    tags: z.array(z.string()).optional(),
    limit: z.number().optional(),
    runId: z.string().optional(),
    source: z.string().optional(),
  }),

  ...gatedBrowserSchemas,
  browserStatus: z.object({ brandId }),

  'cron:create': cronCreatePayloadSchema,
  'cron:update': cronUpdate,

  'aiPlatform:search': z.object({
    brand_id: filled,
    platform_code: filled,
    query: filled,
    run_id: z.guid().optional(),
    triggerSource: z.string().optional(),
  }),
  'workflow:executePlatformQuestionSearch': z.object({
    brand_id: filled,
    origin_run_id: z.guid().nullish(),
    platform_codes: z.array(z.string()).nullish(),
    question_ids: z.array(z.string()).nullish(),
    question_platform_pairs: z.array(z.object({ question_id: filled, platform_code: filled })).nullish(),
  }),

  'concurrency:acquireLLMToken': acquire,
  'concurrency:releaseLLMToken': release,
  'concurrency:acquireSubAgentSlot': acquire,
  'concurrency:releaseSubAgentSlot': release,

  'platformPublish:publish': z.object({
    brandId,
    filePath: filled.max(512),
    platforms: z.array(filled).min(1),
    options: z.object({ publishDirectly: z.boolean().optional() }).optional(),
  }),
  'platformPublish:listPlatforms': z.object({}).optional(),
}

export type DomainMethod = keyof typeof payloadSchemas

export const isDomainMethod = (name: string): name is DomainMethod => Object.hasOwn(payloadSchemas, name)

/** What a worker sends. The main process reads brand and trigger source from any payload before it validates. */
export type DomainPayload<M extends DomainMethod> = z.input<(typeof payloadSchemas)[M]> & {
  brandId?: string
  triggerSource?: TriggerSource
}

/** What the method's handler receives. */
export type ValidPayload<M extends DomainMethod> = z.output<(typeof payloadSchemas)[M]>

/** The reply to a request for a model token or a sub-agent slot. The counts cover all workers. */
export interface AcquireReply {
  ok: boolean
  error?: 'acquire_timeout'
  activeCount: number
  pendingCount: number
}

export type ScreenshotReply =
  | { success: true; screenshot_path: string; screenshot_base64: string; width: number; height: number }
  | { success: false; error: string }
