import type {
  MediaDeliveryOrderItem,
  PlacementStatus,
  StoredPublishRecord,
} from '../../../common/publish-records'

/** The final phases of an order, each with the reason given to a placement that did not appear. */
const ORDER_ENDINGS = new Map([
  ['refunded', '订单已退款关闭'],
  ['completed', '订单已完结，该媒体未出稿'],
  ['closed', '订单已关闭'],
])

const STATUS_BY_RESULT = new Map<string, PlacementStatus>([
  ['pending', 'pending'],
  ['processing', 'processing'],
  ['success', 'published'],
  ['failed', 'failed'],
])

/** Decides a placement's status from what the service reports. "published" and "failed" are final. */
export function placementOutcome(
  record: Pick<StoredPublishRecord, 'status' | 'failure_message'>,
  item: MediaDeliveryOrderItem,
  orderProgress: string,
): { status: PlacementStatus; failureMessage: string | null } {
  const message = item.failure_message || item.delivery_remark || item.fail_reason || null
  if (record.status === 'published') return { status: 'published', failureMessage: null }
  if (record.status === 'failed')
    return { status: 'failed', failureMessage: record.failure_message || message }

  const reported = STATUS_BY_RESULT.get(item.delivery_result)
  const ending = ORDER_ENDINGS.get(orderProgress)
  if (ending && reported !== 'published') return { status: 'failed', failureMessage: message ?? ending }
  return {
    status: reported ?? (record.status === 'processing' ? 'processing' : 'pending'),
    failureMessage: message,
  }
}
