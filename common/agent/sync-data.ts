// The forms of the data that the agent may write. Each `FieldsOf` names the stored fields that it may not write.

import { z } from 'zod'
import { type Brand, workflowStatus } from '../schemas/brands'
import type { Competitor } from '../schemas/competitors'
import { type FieldsOf, urlText } from '../schemas/forms'
import {
  type Opportunity,
  opportunityMetadata,
  opportunityStatusSchema,
  opportunityType,
} from '../schemas/opportunities'
import type { Product } from '../schemas/products'
import { questionSyncItemSchema } from '../schemas/questions'
import { sliceText } from '../slice-text'

/** Stands for an industry that the agent could not tell. */
export const UNKNOWN_INDUSTRY = '--'
const CUT_MARKER = '... [auto-truncated]'

const cutTo = (limit: number) =>
  z
    .string()
    .transform(text =>
      text.length > limit ? sliceText(text, 0, limit - CUT_MARKER.length) + CUT_MARKER : text,
    )
const atMost = (limit: number) => z.string().max(limit)

const name = atMost(200).min(1)
const aliases = z.array(atMost(200)).max(20)
const keywords = z.array(atMost(200)).max(30)
const url = urlText('Invalid URL').max(1000)
const websiteUrl = atMost(1000).refine(text => !text || URL.canParse(text), 'Invalid URL')

const TYPE_SYNONYMS = new Map([
  ['threat', 'risk'],
  ['风险', 'risk'],
  ['risk_alert', 'risk'],
  ['chance', 'opportunity'],
  ['机会', 'opportunity'],
  ['business_opportunity', 'opportunity'],
])

const withLocalPath =
  (folder: string) =>
  <Item extends { file_name?: string }>(item: Item): Item & { local_path?: string } =>
    item.file_name ? { ...item, local_path: `/knowledge/${folder}/${item.file_name}` } : item

const opportunityItemSchema = z.object({
  type: z.preprocess(
    type => (typeof type === 'string' && TYPE_SYNONYMS.get(type.toLowerCase().trim())) || type,
    opportunityType,
  ),
  title: atMost(500).min(1),
  description: cutTo(500),
  severity: z.enum(['low', 'medium', 'high', 'critical']).default('medium'),
  status: opportunityStatusSchema.default('new'),
  source: atMost(100).optional(),
  source_id: atMost(100).optional(),
  metadata: opportunityMetadata.optional(),
} satisfies FieldsOf<Opportunity, 'brand_id' | 'chat_id' | 'priority' | 'impact' | 'scene' | 'problem_type'>)

const scenarioQuestionItemSchema = questionSyncItemSchema.omit({ created_at: true })

const brandProductItemSchema = z
  .object({
    name,
    description: cutTo(500),
    industry: cutTo(100).default(UNKNOWN_INDUSTRY),
    product_type: atMost(100).optional(),
    price_range: atMost(100).optional(),
    target_audience: cutTo(500).optional(),
    features: z.array(cutTo(500)).max(50).optional(),
    website_url: websiteUrl.optional(),
    aliases: aliases.optional(),
    keywords: keywords.optional(),
    file_name: atMost(500).optional(),
  } satisfies FieldsOf<Product, 'brand_id' | 'local_path' | 'source'>)
  .transform(withLocalPath('products'))

const competitorItemSchema = z
  .object({
    name,
    description: cutTo(500),
    website_url: websiteUrl.optional(),
    strengths: z.array(cutTo(500)).max(20).optional(),
    weaknesses: z.array(cutTo(500)).max(20).optional(),
    threat_level: z.enum(['critical', 'high', 'medium', 'low', 'none']).optional(),
    competitor_brand_id: z.string().optional(),
    competitor_type: atMost(100).optional(),
    aliases: aliases.optional(),
    keywords: keywords.optional(),
    file_name: atMost(500).optional(),
  } satisfies FieldsOf<Competitor, 'brand_id' | 'related_products' | 'local_path' | 'source'>)
  .transform(withLocalPath('competitors'))

/** The domains whose data is one record, which is accepted or refused as a whole. */
export const recordDomains = {
  brand_identity: z.object({
    aliases,
    keywords,
    website_urls: z.array(url).max(10).optional(),
    industry: cutTo(100).optional(),
  } satisfies FieldsOf<
    Brand,
    | 'name'
    | 'description'
    | 'logo_url'
    | 'country'
    | 'province'
    | 'city'
    | 'is_favorite'
    | 'workflow_status'
    | 'enabled_platforms'
    | 'platforms_initialized'
    | 'status'
  >),
  brand_analysis_status: z.object({ workflow_status: workflowStatus }),
}

/** The domains whose data is a list under one member. Each entry is accepted or refused on its own. */
export const listDomains = {
  opportunities: { member: 'opportunities', item: opportunityItemSchema },
  scenario_questions: { member: 'questions', item: scenarioQuestionItemSchema },
  brand_products: { member: 'products', item: brandProductItemSchema },
  brand_competitors: { member: 'competitors', item: competitorItemSchema },
} as const
