import { validateBrandId } from '../../common/ipc/guards'
import { publishRecordRequests } from '../../common/ipc/requests-publish-records'
import type { IpcRegistry } from '../../runtime/types'
import type { InsightReader } from '../analysis/insight-reader'
import type { PublishRecords } from '../publishing/records/publish-records'
import { registerRequests } from './register'

export function registerPublishRecordRequests(
  ipc: IpcRegistry,
  { service, checker }: PublishRecords,
  reader: Pick<InsightReader, 'read'>,
) {
  const checkBrandOfRecord = (id: string) => validateBrandId(service.get(id).brand_id)

  registerRequests(ipc, publishRecordRequests, {
    'article-publishes:create': article => service.create(article),
    'article-publishes:update': ({ id, ...changes }) => {
      checkBrandOfRecord(id)
      return service.update(id, changes)
    },
    'article-publishes:delete': ({ id }) => {
      checkBrandOfRecord(id)
      service.delete(id)
    },
    'article-publishes:listByBrand': query => {
      service.assertBrandExists(query.brandId)
      return reader.read('publishRecords', query)
    },
    'article-publishes:listByPublisherAndDoc': query => service.listByPublisherAndDoc(query),
    'article-publishes:countByPublisherAndDoc': query => service.countByPublisherAndDoc(query),
    'article-publishes:checkPendingReview': async ({ brandId }) => ({
      ...(await checker.checkPendingReviewRecords(brandId)),
      retired: 0 as const,
    }),
    'article-publishes:checkMediaDuplicate': ({ brandId, docId, mediaItems }) =>
      service.checkMediaDuplicate(brandId, docId, mediaItems),
    'article-publishes:batchGetMediaCounts': ({ brandId, docId, mediaCodes }) =>
      service.batchGetMediaCounts(brandId, docId, mediaCodes),

    'media-delivery:init-fulfillment': order => {
      validateBrandId(order.article.brand_id)
      return service.initToumeiFulfillment(order)
    },
    // A sync that the timer has started answers the user's request as well.
    'media-delivery:sync-orders': ({ brandId, orderId = '' }) =>
      checker.runningSync(orderId) ?? checker.syncToumeiDeliveryRecords(brandId, orderId),
  })
}
