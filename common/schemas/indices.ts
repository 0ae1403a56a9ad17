import { z } from 'zod'
import type { FieldsOf } from './forms'

const count = z.int().min(0)

export const geoBrandIndicesUpsertSchema = z.object({
  brand_id: z.string().min(1, '品牌ID不能为空'),
  product_id: z.string().optional(),
  mention_total_count: count.optional(),
  top_mention_count: count.optional(),
  conversation_total_count: count.optional(),
  top_three_mention_count: count.optional(),
  related_dialogues: count.optional(),
  platform_code: z.string().optional(),
  question_type: z.int().min(0).max(2).optional(),
  record_date: z.string().min(1, '记录日期不能为空'),
} satisfies FieldsOf<BrandIndex>)

export const geoPreferenceIndicesUpsertSchema = z.object({
  brand_id: z.string().min(1),
  platform_code: z.string().optional(),
  content_channel_id: z.string().min(1),
  question_type: z.int().optional(),
  ref_website_count: count.optional(),
  conversation_total_count: count.optional(),
  record_date: z.string().min(1),
} satisfies FieldsOf<PreferenceIndex>)

export const geoEmotionIndicesUpsertSchema = z.object({
  product_id: z.string().min(1, '产品ID不能为空'),
  platform_code: z.string().default('all'),
  positive_count: count.default(0),
  neutral_count: count.default(0),
  negative_count: count.default(0),
  emotional_score: z.number().min(0).default(0),
  related_dialogues: count.default(0),
  positive_keyword: z.string().optional(),
  negative_keyword: z.string().optional(),
  record_time: z.string().min(1, '记录时间不能为空'),
} satisfies FieldsOf<EmotionIndex>)

/** What all index rows have. After a migration that adds a counter, start-up counts the past days anew. */
interface IndexRow {
  id: string
  /** A platform's code, or "all" for the total over all platforms. */
  platform_code: string
  created_at: string
  updated_at: string
}

export interface MentionCounts {
  conversation_total_count: number
  mention_total_count: number
  top_mention_count: number
  top_three_mention_count: number
  related_dialogues: number
}

/** A business day's mentions of a brand, of one of its products, or of a competitor. */
export interface BrandIndex extends IndexRow, MentionCounts {
  /** The brand's id, or the competitor's. */
  brand_id: string
  /** Holds the brand's own id in the row that counts the brand itself. */
  product_id: string | null
  question_type: number
  record_date: string
}

/** A business day's sentiment toward a brand or a competitor. */
export interface EmotionIndex extends IndexRow {
  product_id: string
  positive_count: number
  neutral_count: number
  negative_count: number
  emotional_score: number
  related_dialogues: number
  /** The keywords, joined with commas. */
  positive_keyword: string | null
  negative_keyword: string | null
  /** The business day. */
  record_time: string
}

/** A business day's citations of one content channel in a brand's answers. */
export interface PreferenceIndex extends IndexRow {
  brand_id: string
  content_channel_id: string
  ref_website_count: number
  conversation_total_count: number
  question_type: number
  record_date: string
}
