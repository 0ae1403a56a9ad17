import { MS_PER_DAY } from './business-day'
import type { StoredRecord } from './schemas/forms'

/** By default, an article under review is checked this many times before the application gives up. */
export const MAX_CHECK_COUNT = 576

/** "direct": posted on an own account. "manual": a link added by hand. "toumei": a paid placement. */
export type PublishSource = 'direct' | 'manual' | 'toumei'

export type OwnArticleStatus = 'pending_review' | 'published' | 'rejected'
export type PlacementStatus = 'pending' | 'processing' | 'published' | 'failed'
/** "recorded" occurs only in old data. */
export type PublishStatus = OwnArticleStatus | PlacementStatus | 'recorded'

export type PublishSortKey = 'reference_count' | 'last_referenced_at' | 'created_at'

/** The values by which a published article is recognised in a cited reference. */
export interface MatchingFeatures {
  canonical_url_hash: string | null
  content_id: string | null
  normalized_title: string | null
  root_domain: string | null
}

interface PublishFields extends StoredRecord {
  brand_id: string
  doc_id: string | null
  doc_path: string | null
  title: string | null
  source: PublishSource
  /** The code of the content platform or of the bought medium. */
  publisher: string | null
  media_name: string | null
  resource_kind: string | null
  order_id: string | null
  order_no: string | null
  item_no: string | null
  failure_message: string | null
  expected_publish_at: string | null
  publish_url: string | null
  preview_url: string | null
  platform_article_id: string | null
  url_hash: string | null
  content_channel_id: string | null
  /** When the record was made, which for a placement is earlier than its publication. */
  publish_date: string | null
  type: 'published' | 'draft'
  status: PublishStatus
  check_count: number
  last_checked_at: string | null
}

export type StoredPublishRecord = PublishFields & MatchingFeatures

/** A record as the lists show it. Only the list of a whole brand has the three catalogue fields. */
export interface PublishRecord extends PublishFields {
  media_industry?: string | null
  media_platform_type?: string | null
  media_raw_detail?: Record<string, unknown> | null
  content_channel_name: string
  reference_count: number
  last_referenced_at: string | null
}

export interface PublishRecordPage {
  items: PublishRecord[]
  total: number
}

/** A medium that has already carried a document. */
export interface MediaDuplicate {
  mediaCode: string
  mediaName: string
  publishCount: number
  lastPublishedAt: string
}

export interface PublishStatusChange {
  id: string
  brandId: string
  orderId: string
  orderNo: string
  articleTitle: string
  mediaName: string
  oldStatus: string
  newStatus: string
  failureMessage?: string | null
  publishUrl?: string | null
}

export interface OrderSyncResult {
  ordersChecked: number
  itemsUpdated: number
  statusChanges: PublishStatusChange[]
  /** The order's records, when a single order was synced. */
  items?: StoredPublishRecord[]
}

export interface ReviewCheckResult {
  checked: number
  updated: number
  errors: number
  skipped: number
}

/** A paid order as the service reports it. */
export interface MediaDeliveryOrderDetail {
  id?: string | number
  order_id?: string | number
  order_no: string
  /** "closed", "refunded" and "completed" are final. */
  progress: string
  items?: MediaDeliveryOrderItem[]
}

export interface MediaDeliveryOrderItem {
  platform_code: string | number
  platform_name?: string | null
  /** "pending", "processing", "success" or "failed". */
  delivery_result: string
  publish_url?: string | null
  item_no?: string | number | null
  failure_message?: string | null
  delivery_remark?: string | null
  fail_reason?: string | null
}

/** A paid placement that the medium has neither published nor refused yet. */
const isInFulfillment = ({ source, status }: Pick<PublishFields, 'source' | 'status'>) =>
  source === 'toumei' && (status === 'pending' || status === 'processing')

/**
 * The record of a placement must stay while the medium may still publish the article. After a month without an outcome
 * it can go, because the service may know nothing of the order any more.
 */
export const isLocked = (record: Pick<PublishFields, 'source' | 'status' | 'created_at'>) =>
  isInFulfillment(record) && !(Date.parse(record.created_at) < Date.now() - 30 * MS_PER_DAY)

/** A paid placement of which the service may still report news: its outcome or the address of its article. */
export const isAwaited = (record: Pick<PublishFields, 'source' | 'status' | 'publish_url'>) =>
  isInFulfillment(record) ||
  (record.source === 'toumei' && record.status === 'published' && !record.publish_url)
