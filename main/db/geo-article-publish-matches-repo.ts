import type { z } from 'zod'
import type { articlePublishMatchTypeSchema } from '../../common/schemas/article-publishing'
import { BaseRepository, given } from './base-repository'

export interface ArticlePublishMatch {
  id: string
  brand_id: string
  article_publish_id: string
  search_result_ref_id: string
  match_type: z.infer<typeof articlePublishMatchTypeSchema>
  confidence: number
  matched_at: string
}

export type NewMatch = Omit<ArticlePublishMatch, 'id' | 'matched_at'> & { matched_at?: string }

type Owner = 'brand_id' | 'article_publish_id' | 'search_result_ref_id'

/** The links between publish records and the references that cite them. */
export class GeoArticlePublishMatchesRepo extends BaseRepository<ArticlePublishMatch> {
  protected readonly tableName = 'geo_article_publish_matches'

  create({ id = this.generateId(), matched_at = this.now(), ...match }: NewMatch & { id?: string }) {
    this.insert({ ...match, id, matched_at })
    return this.get(id)
  }

  update(id: string, fields: Partial<ArticlePublishMatch>) {
    this.write(id, { ...this.get(id), ...given(fields) }, ['brand_id'])
    return this.get(id)
  }

  /** Returns the rows that were inserted. Skips a pair that is already stored or whose reference was deleted. */
  createBatch(matches: readonly NewMatch[]): ArticlePublishMatch[] {
    if (!matches.length) return []
    const insert = this.prepare(
      `INSERT OR IGNORE INTO geo_article_publish_matches
        (id, brand_id, article_publish_id, search_result_ref_id, match_type, confidence, matched_at)
      SELECT @id, @brand_id, @article_publish_id, ref.id, @match_type, @confidence, @matched_at
      FROM search_result_refs AS ref WHERE ref.id = @search_result_ref_id`,
    )
    const now = this.now()
    const rows = matches.map(match => ({
      ...match,
      id: this.generateId(),
      matched_at: match.matched_at ?? now,
    }))
    return this.db.transaction(() => rows.filter(row => insert.run(row).changes > 0))()
  }

  deleteByPublishId(publishId: string) {
    this.#deleteBy('article_publish_id', publishId)
  }

  deleteByRefId(refId: string) {
    this.#deleteBy('search_result_ref_id', refId)
  }

  clearAllByBrand(brandId: string) {
    this.#deleteBy('brand_id', brandId)
  }

  override listByBrandId(brandId: string) {
    return this.#listBy('brand_id', brandId)
  }

  listByPublishId(publishId: string) {
    return this.#listBy('article_publish_id', publishId)
  }

  listByRefId(refId: string) {
    return this.#listBy('search_result_ref_id', refId)
  }

  countByPublishId(publishId: string) {
    return this.prepare<{ count: number }>(
      'SELECT count(*) AS count FROM geo_article_publish_matches WHERE article_publish_id = ?',
    ).get(publishId)!.count
  }

  #deleteBy(owner: Owner, id: string) {
    this.prepare(`DELETE FROM geo_article_publish_matches WHERE ${owner} = ?`).run(id)
  }

  #listBy(owner: Owner, id: string) {
    return this.all(
      `SELECT * FROM geo_article_publish_matches WHERE ${owner} = ? ORDER BY matched_at DESC`,
      id,
    )
  }
}
