import type { z } from 'zod'
import { AppError } from '../../../common/app-error'
import { MS_PER_DAY } from '../../../common/business-day'
import { describeFetchFailure, NEVER_CONNECTED } from '../../../common/fetch-failure'
import {
  ORDER_UNCONFIRMED,
  type PaymentTransaction,
  type PaymentTransactionRequest,
  PRICE_CHANGED,
} from '../../../common/media-delivery'
import { type initFulfillmentSchema, priceChangedDetailSchema } from '../../../common/schemas/media-delivery'
import { getActiveAccountId } from '../../accounts/active-account'
import { serviceAddress } from '../../accounts/service-address'
import { authenticatedFetchJson, type ServiceRequest } from '../../accounts/service-client'
import { log } from '../../base/log'
import { readStoredJson, writeStoredJson } from '../../base/stored-json'
import { getPaymentCopiesPath } from '../../base/user-data'
import type { AppSettingsRepo } from '../../db/app-settings-repo'
import { openEnvelope } from './media-proxy'

const KEY_PREFIX = 'media_delivery_payment_'
/** Marks a payment that is paid and recorded, or closed. */
const SETTLED_PREFIX = 'media_delivery_settled_payment_'
/** Much longer than any backup of the database is expected to be old. */
const COPIES_KEPT_MS = 30 * MS_PER_DAY
/** Marks an article whose order was sent without a reply so far. */
const SENT_ORDER_PREFIX = 'media_delivery_sent_order_'
/** The window polls every 2 seconds, so one slow reply must not hold it up for long. */
const STATUS_TIMEOUT_MS = 5000
const DEFAULT_PAYABLE_SECONDS = 30 * 60
const ID_FIELDS = ['order_id', 'order_no', 'payment_id', 'payment_no']

type PaidOrder = z.output<typeof initFulfillmentSchema>

interface OpenPayment {
  paymentId: string
  accountId?: string
  /** When the code expires, in Unix milliseconds by this computer's clock. */
  payableUntil?: number
  order: PaidOrder
  /** The window asked to close the payment. The request is repeated until the service confirms it. */
  isAbandoned?: boolean
}

export interface PaymentDependencies {
  settings: AppSettingsRepo
  userDataDir: string
  brandExists(brandId: string): boolean
  /** Creates the order's publish records. Repeating the call changes nothing. */
  initFulfillment(order: PaidOrder, paidAt?: string | null): unknown
}

/**
 * Payment transactions. Each one is stored until it is closed or its publish records exist, so that a paid order
 * survives a crash, a lost connection and a change of account. An article has at most one code that can be paid.
 */
export class MediaPayments {
  readonly #statusRequests = new Map<string, Promise<PaymentTransaction>>()
  #lastCreation: Promise<unknown> = Promise.resolve()

  constructor(private readonly dependencies: PaymentDependencies) {}

  /**
   * Closes the article's earlier code first. If that one turns out to be paid, returns it together with its order and
   * creates nothing.
   */
  createPaymentTransaction(request: PaymentTransactionRequest): Promise<PaymentTransaction> {
    const creation = this.#lastCreation.then(
      async () => (await this.#settleEarlierPayments(request)) ?? this.#create(request),
    )
    this.#lastCreation = creation.catch(() => {})
    return creation
  }

  async #create({ fulfillment, may_repeat_order, ...json }: PaymentTransactionRequest) {
    const { settings } = this.dependencies
    const sentOrderKey = `${SENT_ORDER_PREFIX}${json.brand_id}_${json.app_article_id}`
    if (settings.get(sentOrderKey) && !may_repeat_order) throw orderUnconfirmed()
    settings.set(sentOrderKey, new Date().toISOString())

