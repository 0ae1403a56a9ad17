import type {
  PaymentTransaction,
  PaymentTransactionRequest,
  PriceChangedDetail,
} from '../../../../common/media-delivery'
import { type CheckoutPayload, withPrices } from '../checkout-payload'

export type PaymentSuccessContext = ReturnType<typeof buildPaymentSuccessContext>

/** What the main process needs to create the publish records of the order. */
const fulfillmentOf = ({ article, items }: CheckoutPayload) => ({
  article: { brand_id: article.brand_id, app_article_id: article.doc_id, title: article.title },
  platforms: items.map(item => ({ ...item, estimated_publish_time_seconds: item.avg_publish_time_seconds })),
})

/** The service takes the article from its preview, so the media get exactly what the user could see. */
export const buildPaymentRequest = (
  payload: CheckoutPayload,
  previewUrl: string,
): PaymentTransactionRequest => ({
  brand_id: payload.article.brand_id,
  app_article_id: payload.article.doc_id,
  article_title: payload.article.title,
  article_content: previewUrl,
  platform_codes: payload.items.map(item => item.code),
  expected_total_amount: payload.summary.total_amount,
  agreement_accepted: true,
  fulfillment: fulfillmentOf(payload),
})

export const buildPaymentSuccessContext = (
  { order_id, order_no, payment_id, payment_no, amount, earlier_order }: PaymentTransaction,
  payload: CheckoutPayload,
  paid_at: string,
) => ({
  ...(earlier_order ?? fulfillmentOf(payload)),
  order_id,
  order_no,
  payment_id,
  payment_no,
  paid_amount: amount,
  paid_at,
  isEarlierOrder: !!earlier_order,
})

export function applyPriceChangedDetail(
  payload: CheckoutPayload,
  detail: PriceChangedDetail,
): CheckoutPayload {
  const prices = Object.fromEntries(
    detail.changed_platforms.map(change => [change.platform_code, change.current_price]),
  )
  return {
    ...payload,
    items: withPrices(payload.items, prices),
    summary: { ...payload.summary, total_amount: detail.current_total_amount },
  }
}
