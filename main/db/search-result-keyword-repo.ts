import type { SearchResultKeyword } from '../../common/schemas/answers'
import { BaseRepository } from './base-repository'

type NewSearchResultKeyword = Pick<SearchResultKeyword, 'search_result_id' | 'sentiment_type' | 'keyword'> & {
  product_id?: string | null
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

  deleteBySearchResultId(searchResultId: string) {
    this.prepare('DELETE FROM search_result_keywords WHERE search_result_id = ?').run(searchResultId)
  }
}