    const accountId = this.#activeAccountId()
    const path = '/api/v1/media-delivery/payment-transactions'
    const transaction = await this.#send(path, { method: 'POST', json, accountId }).catch(error => {
      if (mayHaveArrived(error)) throw orderUnconfirmed(error)
      settings.delete(sentOrderKey)
      throw isPriceChange(error) ? checkPriceChange(error) : error
    })
    const { payment_id: paymentId, order_id, order_no } = transaction
    if (!paymentId) throw orderUnconfirmed()
    // If this write fails, the window never gets the code, so nobody can pay for an order that is not tracked.
    if (fulfillment) {
      const payment = {
        paymentId,
        accountId,
        payableUntil: Date.now() + (transaction.expires_in_seconds ?? DEFAULT_PAYABLE_SECONDS) * 1000,
        order: { order_id, order_no, ...fulfillment },
      }
      this.#store(payment)
      this.#keepCopy(payment)
    }
    settings.delete(sentOrderKey)
    return this.#observe(paymentId, transaction)
  }

  /** Returns the article's earlier order if it proves to be paid. Throws if an earlier code may still be payable. */
  async #settleEarlierPayments({ brand_id, app_article_id }: PaymentTransactionRequest) {
    const { settings } = this.dependencies
    for (const key of settings.keysStartingWith(KEY_PREFIX)) {
      const payment = this.#find(key.slice(KEY_PREFIX.length))
      // It may have been settled while an earlier one was being closed.
      if (!payment || payment.accountId !== this.#activeAccountId()) continue
      const { paymentId, payableUntil = 0, order } = payment
      if (order.article.brand_id !== brand_id || order.article.app_article_id !== app_article_id) continue
      try {
        const transaction = await this.closePaymentTransaction(paymentId)
        if (transaction.status === 'success') return { ...transaction, earlier_order: order }
      } catch (cause) {
        const message = '上一个二维码未能关闭，请检查网络连接后重试'
        if (Date.now() < payableUntil) throw new AppError('payment_not_closed', message, undefined, { cause })
      }
    }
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

  /** The reply says "success" when the payment came first. Throws if the payment may still be open. */
  async closePaymentTransaction(paymentId: string): Promise<PaymentTransaction> {
    try {
      const transaction = await this.#send(`${pathOf(paymentId)}/close`, { method: 'POST' })
      if (isFinal(transaction)) return this.#observe(paymentId, transaction)
      throw new AppError('payment_not_closed', `The payment is still "${transaction.status}"`)
    } catch (error) {
      // The payment may have ended although the close was refused or its reply was lost.
      const transaction = await this.getPaymentTransaction(paymentId).catch(() => undefined)
      if (transaction && isFinal(transaction)) return transaction
      const payment = this.#find(paymentId)
      if (payment) this.#store({ ...payment, isAbandoned: true })
      throw error
    }
  }

  /**
   * Asks for the open payments of the active account and records those that were paid. `onPaid` gets their orders, whose
   * payment no checkout has confirmed to the user. Never rejects.
   */
  async settleOpenPayments(onPaid: (order: PaidOrder) => void = () => {}) {
    const { settings, brandExists } = this.dependencies
    this.#bringBackLostPayments()
    for (const key of settings.keysStartingWith(KEY_PREFIX)) {
      const paymentId = key.slice(KEY_PREFIX.length)
      try {
        const payment = this.#find(paymentId)
        if (!payment || !brandExists(payment.order.article.brand_id)) settings.delete(key)
        else if (payment.accountId === this.#activeAccountId()) {
          const { status } = payment.isAbandoned
            ? await this.closePaymentTransaction(paymentId)
            : await this.getPaymentTransaction(paymentId)
          if (status === 'success' && !this.#find(paymentId)) onPaid(payment.order)
        }
      } catch (error) {
        log.warn(`[MediaPayments] Payment ${paymentId} could not be settled yet:`, error)
      }
    }
  }

  /** Lets open payments follow renamed documents, so that each article still has one code and its own records. */
  follow(brandId: string, newDocIds: ReadonlyMap<string, string>) {
    for (const key of this.dependencies.settings.keysStartingWith(KEY_PREFIX)) {
      const payment = this.#find(key.slice(KEY_PREFIX.length))
      const newDocId = payment && newDocIds.get(payment.order.article.app_article_id)
      if (!newDocId || payment.order.article.brand_id !== brandId) continue
      payment.order.article.app_article_id = newDocId
      this.#store(payment)
    }
  }

  /** Acts on a final status. A failure is only logged, because the caller must still learn of the payment. */
  #observe(paymentId: string, transaction: PaymentTransaction) {
    const { settings, initFulfillment } = this.dependencies
    const { status } = transaction
    try {
      const payment = this.#find(paymentId)
      if (payment && status === 'success') initFulfillment(payment.order, transaction.paid_at)
      if (payment && isFinal(transaction)) {
        settings.set(SETTLED_PREFIX + paymentId, status)
        settings.delete(KEY_PREFIX + paymentId)
      }
    } catch (error) {
      log.error(
        `[MediaPayments] Payment ${paymentId} could not be recorded; the next sync tries again:`,
        error,
      )
    }
    return transaction
  }

  #readCopies() {
    return readStoredJson(getPaymentCopiesPath(this.dependencies.userDataDir), []) as OpenPayment[]
  }

  /** Keeps the payment outside the database, too, because a backup that replaces it lacks the latest payments. */
  #keepCopy(payment: OpenPayment) {
    try {
      const copies = this.#readCopies().filter(
        ({ payableUntil = 0 }) => payableUntil > Date.now() - COPIES_KEPT_MS,
      )
      writeStoredJson(getPaymentCopiesPath(this.dependencies.userDataDir), [...copies, payment])
    } catch (error) {
      log.warn(`[MediaPayments] Payment ${payment.paymentId} could not be copied:`, error)
    }
  }

  #bringBackLostPayments() {
    const { settings, brandExists } = this.dependencies
    try {
      for (const payment of this.#readCopies()) {
        const { paymentId, order } = payment
        const isKnown = this.#find(paymentId) || settings.get(SETTLED_PREFIX + paymentId)
        if (!isKnown && brandExists(order.article.brand_id)) this.#store(payment)
      }
    } catch (error) {
      log.warn('[MediaPayments] The copies of the payments could not be read:', error)
    }
  }

  async #send(path: string, request: ServiceRequest): Promise<PaymentTransaction> {
    const userDataPath = this.dependencies.userDataDir
    const transaction = openEnvelope(
      await authenticatedFetchJson(serviceAddress(path), { userDataPath, ...request }),
    )
    // The database would store a number as "71.0", by which the service knows no order.
    for (const name of ID_FIELDS)
      if (typeof transaction[name] === 'number') transaction[name] = String(transaction[name])
    return transaction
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

const isFinal = ({ status }: PaymentTransaction) => status === 'success' || status === 'closed'

const orderUnconfirmed = (cause?: unknown) =>
  new AppError(ORDER_UNCONFIRMED, '没有收到下单结果，订单可能已经生成', undefined, { cause })

/** True if the service may have acted on a request although it failed. Its own refusals have no cause. */
const mayHaveArrived = (error: unknown) =>
  error instanceof AppError
    ? error.cause !== undefined && !NEVER_CONNECTED.test(describeFetchFailure(error.cause).code)
    : true

/** The name of the error may also stand in the message, beside a code such as 409. */
const isPriceChange = (error: AppError) => /PRICE_CHANGED/.test(`${error.code} ${error.message}`)

/** Normalizes the amounts. Drops the details if the new prices cannot be read, so that nobody agrees to a wrong total. */
const checkPriceChange = ({ message, details }: AppError) =>
  new AppError(PRICE_CHANGED, message, priceChangedDetailSchema.safeParse(details).data)
