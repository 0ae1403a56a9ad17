import {
  MAX_CHECK_COUNT,
  type OrderSyncResult,
  type ReviewCheckResult,
  type StoredPublishRecord,
} from '../../../common/publish-records'
import { log } from '../../base/log'
import type { Broadcast } from '../../base/window-events'
import type { GeoArticlePublishesRepo } from '../../db/geo-article-publishes-repo'
import type { ArticlePublishService } from './article-publish-service'
import type { MediaDeliverySyncClient } from './order-sync-client'
import { fetchPageTitle, resolveCheckUrl } from './page-title'
import { isTitleMatch, shouldSkipCheck } from './review-rules'

interface Dependencies {
  records: GeoArticlePublishesRepo
  service: ArticlePublishService
  syncClient: MediaDeliverySyncClient
  broadcast: Broadcast
  settlePayments(): Promise<void>
}

const nothingSynced = (): OrderSyncResult => ({ ordersChecked: 0, itemsUpdated: 0, statusChanges: [] })

/** Follows paid orders and articles under review until they are online. Each job makes one request at a time. */
export class PublishStatusChecker {
  readonly #maxCheckCount = readMaxCheckCount()
  /** The latest sync of each order that is being synced. */
  readonly #activeToumeiOrderSyncs = new Map<string, Promise<OrderSyncResult>>()
  #isToumeiBatchRunning = false
  #isPendingReviewRunning = false

  constructor(private readonly dependencies: Dependencies) {}

  /** Runs both jobs side by side. Never rejects. */
  async checkAll(brandId?: string) {
    await Promise.allSettled([
      this.syncToumeiDeliveryRecords(brandId),
      this.checkPendingReviewRecords(brandId),
    ])
  }

  /** Syncs one order, or else all open orders. Returns an empty result at once if that sync is already running. */
  async syncToumeiDeliveryRecords(brandId?: string, orderId?: string): Promise<OrderSyncResult> {
    if (orderId ? this.#activeToumeiOrderSyncs.has(orderId) : this.#isToumeiBatchRunning) {
      log.info(`[PublishStatusChecker] The sync of ${orderId ?? 'all orders'} is already running`)
      return nothingSynced()
    }
    if (orderId) return this.syncSingleOrder(orderId)

    this.#isToumeiBatchRunning = true
    try {
      await this.dependencies.settlePayments()
      const total = nothingSynced()
      for (const id of this.dependencies.records.listPendingToumeiOrderIds(brandId)) {
        const { itemsUpdated, statusChanges } = await this.syncSingleOrder(id)
        total.ordersChecked++
        total.itemsUpdated += itemsUpdated
        total.statusChanges.push(...statusChanges)
      }
      return total
    } finally {
      this.#isToumeiBatchRunning = false
    }
  }

  /** Returns the sync of the order that is running, if there is one. */
  runningSync(orderId: string) {
    return this.#activeToumeiOrderSyncs.get(orderId)
  }

  syncSingleOrder(orderId: string): Promise<OrderSyncResult> {
    const sync = this.#syncOrder(orderId).finally(() => this.#activeToumeiOrderSyncs.delete(orderId))
    this.#activeToumeiOrderSyncs.set(orderId, sync)
    return sync
  }

  async #syncOrder(orderId: string): Promise<OrderSyncResult> {
    const { records, service, syncClient, broadcast } = this.dependencies
    try {
      const order = await syncClient.getOrderDetails(orderId)
      if (!order) return nothingSynced()
      const { itemsUpdated, statusChanges } = service.syncToumeiOrderFulfillment(order)
      if (statusChanges.length) {
        log.info(`[PublishStatusChecker] Order ${orderId} has ${statusChanges.length} status changes`)
        broadcast('media-delivery:status-changed', statusChanges)
      }
      return { ordersChecked: 1, itemsUpdated, statusChanges, items: records.listByOrderId(orderId) }
    } catch (error) {
      log.error(`[PublishStatusChecker] Failed to sync order ${orderId}:`, error)
      return nothingSynced()
    }
  }

  /** Looks at the page of every article under review. Returns zero counts at once if a check is already running. */
  async checkPendingReviewRecords(brandId?: string): Promise<ReviewCheckResult> {
    const result = { checked: 0, updated: 0, errors: 0, skipped: 0 }
    const scope = `[PublishStatusChecker] The review check of ${brandId ?? 'all brands'}`
    if (this.#isPendingReviewRunning) {
      log.info(`${scope} was skipped because another one is running`)
      return result
    }
    this.#isPendingReviewRunning = true
    const startedAt = Date.now()
    try {
      const { records } = this.dependencies
      const due = brandId
        ? records.listByBrandIdAndStatus(brandId, 'pending_review', this.#maxCheckCount)
        : records.listAllByStatus('pending_review', this.#maxCheckCount)
      result.checked = due.length
      if (!due.length) return result
      log.info(`${scope} started with ${due.length} records`)
      for (const record of due) {
        const outcome = await this.#checkArticle(record)
        if (outcome) result[outcome]++
      }
      log.info(`${scope} took ${Date.now() - startedAt} ms:`, result)
      return result
    } catch (error) {
      log.error(`${scope} failed:`, error)
      throw error
    } finally {
      this.#isPendingReviewRunning = false
    }
  }

  /** Returns the name of the result's counter that this record increments, if any. */
  async #checkArticle(record: StoredPublishRecord) {
    if (shouldSkipCheck(record)) return 'skipped'
    const { records } = this.dependencies
    const isOnline = await showsItsTitle(record).catch(() => undefined)

    // The user may have deleted or changed the record while its page was loading.
    const current = records.find(record.id)
    if (current?.status !== 'pending_review' || current.publish_url !== record.publish_url) return
    records.update(record.id, {
      check_count: current.check_count + 1,
      last_checked_at: new Date().toISOString(),
      status: isOnline ? 'published' : 'pending_review',
    })
    if (isOnline === undefined) return 'errors'
    if (isOnline) return 'updated'
  }
}

async function showsItsTitle(record: StoredPublishRecord) {
  if (!record.title || !record.publish_url) return false
  return isTitleMatch(record.title, (await fetchPageTitle(resolveCheckUrl(record))) ?? '')
}

/** A value that is not a whole number counts as unset. */
function readMaxCheckCount() {
  const text = process.env.PUBLISH_STATUS_CHECK_MAX_COUNT ?? ''
  return /^\d+$/.test(text.trim()) ? Number(text) : MAX_CHECK_COUNT
}
