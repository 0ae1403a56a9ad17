import { createStore } from 'zustand'
import {
  ORDER_UNCONFIRMED,
  type PaymentTransaction,
  PRICE_CHANGED,
  type PriceChangedDetail,
} from '../../../../common/media-delivery'
import { tracker } from '../../../usage/tracker'
import type { CheckoutPayload } from '../checkout-payload'
import { mediaDeliveryApi } from '../media-delivery-api'
import {
  applyPriceChangedDetail,
  buildPaymentRequest,
  buildPaymentSuccessContext,
  type PaymentSuccessContext,
} from './payment-records'

const POLL_INTERVAL_MS = 2000

/** Shown while it is unknown whether a code has been paid. */
export const PAYMENT_UNCONFIRMED = [
  '暂时无法确认支付结果',
  '如果已经付款，请不要再次支付。网络恢复后，订单会自动出现在「发布内容追踪」中。',
]

export type PaymentStatus =
  | 'ready_agreement_pending'
  | 'creating_order'
  | 'awaiting_payment'
  | 'payment_success'
  | 'payment_timeout'
  | 'price_changed_pending'
  | 'order_error'
  | 'closing_payment'

interface PaymentState {
  status: PaymentStatus
  /** The transaction whose code is shown. */
  activeTransaction?: PaymentTransaction
  remainingSeconds: number
  /** The order with the latest known prices. */
  currentPayload: CheckoutPayload
  /** Set from a price change until the user accepts the new total. */
  repricedCodes?: string[]
  errorMessage?: string
  /** The user has read that an earlier order may exist, so the next one may repeat it. */
  isOrderUnconfirmed?: boolean
}

/** One payable code. Every poll, tick and reply belongs to one of these. */
interface Code {
  transaction: PaymentTransaction
  payload: CheckoutPayload
  closing?: Promise<void>
}

type Failure = Error & { code?: string; details?: PriceChangedDetail }

/**
 * Runs the payment of one checkout. A code that leaves the screen is closed, and "success" in any reply counts as the
 * payment. The main process makes sure that an article never has two payable codes.
 */
export class PaymentController {
  readonly store
  /** The codes that the service has not yet reported as paid or closed. */
  readonly #openCodes = new Set<Code>()
  /** Aborted when the screen no longer needs the code that is shown or being created. */
  #attempt = new AbortController()
  #lastStatusRequest: Promise<unknown> = Promise.resolve()

  constructor(
    payload: CheckoutPayload,
    private readonly onPaid: (context: PaymentSuccessContext) => void,
  ) {
    this.store = createStore<PaymentState>(() => ({
      status: 'ready_agreement_pending',
      remainingSeconds: 0,
      currentPayload: payload,
    }))
  }

