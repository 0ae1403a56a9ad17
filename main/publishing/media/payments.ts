import type { z } from 'zod'
import type { PaymentTransaction, PaymentTransactionRequest } from '../../../common/media-delivery'
import type { initFulfillmentSchema } from '../../../common/schemas/media-delivery'
import { getActiveAccountId } from '../../accounts/active-account'
import { serviceAddress } from '../../accounts/service-address'
import { authenticatedFetchJson, type ServiceRequest } from '../../accounts/service-client'
import { log } from '../../base/log'
import type { AppSettingsRepo } from '../../db/app-settings-repo'
import { openEnvelope } from './media-proxy'

const KEY_PREFIX = 'media_delivery_payment_'
/** The window polls every 2 seconds, so one slow reply must not hold it up for long. */
const STATUS_TIMEOUT_MS = 5000

type PaidOrder = z.output<typeof initFulfillmentSchema>

interface OpenPayment {
  paymentId: string
  accountId?: string
  order: PaidOrder
  /** The window asked to close the payment. The request is repeated until the service confirms it. */
  isAbandoned?: boolean
}

export interface PaymentDependencies {
  settings: AppSettingsRepo
  userDataDir: string
  brandExists(brandId: string): boolean
  /** Creates the order's publish records. Repeating the call changes nothing. */
  initFulfillment(order: PaidOrder): unknown
}

/**
 * Payment transactions. Each one is stored until it is closed or its publish records exist, so that a paid order
 * survives a crash, a lost connection and a change of account.
 */
export class MediaPayments {
  readonly #statusRequests = new Map<string, Promise<PaymentTransaction>>()

  constructor(private readonly dependencies: PaymentDependencies) {}

  async createPaymentTransaction({ fulfillment, ...json }: PaymentTransactionRequest) {
    const accountId = this.#activeAccountId()
    const path = '/api/v1/media-delivery/payment-transactions'
    const transaction = await this.#send(path, { method: 'POST', json, accountId })
    const { payment_id: paymentId, order_id, order_no } = transaction
    // If this write fails, the window never gets the code, so nobody can pay for an order that is not tracked.
    if (fulfillment) this.#store({ paymentId, accountId, order: { order_id, order_no, ...fulfillment } })
    return this.#observe(paymentId, transaction)
  }

  /** Callers that ask at the same time share one request. */
  getPaymentTransaction(paymentId: string) {
    const request =
      this.#statusRequests.get(paymentId) ??
      this.#send(pathOf(paymentId), { timeoutMs: STATUS_TIMEOUT_MS })
        .then(transaction => this.#observe(paymentId, transaction))
        .finally(() => this.#statusRequests.delete(paymentId))
    this.#statusRequests.set(paymentId, request)
    return request
  }

  /** The reply says "success" when the payment came first. */
  async closePaymentTransaction(paymentId: string) {
    try {
      return this.#observe(paymentId, await this.#send(`${pathOf(paymentId)}/close`, { method: 'POST' }))
    } catch (error) {
      const payment = this.#find(paymentId)
      if (payment) this.#store({ ...payment, isAbandoned: true })
      throw error
    }
  }

  /** Asks for the open payments of the active account and records those that were paid. Never rejects. */
  async settleOpenPayments() {
    const { settings, brandExists } = this.dependencies
    for (const key of settings.keysStartingWith(KEY_PREFIX)) {
      const paymentId = key.slice(KEY_PREFIX.length)
      try {
        const payment = this.#find(paymentId)
        if (!payment || !brandExists(payment.order.article.brand_id)) settings.delete(key)
        else if (payment.accountId !== this.#activeAccountId()) continue
        else if (payment.isAbandoned) await this.closePaymentTransaction(paymentId)
        else await this.getPaymentTransaction(paymentId)
      } catch (error) {
        log.warn(`[MediaPayments] Payment ${paymentId} could not be settled yet:`, error)
      }
    }
  }

  /** Acts on a final status. A failure is only logged, because the caller must still learn of the payment. */
  #observe(paymentId: string, transaction: PaymentTransaction) {
    const { status } = transaction
    try {
      const payment = this.#find(paymentId)
      if (payment && status === 'success') this.dependencies.initFulfillment(payment.order)
      if (status === 'success' || status === 'closed')
        this.dependencies.settings.delete(KEY_PREFIX + paymentId)
    } catch (error) {
      log.error(
        `[MediaPayments] Payment ${paymentId} could not be recorded; the next sync tries again:`,
        error,
      )
    }
    return transaction
  }

  async #send(path: string, request: ServiceRequest): Promise<PaymentTransaction> {
    const userDataPath = this.dependencies.userDataDir
    return openEnvelope(await authenticatedFetchJson(serviceAddress(path), { userDataPath, ...request }))
  }

  #activeAccountId() {
    return getActiveAccountId(this.dependencies.userDataDir) ?? undefined
  }

  #find(paymentId: string): OpenPayment | undefined {
    const text = this.dependencies.settings.get(KEY_PREFIX + paymentId)
    return text ? JSON.parse(text) : undefined
  }

  #store(payment: OpenPayment) {
    this.dependencies.settings.set(KEY_PREFIX + payment.paymentId, JSON.stringify(payment))
  }
}

const pathOf = (paymentId: string) => `/api/v1/payment-transactions/${encodeURIComponent(paymentId)}`
