import { z } from 'zod'
import { calculateTotalAmount } from '../money'

const id = z.string().min(1)
const brandId = z.string().min(1, 'brandId is required')
const resourceKind = z.enum(['news', 'self_media'])
const articleTitle = z.string().min(1).max(200)
const articleContent = z.string().min(1).max(200_000)

export const getRecommendedIndustriesSchema = z.object({ brandId })
export const getRecommendedSourcePlatformsSchema = z.object({ brandId })
export const getPinnedPlatformsSchema = z.object({ brandId })
export const togglePinnedPlatformSchema = z.object({ brandId, code: z.string().min(1, 'code is required') })

export const queryMediaPlatformsSchema = z.object({
  resource_kind: resourceKind,
  keyword: z.string().max(100).optional(),
  industry: z.string().max(200).optional(),
  /** Outlet codes joined with commas. */
  pinned_ids: z.string().optional(),
  source_platforms: z.string().optional(),
  ai_platforms: z.string().optional(),
  fans_num_codes: z.string().optional(),
  publish_time_tier: z.string().optional(),
  page_num: z.int().min(1).default(1),
  page_size: z.int().min(1).max(100).default(20),
})

export const createPreviewSchema = z.object({ title: articleTitle, content: articleContent })

export const paymentIdParamSchema = z.object({ paymentId: id })

export const initFulfillmentSchema = z.object({
  order_id: id,
  order_no: id,
  article: z.object({ brand_id: id, app_article_id: id, title: id }),
  platforms: z
    .array(
      z.object({
        code: id,
        name: id,
        resource_kind: resourceKind,
        industry: z.string().nullish(),
        platform: z.string().nullish(),
        price: z.string().nullish(),
        publication_time_label: z.string().nullish(),
        avg_publish_time_seconds: z.number().nullish(),
        estimated_publish_time_seconds: z.number().nullish(),
        raw_detail: z.record(z.string(), z.unknown()).nullish(),
      }),
    )
    .min(1),
})

export const createPaymentTransactionSchema = z.object({
  brand_id: id,
  app_article_id: id,
  article_title: articleTitle,
  article_content: articleContent,
  platform_codes: z.array(id).min(1),
  /** The total that the user saw and agreed to, exactly as it was shown. */
  expected_total_amount: z.string().regex(/^\d+\.\d{2}$/, '金额格式必须为两位小数'),
  agreement_accepted: z.literal(true),
  /** Kept by the main process, which makes the records even if the window never reports the payment. */
  fulfillment: initFulfillmentSchema.pick({ article: true, platforms: true }).optional(),
  /** The user knows that an earlier order may exist, whose reply was lost. */
  may_repeat_order: z.boolean().optional(),
})

/** An amount in a reply, such as "2.5" or 2.5. */
const amount = z
  .union([z.number(), z.string().regex(/^\d+(\.\d+)?$/)])
  .transform(price => calculateTotalAmount([{ price }]))

const platformCode = z.union([id, z.number().transform(String)])

export const priceChangedDetailSchema = z.object({
  changed_platforms: z.array(z.object({ platform_code: platformCode, current_price: amount.optional() })),
  current_total_amount: amount,
})

/** When neither field is given, every pending order is synced. */
export const syncOrdersSchema = z.object({ brandId: z.string().optional(), orderId: id.optional() })
