import type { Database } from 'better-sqlite3'
import type { z } from 'zod'
import { AppError } from '../../../common/app-error'
import { practiceContentPlatforms } from '../../../common/practice-content-platforms'
import {
  isLocked,
  type MediaDeliveryOrderDetail,
  type MediaDeliveryOrderItem,
  type MediaDuplicate,
  type PublishStatusChange,
  type StoredPublishRecord,
} from '../../../common/publish-records'
import type {
  articlePublishCreateSchema,
  articlePublishUpdateSchema,
} from '../../../common/schemas/article-publishing'
import { SYSTEM_BRAND_ID } from '../../../common/schemas/brands'
import type { initFulfillmentSchema } from '../../../common/schemas/media-delivery'
import { generateChannelName, normalizeDomain } from '../../../common/url-canonicalizer'
import { computeUrlHash } from '../../../common/url-hash'
import { log } from '../../base/log'
import { given } from '../../db/base-repository'
import { BrandRepo } from '../../db/brand-repo'
import { type DocumentOnPublisher, GeoArticlePublishesRepo } from '../../db/geo-article-publishes-repo'
import { GeoContentChannelsRepo } from '../../db/geo-content-channels-repo'
import { MediaDeliveryPlatformsRepo } from '../../db/media-delivery-platforms-repo'
import { type BrandListQuery, type Paging, PublishRecordLists } from '../../db/publish-record-lists'
import { matchingFeatures } from './citation-match'
import type { ArticleCitationMatcher } from './citation-matcher'
import { fetchPageTitle, resolveCheckUrl } from './page-title'
import { placementOutcome } from './placement-outcome'

type NewArticle = z.input<typeof articlePublishCreateSchema>
type ArticleChanges = Omit<z.input<typeof articlePublishUpdateSchema>, 'id'>
export type PaidOrder = z.input<typeof initFulfillmentSchema>

/** Creates, changes, deletes and lists publish records, and keeps their citation links up to date. */
export class ArticlePublishService {
  readonly #records: GeoArticlePublishesRepo
  readonly #lists: PublishRecordLists

  constructor(
    private readonly db: Database,
    private readonly matcher: ArticleCitationMatcher,
    /** Called when the brand's records change. The status checker announces the new status of a placement instead. */
    private readonly onChanged: (brandId: string) => void,
  ) {
    this.#records = new GeoArticlePublishesRepo(db)
    this.#lists = new PublishRecordLists(db)
  }

  assertBrandExists(brandId: string) {
    if (new BrandRepo(this.db).find(brandId)) return
    log.error('[ArticlePublishService] brand not found', brandId)
    throw new AppError('not_found', 'brand not found', { resourceId: brandId })
  }

  get(id: string) {
    return this.#records.get(id)
  }

