import { z } from 'zod'

const articlePublishTypeSchema = z.enum(['draft', 'published'])
const articlePublishStatusSchema = z.enum(['pending_review', 'published', 'rejected'])
/** How a published article was recognised in a cited reference. */
export const articlePublishMatchTypeSchema = z.enum(['canonical_url', 'canonical_id', 'domain_title'])

const id = z.string().min(1)

const citationFeatures = {
  canonical_url_hash: z.string().optional(),
  content_id: z.string().optional(),
  normalized_title: z.string().optional(),
  root_domain: z.string().optional(),
}

const listOptions = {
  page: z.int().min(1).default(1),
  pageSize: z.int().min(1).max(100).default(10),
  sortBy: z.enum(['reference_count', 'last_referenced_at', 'created_at']).default('reference_count'),
}

export const articlePublishCreateSchema = z.object({
  brandId: id,
  publishUrl: z.url(),
  previewUrl: z.string().optional(),
  platformArticleId: z.string().optional(),
  publisher: z.string().optional(),
  title: z.string().optional(),
  type: articlePublishTypeSchema.default('published'),
  docPath: z.string().optional(),
  docId: z.string().optional(),
  status: articlePublishStatusSchema.optional(),
  ...citationFeatures,
})

export const articlePublishUpdateSchema = z.object({
  id,
  publishUrl: z.url().optional(),
  previewUrl: z.string().optional(),
  platformArticleId: z.string().optional(),
  type: articlePublishTypeSchema.optional(),
  status: articlePublishStatusSchema.optional(),
  ...citationFeatures,
})

export const articlePublishDeleteSchema = z.object({ id })

export const articlePublishListByBrandSchema = z.object({
  brandId: id,
  ...listOptions,
  source: z.enum(['all', 'direct', 'toumei']).default('all'),
  searchKeyword: z.string().optional(),
  /** Counts only references of answers to questions of this type; -1 counts all. */
  questionType: z.int().optional(),
  platformCode: z.string().optional(),
  startTime: z.int().optional(),
  endTime: z.int().optional(),
})

export const articlePublishCountByPublisherSchema = z.object({ brandId: id, publisher: id, docId: id })

export const articlePublishListByPublisherSchema = articlePublishCountByPublisherSchema.extend(listOptions)

export const articlePublishCheckPendingReviewSchema = z.object({ brandId: id })

export const checkMediaDuplicateSchema = z.object({
  brandId: id,
  docId: id,
  mediaItems: z.array(z.object({ code: id, name: id })),
})

export const batchGetMediaCountsSchema = z.object({ brandId: id, docId: id, mediaCodes: z.array(id) })
