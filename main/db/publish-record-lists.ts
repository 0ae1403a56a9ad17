import type { Database } from 'better-sqlite3'
import { addBeijingDays, beijingDayStartIso, timestampToBeijingDate } from '../../common/business-day'
import type {
  PublishRecord,
  PublishRecordPage,
  PublishSortKey,
  PublishSource,
} from '../../common/publish-records'
import type { DocumentOnPublisher } from './geo-article-publishes-repo'
import { prepared } from './prepared'

export interface Paging {
  page: number
  pageSize: number
  sortBy?: PublishSortKey
}

/** Narrows which references are counted, never which records are listed. */
interface CitationFilter {
  /** -1 counts all types. */
  questionType?: number
  platformCode?: string
  /** Unix seconds. The period counts in whole business days, and only when both ends are given. */
  startTime?: number
  endTime?: number
}

export interface BrandListQuery extends Paging, CitationFilter {
  brandId: string
  /** "direct" includes the links added by hand. */
  source?: PublishSource | 'all'
  searchKeyword?: string
}

const ORDERS: Record<PublishSortKey, string> = {
  reference_count: 'reference_count DESC,',
  last_referenced_at: 'last_referenced_at DESC,',
  created_at: '',
}

const SHARED_COLUMNS = `record.id, record.brand_id, doc_id, doc_path, title, source, publisher, order_id, order_no,
  item_no, failure_message, expected_publish_at, publish_url, preview_url, platform_article_id, url_hash,
  content_channel_id, coalesce(channel.name, '') AS content_channel_name, publish_date, type, status, check_count,
  last_checked_at, coalesce(cited.count, 0) AS reference_count, cited.last_at AS last_referenced_at,
  record.created_at, record.updated_at`

const CATALOGUE_COLUMNS = `
  coalesce(nullif(media_name, ''), medium.name, iif(source = 'toumei', publisher, NULL)) AS media_name,
  coalesce(nullif(record.resource_kind, ''), medium.resource_kind) AS resource_kind,
  medium.industry AS media_industry, medium.platform AS media_platform_type,
  iif(json_valid(medium.raw_detail), medium.raw_detail, 'null') AS media_raw_detail`

const RECORDS =
  'geo_article_publishes AS record LEFT JOIN media_delivery_platforms AS medium ON medium.code = publisher'

const SELECTED_OF_BRAND = `record.brand_id = @brandId
  AND (@source IN ('all', source) OR (@source = 'direct' AND source = 'manual'))
  AND (@keyword = '' OR record.id = @keyword OR title LIKE @pattern OR order_no LIKE @pattern
    OR item_no LIKE @pattern OR media_name LIKE @pattern OR medium.name LIKE @pattern)`

const SELECTED_OF_DOCUMENT = 'record.brand_id = @brandId AND publisher = @publisher AND doc_id = @docId'

const MATCHES = `geo_article_publish_matches AS link JOIN search_result_refs AS ref ON ref.id = search_result_ref_id`

const CITATIONS_OF_BRAND = `${MATCHES} JOIN search_results AS answer ON answer.id = ref.search_result_id
  WHERE link.brand_id = @brandId
    AND @questionType IN (-1, answer.question_type) AND @platformCode IN ('all', answer.platform_code)
    AND (@startIso IS NULL OR (coalesce(answer.completed_at, answer.created_at) >= @startIso
      AND coalesce(answer.completed_at, answer.created_at) < @endIso))`

const CITATIONS_OF_DOCUMENT = `${MATCHES} WHERE link.brand_id = @brandId
  AND article_publish_id IN (SELECT id FROM geo_article_publishes AS record WHERE ${SELECTED_OF_DOCUMENT})`

/** Pages of publish records with their channel names and citation figures. */
export class PublishRecordLists {
  constructor(private readonly db: Database) {}

  listByBrand(query: BrandListQuery): PublishRecordPage {
    const { brandId, source = 'all', questionType = -1, platformCode } = query
    const keyword = query.searchKeyword?.trim() ?? ''
    const { items, total } = this.#readPage<
      Omit<PublishRecord, 'media_raw_detail'> & { media_raw_detail: string }
    >(
      { columns: CATALOGUE_COLUMNS, selected: SELECTED_OF_BRAND, citations: CITATIONS_OF_BRAND },
      {
        brandId,
        source,
        keyword,
        pattern: `%${keyword}%`,
        questionType,
        platformCode: platformCode || 'all',
        ...periodOf(query),
      },
      query,
    )
    return {
      total,
      items: items.map(item => ({ ...item, media_raw_detail: JSON.parse(item.media_raw_detail) })),
    }
  }

  listByPublisherAndDoc({
    brandId,
    publisher,
    docId,
    ...paging
  }: DocumentOnPublisher & Paging): PublishRecordPage {
    return this.#readPage<PublishRecord>(
      {
        columns: 'media_name, record.resource_kind',
        selected: SELECTED_OF_DOCUMENT,
        citations: CITATIONS_OF_DOCUMENT,
      },
      { brandId, publisher, docId },
      paging,
    )
  }

  #readPage<Item>(
    sql: { columns: string; selected: string; citations: string },
    parameters: object,
    { page, pageSize, sortBy = 'reference_count' }: Paging,
  ) {
    const { total } = prepared<[object], { total: number }>(
      this.db,
      `SELECT count(*) AS total FROM ${RECORDS} WHERE ${sql.selected}`,
    ).get(parameters)!
    // A record and a reference are linked at most once, so the number of links is that of distinct references.
    const items = prepared<[object], Item>(
      this.db,
      `SELECT ${SHARED_COLUMNS}, ${sql.columns}
      FROM ${RECORDS}
      LEFT JOIN geo_content_channels AS channel ON channel.id = content_channel_id
      LEFT JOIN (
        SELECT article_publish_id, count(*) AS count, max(ref.created_at) AS last_at
        FROM ${sql.citations} GROUP BY article_publish_id
      ) AS cited ON cited.article_publish_id = record.id
      WHERE ${sql.selected}
      ORDER BY ${ORDERS[sortBy] ?? ''} record.created_at DESC, record.rowid DESC
      LIMIT @pageSize OFFSET @offset`,
    ).all({ ...parameters, pageSize, offset: (page - 1) * pageSize })
    return { items, total }
  }
}

function periodOf({ startTime, endTime }: CitationFilter) {
  if (startTime === undefined || endTime === undefined) return { startIso: null, endIso: null }
  return {
    startIso: beijingDayStartIso(timestampToBeijingDate(startTime)),
    endIso: beijingDayStartIso(addBeijingDays(timestampToBeijingDate(endTime), 1)),
  }
}
