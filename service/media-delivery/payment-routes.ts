import type { PaymentTransaction } from '../../common/media-delivery'
import { createPaymentTransactionSchema } from '../../common/schemas/media-delivery'
import type { Authenticate } from '../accounts/api'
import { type Call, jsonBody, ok, type Routes } from '../http/call'
import { cashierForm } from './cashier'
import type { Payment, Payments } from './payments'
import type { Previews } from './previews'

export const paymentRoutes = (
  authenticate: Authenticate,
  payments: Payments,
  previews: Previews,
): Routes => ({
  'POST /api/v1/media-delivery/payment-transactions': authenticate(async (call, { account }) => {
    const request = jsonBody(call, createPaymentTransactionSchema)
    const payment = payments.create(account.id, {
      articleTitle: request.article_title,
      articleHtml: await previews.htmlOf(request.article_content),
      codes: request.platform_codes,
      expectedAmount: request.expected_total_amount,
    })
    return reply(call, payment)
  }),
  'GET /api/v1/payment-transactions/:id': authenticate((call, { account }) =>
    reply(call, payments.get(account.id, call.params.id)),
  ),
  'POST /api/v1/payment-transactions/:id/close': authenticate((call, { account }) =>
    reply(call, payments.close(account.id, call.params.id)),
  ),
})

const reply = ({ url }: Call, { id, ticket, status, order, expiresAt, secondsLeft, paidAt }: Payment) =>
  ok({
    status,
    order_id: order.id,
    order_no: order.orderNo,
    payment_id: id,
    payment_no: `P${order.orderNo}`,
    amount: order.amount,
    selected_platform_count: order.media.length,
    selected_platform_summaries: order.media.map(({ code, name, price }) => ({ code, name, price })),
    iframe_payment_html: cashierForm(url.origin, ticket).text,
    expires_at: new Date(expiresAt).toISOString(),
    expires_in_seconds: secondsLeft,
    paid_at: paidAt === null ? null : new Date(paidAt).toISOString(),
  } satisfies PaymentTransaction)
