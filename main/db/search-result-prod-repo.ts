import { AppError } from '../../common/app-error'
import type { SearchResultProd } from '../../common/schemas/answers'
import { BaseRepository } from './base-repository'

type NewSearchResultProd = Partial<Omit<SearchResultProd, 'id' | 'created_at' | 'updated_at'>> & {
  search_result_id: string
}

/** Stores whether an answer mentions the brand and each competitor, and at which rank. */
export class SearchResultProdRepo extends BaseRepository<SearchResultProd> {
  protected readonly tableName = 'search_result_prods'

  create(fields: NewSearchResultProd): SearchResultProd {
    const id = this.generateId()
    const now = this.now()
    this.insert({ ...fields, id, created_at: now, updated_at: now })
    return this.get(id)
  }

  update(): never {
    throw new AppError(
      'database_error',
      'update is not supported for search_result_prods; product rankings are created once',
    )
  }

  listBySearchResultId(searchResultId: string): SearchResultProd[] {
    return this.all(
      'SELECT * FROM search_result_prods WHERE search_result_id = ? ORDER BY rank, rowid',
      searchResultId,
    )
  }

  deleteBySearchResultId(searchResultId: string) {
    this.prepare('DELETE FROM search_result_prods WHERE search_result_id = ?').run(searchResultId)
  }
}
