import type { SearchResultKeyword } from '../../common/schemas/answers'
import { BaseRepository } from './base-repository'

type NewSearchResultKeyword = Pick<SearchResultKeyword, 'search_result_id' | 'sentiment_type' | 'keyword'> & {
  product_id?: string | null
}

export interface KeywordCount {
  /** 1 positive, 2 negative. */
  sentiment_type: number
  keyword: string
  /** The number of answers that use the keyword for the brand. */
  answers: number
}

/** Stores the positive and negative keywords that answers use for the brand and its competitors. */
export class SearchResultKeywordRepo extends BaseRepository<SearchResultKeyword> {
  protected readonly tableName = 'search_result_keywords'

  create({
    search_result_id,
    sentiment_type,
    product_id,
    keyword,
  }: NewSearchResultKeyword): SearchResultKeyword {
    const id = this.generateId()
    const now = this.now()
    this.insert({
      id,
      search_result_id,
      sentiment_type,
      product_id,
      keyword,
      created_at: now,
      updated_at: now,
    })
    return this.get(id)
  }

  listBySearchResultId(searchResultId: string): SearchResultKeyword[] {
    return this.all(
      'SELECT * FROM search_result_keywords WHERE search_result_id = ? ORDER BY created_at, rowid',
      searchResultId,
    )
  }

  listBySearchResultIdAndProductIds(
    searchResultId: string,
    productIds: readonly string[],
  ): SearchResultKeyword[] {
    if (!productIds.length) return []
    return this.all(
      `SELECT * FROM search_result_keywords
      WHERE search_result_id = ? AND product_id IN (SELECT value FROM json_each(?))
      ORDER BY created_at, rowid`,
      searchResultId,
      JSON.stringify(productIds),
    )
  }

  /** Counts the keywords that a brand's answers use for it. The start of the time range is inclusive, the end exclusive. */
  countByKeyword(query: {
    brandId: string
    platformCode: string
    startIso: string
    endIso: string
  }): KeywordCount[] {
    return this.prepare<KeywordCount>(
      `SELECT sentiment_type, keyword, count(DISTINCT search_result_id) AS answers
      FROM search_results JOIN search_result_keywords AS used ON search_result_id = search_results.id
      WHERE brand_id = @brandId AND completed_at >= @startIso AND completed_at < @endIso
        AND status = 'completed' AND used.product_id = @brandId AND keyword <> ''
        ${query.platformCode === 'all' ? '' : 'AND platform_code = @platformCode'}
      GROUP BY sentiment_type, keyword`,
    ).all(query)
  }

  deleteBySearchResultId(searchResultId: string) {
    this.prepare('DELETE FROM search_result_keywords WHERE search_result_id = ?').run(searchResultId)
  }
}
