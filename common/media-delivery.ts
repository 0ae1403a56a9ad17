// The records of the paid media delivery, with the service's field names. Money is decimal text in yuan.
import type { z } from 'zod'
import type { BrandIndustryOption } from './industries'
import type {
  createPaymentTransactionSchema,
  initFulfillmentSchema,
  priceChangedDetailSchema,
  queryMediaPlatformsSchema,
} from './schemas/media-delivery'

export type MediaKind = 'news' | 'self_media'
export type MediaPlatformQuery = z.input<typeof queryMediaPlatformsSchema>
export type PaymentTransactionRequest = z.input<typeof createPaymentTransactionSchema>

type CommonMediaDetail = {
  /** 0 when the service has no figure. */
  avg_publish_time_seconds?: number
  weekend_publish?: boolean
  entrance_link?: string
  case_link?: string
  remark?: string
  geo_rank?: unknown
  /** The service's one-letter codes of AI platforms, joined with commas. */
  geo_rank_platform?: string
}

export type NewsMediaDetail = CommonMediaDetail & {
  channel_type?: string
  province?: string
  portal_media?: boolean
  publication_time_label?: string
  publication_time_code?: number | string
  include_condition_code?: unknown
  include_condition_label?: string
  pc_weight?: number | string
  mobile_weight?: number | string
  first_publish?: boolean
  keep_3_month?: boolean
}

export type SelfMediaDetail = CommonMediaDetail & {
  platform?: string
  industry?: string
  fans_num_label?: string
  read_num_label?: string
  account_auth?: boolean
  authority_media?: boolean
  can_video?: boolean
  can_weitoutiao?: boolean
}

export interface MediaPlatformItem {
  code: string
  name: string
  resource_kind: MediaKind
  price: string
  is_pinned?: boolean
  /** AI answers about the brand often cite this medium. */
  is_source_recommended?: boolean
  news_detail?: NewsMediaDetail
  self_media_detail?: SelfMediaDetail
}

export interface MediaPlatformPage {
  items: MediaPlatformItem[]
  total: number
  page_num: number
  page_size: number
}

export interface IndustryDictionary {
  news_channel_types: string[]
  wmedia_industries: string[]
  brand_industry_options: BrandIndustryOption[]
  /** When the dictionary was fetched. Absent for the built-in one. */
  cached_at?: string
}

export interface IndustryMatch {
  primaryIndustry: string | null
  /** The best match comes first. */
  candidateIndustries: string[]
}

export interface TabIndustryRecommendation extends IndustryMatch {
  /** The candidates come first. */
  allIndustries: string[]
}

export type IndustryRecommendation = Record<MediaKind, TabIndustryRecommendation>

export interface PinToggleResult {
  pinnedCodes: string[]
  isPinned: boolean
}

export interface ArticlePreview {
  preview_url: string
}

export interface PaymentTransaction {
  /** "success" is paid and "closed" has ended unpaid. Any other value is still open. */
  status: string
  order_id: string
  order_no: string
  payment_id: string
  payment_no: string
  amount: string
  selected_platform_count: number
  selected_platform_summaries: unknown[]
  /** The form that leads to the payment provider's cashier. */
  iframe_payment_html?: string
  expires_at: string
  expires_in_seconds?: number
  paid_at?: string | null
  /** Set by the main process when nothing was created, because the article's earlier order proved to be paid. */
  earlier_order?: z.output<typeof initFulfillmentSchema>
}

export const PRICE_CHANGED = 'MEDIA_DELIVERY_PRICE_CHANGED'
/** The order may exist, because the reply to its creation was lost. */
export const ORDER_UNCONFIRMED = 'order_unconfirmed'

export type PriceChangedDetail = z.output<typeof priceChangedDetailSchema>

/** Splits a list that travels as one text with commas. */
export const splitCodes = (joined = '') =>
  joined
    .split(',')
    .map(code => code.trim())
    .filter(Boolean)

/** Returns the detail record that belongs to the medium's kind. */
export const detailOf = (medium: MediaPlatformItem): NewsMediaDetail | SelfMediaDetail | undefined =>
  medium.resource_kind === 'news' ? medium.news_detail : medium.self_media_detail

export const industryOf = ({ resource_kind, news_detail, self_media_detail }: MediaPlatformItem) =>
  (resource_kind === 'news' ? news_detail?.channel_type : self_media_detail?.industry) || ''
