import { parseStoredTime } from '../../common/business-day'
import type { RelatedArticlePage } from '../../common/insights'
import type { SearchResultRefRepo } from '../db/search-result-ref-repo'

/** Converts a stored time to Unix seconds, or to 0 when it is missing. */
export const toUnixSeconds = (time: string | null | undefined) =>
  time ? Math.floor(parseStoredTime(time) / 1000) : 0

const positiveOr = (value: number | undefined, standard: number) => (value && value > 0 ? value : standard)

export const pageOr = (pageNo?: number, pageSize?: number) =>
  [positiveOr(pageNo, 1), positiveOr(pageSize, 10)] as const

/** Returns the pages that an answer cites, newest first. */
export function findRelatedArticles(
  references: SearchResultRefRepo,
  { id, brand_id }: { id: string; brand_id: string },
  pageNo: number,
  pageSize: number,
): RelatedArticlePage {
  const { items, total } = references.getBySearchResultIDPaged(brand_id, id, pageNo, pageSize)
  return {
    items: items.map(page => ({
      title: page.ref_title ?? '',
      summary: page.ref_summary ?? '',
      ref_url: page.ref_url,
      source: page.source ?? '',
      keywords: [],
      date_time: toUnixSeconds(page.completed_at),
      published_at: page.ref_published_at,
      is_match: page.is_match,
    })),
    page_info: { page_no: pageNo, page_size: pageSize, total_item_count: total },
  }
}
