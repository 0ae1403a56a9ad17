import { toast } from 'sonner'
import { isAwaited, type OwnArticleStatus, type PublishRecord } from '../../../common/publish-records'
import { browserAPI } from '../../bridge'
import { unwrapIpcResult } from '../../requests/ipc-result'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { openInBrowser, openMediaDeliveryOrderDetail } from '../../workspace/media-delivery-links'
import { articlePublishesApi } from './article-publishes-api'
import { getDisplayUrl } from './record-display'

const t = text('workspace')

interface Dependencies {
  brandId: string
  /** Set where the list belongs to a publish dialog, whose usage events differ from the source tab's. */
  publisher?: string
  reload(options?: { throwOnError: boolean }): Promise<void>
  onRecordChange?(): void
}

export type RecordActions = ReturnType<typeof recordActions>

/** What the user can do in the list. No action rejects; those that change a record return whether they succeeded. */
export function recordActions({ brandId, publisher, reload, onRecordChange }: Dependencies) {
  function trackInDialog(action: string, properties: Record<string, unknown>) {
    if (!publisher) return
    tracker.track('workspace_knowledge_editor_publish', {
      action,
      brand_id: brandId,
      platform_code: publisher,
      ...properties,
    })
  }

  async function change(request: Promise<unknown>, failureMessage: string) {
    try {
      await request
    } catch (error) {
      console.error(failureMessage, error)
      return false
    }
    void reload().then(onRecordChange)
    return true
  }

  async function syncOrder({ order_id, brand_id }: PublishRecord) {
    try {
      const { ordersChecked } = await articlePublishesApi.syncOrders({
        orderId: order_id ?? undefined,
        brandId: brand_id,
      })
      await reload({ throwOnError: true })
      // The main process reports a service that cannot be reached as an order that was not checked.
      return ordersChecked > 0
    } catch (error) {
      console.warn('[PublishRecordList] 手动同步失败', error)
      return false
    }
  }

  return {
    add: (publishUrl: string) =>
      change(articlePublishesApi.create({ brandId, publishUrl }), 'Failed to create article publish'),

    /** A new address means that the article is online there. */
    async saveUrl({ id }: PublishRecord, publishUrl: string | undefined) {
      const request = articlePublishesApi.update(
        publishUrl ? { id, publishUrl, status: 'published' } : { id },
      )
      const isSaved = await change(request, 'Failed to update article publish')
      if (isSaved) trackInDialog('publish_records_edit', { item_id: id })
      return isSaved
    },

    async remove({ id }: PublishRecord) {
      const isDeleted = await change(articlePublishesApi.delete({ id }), 'Failed to delete article publish')
      if (isDeleted) trackInDialog('publish_records_delete', { item_id: id })
      return isDeleted
    },

    async setStatus({ id }: PublishRecord, status: OwnArticleStatus) {
      const request = articlePublishesApi.update({ id, status })
      if (!(await change(request, 'Failed to update article publish status')))
        toast.error(t('pi.publishTracking.statusChangeFailed'))
    },

    async refreshOrder(record: PublishRecord) {
      if (await syncOrder(record)) toast.success(t('pi.publishTracking.syncSuccess'))
      else toast.error(t('pi.publishTracking.syncFailed'))
    },

    viewOrder(record: PublishRecord, orderId: string) {
      if (isAwaited(record)) void syncOrder(record)
      tracker.track('media_publish_order_view', {
        brand_id: record.brand_id,
        order_id: orderId,
        order_status: record.status,
      })
      openMediaDeliveryOrderDetail(orderId)
    },

    /** An unpublished article opens in the application's own browser, where the user is signed in to the platform. */
    async openArticle(record: PublishRecord) {
      const url = getDisplayUrl(record)
      if (publisher) trackInDialog('publish_records_click', { item_id: record.id })
      else
        tracker.track('workspace_preference_insight_publish_click_link', {
          brand_id: brandId,
          item_id: record.id,
          url,
        })
      if (record.status === 'published') return openInBrowser(url)
      try {
        unwrapIpcResult(await browserAPI.openWindow({ url }), { silent: true })
      } catch (error) {
        console.error('[PublishRecordList] openWindow failed, fallback to external', error)
        openInBrowser(url)
      }
    },

    trackPageChange(page: number, pageSize: number, total: number) {
      if (publisher) return trackInDialog('publish_records_pagination', { page })
      tracker.track('workspace_preference_insight_publish_pagination_change', {
        brand_id: brandId,
        current: page,
        page_size: pageSize,
        total,
      })
    },
  }
}