  /** Reads the title from the article's page unless one is given. */
  async create(article: NewArticle): Promise<StoredPublishRecord> {
    this.assertBrandExists(article.brandId)
    const address = {
      publish_url: withScheme(article.publishUrl),
      publisher: article.publisher,
      platform_article_id: article.platformArticleId,
    }
    const title = article.title ?? (await fetchPageTitle(resolveCheckUrl(address)))
    const record = this.db.transaction(() =>
      this.#records.create({
        ...address,
        ...this.#fieldsDerivedFrom(address.publish_url, title),
        brand_id: article.brandId,
        title,
        preview_url: article.previewUrl,
        doc_id: article.docId,
        doc_path: article.docPath,
        type: article.type,
        status: article.status,
        publish_date: new Date().toISOString(),
      }),
    )()
    if (record.source !== 'direct') this.#link('linkBackfillPublish', record.id)
    this.onChanged(record.brand_id)
    return record
  }

  /** A new address brings a new title, channel and citations. The title stays if the new page has none. */
  async update(id: string, changes: ArticleChanges): Promise<StoredPublishRecord> {
    const record = this.#records.get(id)
    const { status, type, previewUrl, platformArticleId } = changes
    const fields = given({ status, type, preview_url: previewUrl, platform_article_id: platformArticleId })
    const url = withScheme(changes.publishUrl ?? '')
    if (!url || url === record.publish_url)
      return Object.keys(fields).length ? this.#records.update(id, fields) : record

    const title = (await fetchPageTitle({ url })) ?? record.title
    this.db.transaction(() =>
      this.#records.update(id, {
        ...fields,
        ...this.#fieldsDerivedFrom(url, title),
        publish_url: url,
        title,
      }),
    )()
    this.#link('relinkPublishOnUrlChange', id)
    return this.#records.get(id)
  }

  delete(id: string) {
    const record = this.#records.get(id)
    if (isLocked(record))
      throw new AppError('forbidden', '媒体正在履约出稿中，出稿完成前禁止删除本地记录', {
        id,
        status: record.status,
      })
    this.#records.delete(id)
  }

  /** Returns one record for each medium of a paid order. Repeating the call only adds the records that are missing. */
  initToumeiFulfillment(
    { order_id, order_no, article, platforms }: PaidOrder,
    /** By the service's clock. */
    paidAt?: string | null,
  ): StoredPublishRecord[] {
    if (article.brand_id === SYSTEM_BRAND_ID)
      throw new AppError('validation', '系统保留品牌 __system__ 禁止创建第三方媒体履约记录')
    this.assertBrandExists(article.brand_id)
    // By a computer's clock that was days slow, the order would soon seem too old to be followed.
    const orderedAt = Math.max(Date.now(), Date.parse(paidAt ?? '') || 0)
    const media = [...new Map(platforms.map(medium => [medium.code, medium])).values()].map(medium => {
      const seconds = medium.avg_publish_time_seconds ?? medium.estimated_publish_time_seconds ?? 0
      const raw_detail = medium.raw_detail && JSON.stringify(medium.raw_detail)
      return { ...medium, raw_detail, avg_publish_time_seconds: seconds > 0 ? seconds : null }
    })

    return this.db.transaction(() => {
      new MediaDeliveryPlatformsRepo(this.db).upsertBatch(media)
      const stored = this.#recordsByMedium(order_id)
      const added = this.#records.createBatchToumeiInitial(
        media
          .filter(({ code }) => !stored.has(code))
          .map(({ code, name, resource_kind, avg_publish_time_seconds: seconds }) => ({
            brand_id: article.brand_id,
            doc_id: article.app_article_id,
            title: article.title,
            order_id,
            order_no,
            publisher: code,
            media_name: name,
            resource_kind,
            created_at: new Date(orderedAt).toISOString(),
            expected_publish_at: seconds ? new Date(orderedAt + seconds * 1000).toISOString() : null,
          })),
      )
      for (const record of added) stored.set(record.publisher, record)
      if (added.length) this.onChanged(article.brand_id)
      return media.map(({ code }) => stored.get(code)!)
    })()
  }

  /**
   * Applies what the service reports of an order to its records. It runs in one turn of the event loop and in one
   * transaction, so every status change is reported exactly once, also when two syncs of an order overlap.
   */
  syncToumeiOrderFulfillment(order: MediaDeliveryOrderDetail) {
    const orderId = String(order.id ?? order.order_id)
    const checkedAt = new Date().toISOString()
    const result = { itemsUpdated: 0, statusChanges: [] as PublishStatusChange[] }
    this.db.transaction(() => {
      const records = this.#recordsByMedium(orderId)
      const listed = order.items ?? []
      const codes = new Set(listed.map(item => String(item.platform_code)))
      // The end of an order also decides the placements that its list lacks.
      const unlisted = Array.from(order.items ? records.keys() : [], String)
        .filter(code => !codes.has(code))
        .map((platform_code): MediaDeliveryOrderItem => ({ platform_code, delivery_result: '' }))
      for (const item of [...listed, ...unlisted]) {
        const before = records.get(String(item.platform_code))
        const after = before && this.#applyOrderItem(before, item, order.progress, checkedAt)
        if (!after) continue
        records.set(after.publisher, after)
        result.itemsUpdated++
        if (after.status === before.status) this.onChanged(after.brand_id)
        else
          result.statusChanges.push({
            id: after.id,
            brandId: after.brand_id,
            orderId,
            orderNo: order.order_no,
            articleTitle: after.title || '文章发布',
            mediaName: item.platform_name || after.media_name || '媒体',
            oldStatus: before.status,
            newStatus: after.status,
            failureMessage: after.failure_message,
            publishUrl: after.publish_url,
          })
      }
    })()
    return result
  }

  listByBrand(query: BrandListQuery) {
    this.assertBrandExists(query.brandId)
    return this.#lists.listByBrand(query)
  }

  listByPublisherAndDoc(query: DocumentOnPublisher & Paging) {
    return this.#lists.listByPublisherAndDoc(query)
  }

  countByPublisherAndDoc(query: DocumentOnPublisher) {
    return this.#records.countByPublisherAndDoc(query)
  }

  /** Returns the media that already carry the document or are about to. */
  checkMediaDuplicate(
    brandId: string,
    docId: string,
    media: { code: string; name: string }[],
  ): MediaDuplicate[] {
    const names = new Map(media.map(({ code, name }) => [code, name]))
    return this.#records
      .countByPublishers(brandId, docId, [...names.keys()], ['rejected', 'failed'])
      .map(({ publisher, count, lastCreatedAt }) => ({
        mediaCode: publisher,
        mediaName: names.get(publisher) || publisher,
        publishCount: count,
        lastPublishedAt: lastCreatedAt,
      }))
  }

  /** Counts the document's records of every status per medium. */
  batchGetMediaCounts(brandId: string, docId: string, codes: string[]): Record<string, number> {
    const counts = this.#records.countByPublishers(brandId, docId, codes)
    return Object.fromEntries(counts.map(({ publisher, count }) => [publisher, count]))
  }

  /** Returns the changed record, or undefined when the item brought nothing new. */
  #applyOrderItem(
    record: StoredPublishRecord,
    item: MediaDeliveryOrderItem,
    progress: string,
    checkedAt: string,
  ) {
    const { status, failureMessage } = placementOutcome(record, item, progress)
    const url = placementUrl(item.publish_url ?? '') || record.publish_url || null
    const isNew = (value: string | null | undefined, stored: string | null) => !!value && value !== stored
    const hasMoved = status !== record.status || isNew(url, record.publish_url)
    // The database would store a number as "71.0".
    const itemNo = String(item.item_no || record.item_no || '')
    if (!hasMoved && !isNew(itemNo, record.item_no) && !isNew(failureMessage, record.failure_message)) {
      this.#records.touchLastCheckedAt(record.id, checkedAt)
      return
    }

    const isOnline = status === 'published' && url !== null
    const hasValidUrl = isOnline && URL.canParse(url)
    if (isOnline && !hasValidUrl) log.warn(`[ArticlePublishService] A placement has an invalid URL: ${url}`)
    const updated = this.#records.updateToumeiItemResult(record.id, {
      ...(hasValidUrl && this.#fieldsDerivedFrom(url, record.title)),
      item_no: itemNo,
      status,
      publish_url: url,
      failure_message: failureMessage,
      last_checked_at: checkedAt,
    })
    if (isOnline && hasMoved) this.#link('linkBackfillPublish', record.id)
    return updated
  }

  #recordsByMedium(orderId: string) {
    return new Map(this.#records.listByOrderId(orderId).map(record => [record.publisher, record]))
  }

  /** Creates the content channel of a new domain. */
  #fieldsDerivedFrom(url: string, title: string | null) {
    if (!URL.canParse(url)) throw new AppError('validation', '请输入有效的网址')
    const domain = normalizeDomain(url)
    const name =
      practiceContentPlatforms.find(({ host }) => host === domain)?.name ?? generateChannelName(domain)
    const channel = new GeoContentChannelsRepo(this.db).resolveByDomain(domain, name)
    return { ...matchingFeatures(url, title), url_hash: computeUrlHash(url), content_channel_id: channel.id }
  }

  /** Logs a failure instead of throwing, because the record itself is stored. */
  #link(step: 'linkBackfillPublish' | 'relinkPublishOnUrlChange', recordId: string) {
    try {
      this.matcher[step](recordId)
    } catch (error) {
      log.error(`[ArticlePublishService] Failed to link the citations of record ${recordId}:`, error)
    }
  }
}

function withScheme(text: string) {
  const url = text.trim()
  return !url || /^https?:\/\//i.test(url) ? url : `https://${url}`
}

/** The media's staff may leave out the scheme, or write a remark instead of an address. */
const placementUrl = (text: string) =>
  /^[\w-]+(\.[\w-]+)+(\/|$)/.test(text.trim()) ? withScheme(text) : text.trim()
