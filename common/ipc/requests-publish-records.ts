import type {
  MediaDuplicate,
  OrderSyncResult,
  PublishRecordPage,
  ReviewCheckResult,
  StoredPublishRecord,
} from '../publish-records'
import {
  articlePublishCheckPendingReviewSchema,
  articlePublishCountByPublisherSchema,
  articlePublishCreateSchema,
  articlePublishDeleteSchema,
  articlePublishListByBrandSchema,
  articlePublishListByPublisherSchema,
  articlePublishUpdateSchema,
  batchGetMediaCountsSchema,
  checkMediaDuplicateSchema,
} from '../schemas/article-publishing'
import { initFulfillmentSchema, syncOrdersSchema } from '../schemas/media-delivery'
import { brandId } from './guards'
import { request } from './request'

/** The records of published articles and paid placements. */
export const publishRecordRequests = {
  'article-publishes:create': request(
    articlePublishCreateSchema.extend({ brandId }),
  ).returns<StoredPublishRecord>(),
  'article-publishes:update': request(articlePublishUpdateSchema).returns<StoredPublishRecord>(),
  'article-publishes:delete': request(articlePublishDeleteSchema).returns<void>(),
  'article-publishes:listByBrand': request(
    articlePublishListByBrandSchema.extend({ brandId }),
  ).returns<PublishRecordPage>(),
  'article-publishes:listByPublisherAndDoc': request(
    articlePublishListByPublisherSchema.extend({ brandId }),
  ).returns<PublishRecordPage>(),
  'article-publishes:countByPublisherAndDoc': request(
    articlePublishCountByPublisherSchema.extend({ brandId }),
  ).returns<number>(),
  'article-publishes:checkPendingReview': request(
    articlePublishCheckPendingReviewSchema.extend({ brandId }),
  ).returns<ReviewCheckResult & { retired: 0 }>(),
  'article-publishes:checkMediaDuplicate': request(checkMediaDuplicateSchema.extend({ brandId })).returns<
    MediaDuplicate[]
  >(),
  'article-publishes:batchGetMediaCounts': request(batchGetMediaCountsSchema.extend({ brandId })).returns<
    Record<string, number>
  >(),

  'media-delivery:init-fulfillment': request(initFulfillmentSchema).returns<StoredPublishRecord[]>(),
  'media-delivery:sync-orders': request(
    syncOrdersSchema.extend({ brandId: brandId.optional() }),
  ).returns<OrderSyncResult>(),
}
