import type { SearchResultRef } from '../../common/schemas/answers'
import { TitleNormalizer } from '../../common/title-normalizer'
import { UrlCanonicalizer } from '../../common/url-canonicalizer'
import { BaseRepository, given } from './base-repository'
import type { Page } from './page'

type NewSearchResultRef = Partial<Omit<SearchResultRef, 'id' | 'updated_at'>> & { search_result_id: string }

/** A cited page, listed once however often the answer cites it. */
interface CitedPage {
  id: string
  search_result_id: string
  ref_title: string | null
  ref_summary: string | null
  ref_published_at: string | null
  url_hash: string | null
  ref_url: string
  /** The name of the page's content channel. */
  source: string | null
  completed_at: string
  /** True when the page was matched to an article that the brand published. */
  is_match: boolean
}

/** Stores the pages that answers cite. */
export class SearchResultRefRepo extends BaseRepository<SearchResultRef> {
  protected readonly tableName = 'search_result_refs'

  create(fields: NewSearchResultRef): SearchResultRef {
    const id = this.generateId()
    const now = this.now()
    this.insert({
      id,
      search_result_id: fields.search_result_id,
      ref_url: fields.ref_url,
      url_hash: fields.url_hash,
      ...citationFeatures(fields),
      ref_summary: fields.ref_summary,
      ref_title: fields.ref_title,
      ref_published_at: fields.ref_published_at,
      content_channel_id: fields.content_channel_id,
      created_at: fields.created_at ?? now,
      updated_at: now,
    })
    return this.get(id)
  }

  update(id: string, fields: Partial<SearchResultRef>): SearchResultRef {
    this.get(id)
    this.write(id, { ...given(fields), updated_at: this.now() }, ['search_result_id', 'created_at'])
    return this.get(id)
  }

  listBySearchResultId(searchResultId: string): SearchResultRef[] {
    return this.all(
      'SELECT * FROM search_result_refs WHERE search_result_id = ? ORDER BY created_at DESC, rowid DESC',
      searchResultId,
    )
  }

  getBySearchResultIDPaged(
    brandId: string,
    searchResultId: string,
    page: number,
    pageSize: number,
  ): Page<CitedPage> {
    const total = this.prepare<number>(
      'SELECT count(DISTINCT ref_url) FROM search_result_refs WHERE search_result_id = ?',
    )
      .pluck()
      .get(searchResultId)!
    if (total === 0) return { items: [], total }
    const items = this.prepare<CitedPage>(
      `SELECT max(ref.id) AS id, search_result_id, max(ref_title) AS ref_title, max(ref_summary) AS ref_summary,
        max(ref_published_at) AS ref_published_at, max(url_hash) AS url_hash, ref_url,
        max(channel.name) AS source, max(ref.created_at) AS completed_at,
        max(EXISTS (SELECT 1 FROM geo_article_publish_matches
          WHERE search_result_ref_id = ref.id AND brand_id = ?)) AS is_match
      FROM search_result_refs AS ref LEFT JOIN geo_content_channels AS channel ON channel.id = content_channel_id
      WHERE search_result_id = ? AND ref_url IS NOT NULL
      GROUP BY ref_url ORDER BY max(ref.created_at) DESC LIMIT ? OFFSET ?`,
    ).all(brandId, searchResultId, pageSize, (page - 1) * pageSize)
    return { total, items: items.map(item => ({ ...item, is_match: Boolean(item.is_match) })) }
  }
}

/** Returns the values used to match a citation to a published article, computing those that the caller omitted. */
function citationFeatures(fields: NewSearchResultRef) {
  let { canonical_url_hash, content_id, root_domain } = fields
  if (fields.ref_url && !(canonical_url_hash && root_domain)) {
    const canonical = UrlCanonicalizer.canonicalize(fields.ref_url)
    canonical_url_hash = canonical.canonicalHash
    content_id ||= canonical.contentId
    root_domain ||= canonical.rootDomain
  }
  const normalized_title = fields.normalized_title || TitleNormalizer.cleanSegment(fields.ref_title) || null
  return { canonical_url_hash, content_id, root_domain, normalized_title }
}
