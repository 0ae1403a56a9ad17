import { z } from 'zod'
import { type FieldsOf, type StoredRecord, updateForm, urlMessage, urlText } from './forms'

/** The progress of the agent's first analysis of the brand. */
export const workflowStatus = z.enum(['init', 'analyzing', 'analysis_completed', 'analysis_failed'])
const brandStatus = z.enum(['active', 'archived'])

export const brandCreateSchema = z.object({
  name: z.string().min(1, '品牌名称不能为空').max(200),
  website_urls: z.array(urlText(urlMessage).max(2000)).default(() => []),
  logo_url: z.string().max(2000).optional(),
  description: z.string().max(5000).optional(),
  industry: z.string().max(100).nullish(),
  aliases: z.array(z.string()).optional(),
  keywords: z.array(z.string()).optional(),
  enabled_platforms: z.array(z.string()).optional(),
  country: z.string().max(100).optional(),
  province: z.string().max(100).optional(),
  city: z.string().max(100).optional(),
  is_favorite: z.boolean().optional(),
  platforms_initialized: z.boolean().optional(),
  status: brandStatus.optional(),
  workflow_status: workflowStatus.default('init'),
} satisfies FieldsOf<Brand>)

/** A brand that the service already knows keeps its id. */
export const brandClaimCreateSchema = brandCreateSchema.extend({
  id: z.guid().optional(),
  source: z.enum(['manual', 'server_claim']).optional(),
})

export const brandUpdateSchema = updateForm(brandCreateSchema)

export interface Brand extends StoredRecord {
  name: string
  website_urls: string[]
  logo_url: string | null
  description: string | null
  industry: string | null
  aliases: string[]
  keywords: string[]
  country: string | null
  province: string | null
  city: string | null
  is_favorite: boolean
  workflow_status: z.infer<typeof workflowStatus>
  /** Codes of the AI platforms that are asked about this brand. */
  enabled_platforms: string[]
  /** True once the platforms have been chosen for the first time. */
  platforms_initialized: boolean
  status: z.infer<typeof brandStatus>
}

/** The id of the system brand, which owns the records that belong to none of the user's brands. */
export const SYSTEM_BRAND_ID = '__system__'
