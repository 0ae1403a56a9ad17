import type {
  MatchingFeatures,
  PlacementStatus,
  PublishStatus,
  StoredPublishRecord,
} from '../../common/publish-records'
import { BaseRepository, given } from './base-repository'

/** An order is followed for this long after its expected publication time. */
const TOUMEI_POLL_CIRCUIT_BREAKER_BUFFER_DAYS = 3
const POLL_DAYS_WITHOUT_EXPECTED_TIME = 7

type Fields = Partial<StoredPublishRecord>

type NewPlacement = Pick<
  StoredPublishRecord,
  'brand_id' | 'publisher' | 'media_name' | 'resource_kind' | 'order_id' | 'order_no'
> &
  Pick<Fields, 'doc_id' | 'title' | 'expected_publish_at' | 'created_at'>

type PlacementResult = { item_no: string; status: PlacementStatus; last_checked_at: string } & Pick<
  Fields,
  'publish_url' | 'url_hash' | 'content_channel_id' | 'failure_message' | keyof MatchingFeatures
>

/** What the citation matcher reads of a record. */
export type MatchableRecord = MatchingFeatures &
  Pick<StoredPublishRecord, 'id' | 'brand_id' | 'publish_url' | 'title' | 'publish_date' | 'created_at'>

export interface DocumentOnPublisher {
  brandId: string
  publisher: string
  docId: string
}

interface PublisherCount {
  publisher: string
  count: number
  lastCreatedAt: string
}

const IS_DUE_FOR_CHECK = "status = ? AND type != 'draft' AND coalesce(check_count, 0) < ?"

/** One row per published article or bought placement. The paged lists are in `PublishRecordLists`. */
export class GeoArticlePublishesRepo extends BaseRepository<StoredPublishRecord> {
  protected readonly tableName = 'geo_article_publishes'

  create(fields: Fields & { brand_id: string }): StoredPublishRecord {
    const id = this.generateId()
    const now = this.now()
    const source = fields.doc_id ? 'direct' : 'manual'
    this.insert({ source, status: 'published', created_at: now, ...given(fields), id, updated_at: now })
    return this.get(id)
  }

  createBatchToumeiInitial(placements: readonly NewPlacement[]): StoredPublishRecord[] {
    const now = this.now()
    const initial = {
      source: 'toumei',
      status: 'pending',
      publish_date: now,
      created_at: now,
      updated_at: now,
    }
    return this.db.transaction(() =>
      placements.map(placement => {
        const id = this.generateId()
        this.insert({ ...initial, ...placement, id })
        return this.get(id)
      }),
    )()
  }

  update(id: string, fields: Fields): StoredPublishRecord {
    this.write(id, { ...given(fields), updated_at: this.now() }, ['brand_id', 'created_at'])
    return this.get(id)
  }

  /** Counts as a check. A late result never reopens a placement that is published or has failed. */
  updateToumeiItemResult(id: string, result: PlacementResult): StoredPublishRecord {
    const record = this.get(id)
    const isFinal = (status: PublishStatus) => status === 'published' || status === 'failed'
    if (isFinal(record.status) && !isFinal(result.status)) return record
    return this.update(id, { ...result, check_count: record.check_count + 1 })
  }

  touchLastCheckedAt(id: string, time: string) {
    this.prepare(
      'UPDATE geo_article_publishes SET last_checked_at = ?, check_count = check_count + 1, updated_at = ? WHERE id = ?',
    ).run(time, this.now(), id)
  }

  listByOrderId(orderId: string): StoredPublishRecord[] {
    return this.all(
      'SELECT * FROM geo_article_publishes WHERE order_id = ? ORDER BY created_at, rowid',
      orderId,
    )
  }

  /**
   * Returns the orders with open placements, including those published at a still unknown address. A placement past its
   * deadline gets one last check.
   */
  listPendingToumeiOrderIds(brandId?: string): string[] {
    const deadline = `coalesce(
      datetime(expected_publish_at, '+${TOUMEI_POLL_CIRCUIT_BREAKER_BUFFER_DAYS} days'),
      datetime(created_at, '+${POLL_DAYS_WITHOUT_EXPECTED_TIME} days'))`
    return this.prepare<{ order_id: string }>(
      `SELECT DISTINCT order_id FROM geo_article_publishes
      WHERE source = 'toumei' AND order_id IS NOT NULL
        AND (status IN ('pending', 'processing') OR (status = 'published' AND publish_url IS NULL))
        AND brand_id != '__system__' AND brand_id = coalesce(?, brand_id)
        AND (last_checked_at IS NULL OR min(datetime(?), datetime(last_checked_at)) <= ${deadline})`,
    )
      .all(brandId ?? null, this.now())
      .map(row => row.order_id)
  }

  listByBrandIdAndStatus(brandId: string, status: PublishStatus, maxChecks: number) {
    return this.all(
      `SELECT * FROM geo_article_publishes WHERE brand_id = ? AND ${IS_DUE_FOR_CHECK} ORDER BY updated_at`,
      brandId,
      status,
      maxChecks,
    )
  }

  /** Leaves out archived brands. */
  listAllByStatus(status: PublishStatus, maxChecks: number) {
    return this.all(
      `SELECT * FROM geo_article_publishes
      WHERE ${IS_DUE_FOR_CHECK} AND brand_id IN (SELECT id FROM brands WHERE brands.status IS NOT 'archived')
      ORDER BY updated_at`,
      status,
      maxChecks,
    )
  }

  /** Returns the brand's records that new references can be matched to. */
  listMatchable(brandId: string): MatchableRecord[] {
    return this.prepare<MatchableRecord>(
      `SELECT id, brand_id, publish_url, title, publish_date, created_at,
        canonical_url_hash, content_id, normalized_title, root_domain
      FROM geo_article_publishes
      WHERE brand_id = ? AND publish_url IS NOT NULL AND status NOT IN ('failed', 'rejected')`,
    ).all(brandId)
  }

  changeDocId(brandId: string, docId: string, newDocId: string) {
    this.prepare('UPDATE geo_article_publishes SET doc_id = ? WHERE brand_id = ? AND doc_id = ?').run(
      newDocId,
      brandId,
      docId,
    )
  }

  countByPublisherAndDoc({ brandId, publisher, docId }: DocumentOnPublisher): number {
    return this.countByPublishers(brandId, docId, [publisher])[0]?.count ?? 0
  }

  /** Counts a document's records per publisher. Publishers without a record are absent. */
  countByPublishers(
    brandId: string,
    docId: string,
    publishers: readonly string[],
    ignoredStatuses: readonly PublishStatus[] = [],
  ) {
    return this.prepare<PublisherCount>(
      `SELECT publisher, count(*) AS count, max(created_at) AS lastCreatedAt FROM geo_article_publishes
      WHERE brand_id = ? AND doc_id = ? AND publisher IN (SELECT value FROM json_each(?))
        AND status NOT IN (SELECT value FROM json_each(?))
      GROUP BY publisher`,
    ).all(brandId, docId, JSON.stringify(publishers), JSON.stringify(ignoredStatuses))
  }
}
