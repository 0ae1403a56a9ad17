import { z } from 'zod'
import type { KnowledgePath } from '../knowledge-path'
import { type FieldsOf, type StoredRecord, urlMessage, urlText } from './forms'

// The knowledge items table rejects any other value.
export const knowledgeItemTypeSchema = z.enum(['file', 'url', 'text', 'generated'])
export const knowledgeItemStatusSchema = z.enum(['active', 'archived', 'deleted'])
export const knowledgeParseStatusSchema = z.enum(['pending', 'parsing', 'completed', 'failed', 'skipped'])
export const knowledgeIndexStatusSchema = z.enum(['pending', 'indexing', 'completed', 'failed', 'skipped'])

const urlOrEmpty = (message?: string) => urlText(message).max(2000).or(z.literal(''))

export const knowledgeItemCreateSchema = z.object({
  brand_id: z.string().min(1),
  item_type: knowledgeItemTypeSchema,
  title: z.string().min(1, '标题不能为空').max(500),
  file_path: z.string().min(1),
  content_hash: z.string().optional(),
  index_version: z.int().positive().optional(),
  file_mtime: z.number().optional(),
  file_size: z.int().min(0).optional(),
  source_url: urlOrEmpty(urlMessage).optional(),
  canonical_url: urlOrEmpty().optional(),
  original_file_name: z.string().max(500).optional(),
  original_file_path: z.string().max(2000).optional(),
  file_mime: z.string().max(100).optional(),
  status: knowledgeItemStatusSchema.optional(),
  parse_status: knowledgeParseStatusSchema.optional(),
  index_status: knowledgeIndexStatusSchema.optional(),
  confidence: z.number().min(0).max(10).optional(),
  expire_at: z.iso.datetime().optional(),
} satisfies FieldsOf<KnowledgeItem, 'last_verified_at' | 'deleted_at'>)

/** One document of a brand's knowledge base. */
export interface KnowledgeItem extends StoredRecord {
  /** The same as `file_path`. */
  id: KnowledgePath
  brand_id: string
  item_type: z.infer<typeof knowledgeItemTypeSchema>
  title: string
  file_path: KnowledgePath
  content_hash: string | null
  index_version: number | null
  file_mtime: number | null
  file_size: number | null
  source_url: string | null
  canonical_url: string | null
  original_file_name: string | null
  original_file_path: string | null
  file_mime: string | null
  status: z.infer<typeof knowledgeItemStatusSchema>
  parse_status: z.infer<typeof knowledgeParseStatusSchema>
  index_status: z.infer<typeof knowledgeIndexStatusSchema>
  confidence: number | null
  expire_at: string | null
  last_verified_at: string | null
  deleted_at: string | null
}