  async start(previewUrl: string) {
    const { status, currentPayload: payload, isOrderUnconfirmed } = this.store.getState()
    if (status === 'creating_order' || this.#isPaid) return
    void this.release()
    const { signal } = this.#attempt
    this.#enter('creating_order', { errorMessage: undefined, isOrderUnconfirmed: undefined })
    try {
      const transaction = await mediaDeliveryApi.createPaymentTransaction({
        ...buildPaymentRequest(payload, previewUrl),
        may_repeat_order: isOrderUnconfirmed,
      })
      const code = { transaction, payload }
      this.#openCodes.add(code)
      if (transaction.status === 'success') this.#settle(code, transaction)
      else if (signal.aborted) await this.#close(code)
      else this.#show(code, signal)
    } catch (error) {
      if (!signal.aborted) this.#failCreation(error as Failure, payload)
    }
  }

  withdraw() {
    this.#enter('ready_agreement_pending', { repricedCodes: undefined })
    void this.release()
  }

  /** Closes the open codes and returns true if the order turned out to be paid. */
  async leave() {
    this.#enter('closing_payment')
    await this.release()
    this.#enter('ready_agreement_pending')
    return this.#isPaid
  }

  /** Stops the countdown and the polling, and closes every open code. */
  async release() {
    this.#attempt.abort()
    this.#attempt = new AbortController()
    await Promise.all([...this.#openCodes].map(code => this.#close(code)))
  }

  /** True while any code's final status is unknown. */
  get hasOpenCodes() {
    return this.#openCodes.size > 0
  }

  get #isPaid() {
    return this.store.getState().status === 'payment_success'
  }

  #enter(status: PaymentStatus, changes?: Partial<PaymentState>) {
    if (!this.#isPaid) this.store.setState({ status, activeTransaction: undefined, ...changes })
  }

  #show(code: Code, signal: AbortSignal) {
    const { expires_in_seconds: seconds, expires_at } = code.transaction
    // The relative time is right even when the computer's clock is wrong.
    const payableMs = seconds == null ? Date.parse(expires_at) - Date.now() : seconds * 1000
    const deadline = performance.now() + payableMs
    const secondsLeft = () => Math.max(0, Math.round((deadline - performance.now()) / 1000))
    const end = async (status: PaymentStatus) => {
      this.#enter(status)
      await this.release()
      // Without a connection, nobody knows whether the user has paid in time.
      if (this.hasOpenCodes && this.store.getState().status === 'payment_timeout')
        this.#enter('order_error', { errorMessage: PAYMENT_UNCONFIRMED.join('，') })
    }
    const tick = () => {
      this.store.setState({ remainingSeconds: secondsLeft() })
      if (secondsLeft() === 0) void end('payment_timeout')
    }
    const poll = async () => {
      const wasPaid = this.#isPaid
      const status = await this.#askStatus(code)
      if (status === 'success' && !wasPaid) trackPayment(code)
      if (signal.aborted) return
      // The service's clock reaches the end of the payment time slightly before the countdown does.
      if (status === 'closed') void end(secondsLeft() <= 2 ? 'payment_timeout' : 'ready_agreement_pending')
      else pollTimer = setTimeout(poll, POLL_INTERVAL_MS)
    }

    let pollTimer = setTimeout(poll, POLL_INTERVAL_MS)
    const countdown = setInterval(tick, 1000)
    signal.addEventListener('abort', () => {
      clearTimeout(pollTimer)
      clearInterval(countdown)
    })
    this.#enter('awaiting_payment', { activeTransaction: code.transaction, repricedCodes: undefined })
    tick()
  }

  /** Returns undefined on a failure. Requests wait for each other, so that only one is ever in flight. */
  #askStatus(code: Code) {
    const request = this.#lastStatusRequest
      .then(async () => {
        if (!this.#openCodes.has(code)) return
        const reply = await mediaDeliveryApi.getPaymentTransaction(code.transaction.payment_id)
        this.#settle(code, reply)
        return reply.status
      })
      .catch(() => undefined)
    this.#lastStatusRequest = request
    return request
  }

  /** A code that cannot be closed stays open here. The main process goes on trying to close it. */
  #close(code: Code) {
    code.closing ??= mediaDeliveryApi
      .closePaymentTransaction(code.transaction.payment_id)
      .then(reply => this.#settle(code, reply))
      .catch(() => {})
      .finally(() => {
        code.closing = undefined
      })
    return code.closing
  }

  #settle(code: Code, { status, paid_at }: PaymentTransaction) {
    if (status === 'success' || status === 'closed') this.#openCodes.delete(code)
    if (status !== 'success' || this.#isPaid) return
    this.#enter('payment_success')
    void this.release()
    this.onPaid(
      buildPaymentSuccessContext(code.transaction, code.payload, paid_at || new Date().toISOString()),
    )
  }

  #failCreation({ code, message, details }: Failure, payload: CheckoutPayload) {
    const { brand_id } = payload.article
    if (code !== PRICE_CHANGED) {
      const error_message = message || '创建支付订单失败，请稍后重试'
      tracker.track('media_publish_checkout_error', {
        brand_id,
        error_code: code ?? 'UNKNOWN',
        error_message,
      })
      return this.#enter('order_error', {
        errorMessage: error_message,
        isOrderUnconfirmed: code === ORDER_UNCONFIRMED,
      })
    }
    if (!details) return this.#enter('order_error', { errorMessage: '价格发生变更，请关闭后重新选品确认' })

    const currentPayload = applyPriceChangedDetail(payload, details)
    const repriced = currentPayload.items.filter((item, i) => item.price !== payload.items[i].price)
    const [old_price, new_price] = [payload, currentPayload].map(
      ({ summary }) => Number(summary.total_amount) || 0,
    )
    const delta = Number((new_price - old_price).toFixed(2))
    tracker.track('media_publish_price_changed', { brand_id, old_price, new_price, delta, confirmed: false })
    this.#enter('price_changed_pending', { currentPayload, repricedCodes: repriced.map(item => item.code) })
  }
}

const trackPayment = ({ payload, transaction }: Code) =>
  tracker.track('media_publish_payment_success', {
    brand_id: payload.article.brand_id,
    order_id: transaction.order_id,
    payment_method: 'alipay',
    poll_duration_ms: 0,
  })
