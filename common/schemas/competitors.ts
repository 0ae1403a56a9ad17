import { z } from 'zod'
import { type FieldsOf, type StoredRecord, updateForm } from './forms'

const list = z.array(z.string()).optional()

export const competitorCreateSchema = z.object({
  brand_id: z.string().min(1),
  name: z.string().min(1, '竞品名称不能为空').max(200),
  website_url: z.string().max(2000).optional(),
  description: z.string().max(5000).optional(),
  competitor_type: z.string().max(100).optional(),
  threat_level: z.string().max(50).optional(),
  aliases: list,
  keywords: list,
  strengths: list,
  weaknesses: list,
  related_products: list,
  file_name: z.string().max(500).optional(),
  local_path: z.string().max(2000).optional(),
} satisfies FieldsOf<Competitor, 'competitor_brand_id' | 'source'>)

export const competitorUpdateSchema = updateForm(competitorCreateSchema.omit({ brand_id: true }))

export interface Competitor extends StoredRecord {
  brand_id: string
  name: string
  website_url: string | null
  description: string | null
  competitor_type: string | null
  threat_level: string | null
  aliases: string[]
  keywords: string[]
  strengths: string[]
  weaknesses: string[]
  related_products: string[]
  /** The competitor's own brand id, if the agent knows one. */
  competitor_brand_id: string | null
  /** The document that the competitor was taken from. */
  file_name: string | null
  local_path: string | null
  source: string | null
}
