import type { Database } from 'better-sqlite3'
import type { MatchingFeatures } from '../../common/publish-records'
import type { SearchResultRef } from '../../common/schemas/answers'
import { prepared } from './prepared'

/** What the citation matcher reads of a reference. */
export type MatchableReference = MatchingFeatures &
  Pick<SearchResultRef, 'id' | 'ref_url' | 'ref_title' | 'created_at'>

/** The tables whose rows carry matching features, with the columns that the features are derived from. */
const FEATURE_SOURCES = {
  geo_article_publishes: { url: 'publish_url', title: 'title' },
  search_result_refs: { url: 'ref_url', title: 'ref_title' },
}
export type FeatureTable = keyof typeof FEATURE_SOURCES

const SELECT_REFERENCES = `SELECT ref.id, ref_url, ref_title, ref.created_at,
  canonical_url_hash, content_id, normalized_title, root_domain FROM search_result_refs AS ref`

/** The queries of citation matching that span answers, references and publish records. */
export class CitationRepo {
  constructor(private readonly db: Database) {}

  listBrandIds() {
    return this.#texts("SELECT id FROM brands WHERE id != '__system__'")
  }

  listAnswerIds(brandId: string) {
    return this.#texts('SELECT id FROM search_results WHERE brand_id = ?', brandId)
  }

  findBrandOfAnswer(answerId: string): string | undefined {
    return this.#texts('SELECT brand_id FROM search_results WHERE id = ?', answerId)[0]
  }

  listReferencesOfAnswers(answerIds: readonly string[]) {
    return prepared<[string], MatchableReference>(
      this.db,
      `${SELECT_REFERENCES} WHERE search_result_id IN (SELECT value FROM json_each(?))`,
    ).all(JSON.stringify(answerIds))
  }

  /** Includes the references whose domain is not stored, because they may belong to this one. */
  listReferencesOnDomain(brandId: string, domain: string, storedSince: string) {
    return prepared<[string, string, string], MatchableReference>(
      this.db,
      `${SELECT_REFERENCES} CROSS JOIN search_results AS answer ON answer.id = search_result_id
      WHERE (root_domain IN (?, '') OR root_domain IS NULL) AND ref.created_at >= ? AND answer.brand_id = ?`,
    ).all(domain, storedSince, brandId)
  }

  /** Recomputes the features of the next rows. Returns the row id to continue after, or undefined at the end. */
  rewriteFeatures(
    table: FeatureTable,
    { afterRowid, limit }: { afterRowid: number; limit: number },
    featuresOf: (url: string, title: string | null) => MatchingFeatures,
  ): number | undefined {
    const { url, title } = FEATURE_SOURCES[table]
    const rows = prepared<[number, number], { rowid: number; url: string; title: string | null }>(
      this.db,
      `SELECT rowid, ${url} AS url, ${title} AS title FROM ${table}
      WHERE rowid > ? AND ${url} IS NOT NULL ORDER BY rowid LIMIT ?`,
    ).all(afterRowid, limit)
    const columns = '(canonical_url_hash, content_id, normalized_title, root_domain)'
    const values = '(@canonical_url_hash, @content_id, @normalized_title, @root_domain)'
    const write = prepared(
      this.db,
      `UPDATE ${table} SET ${columns} = ${values} WHERE rowid = @rowid AND ${columns} IS NOT ${values}`,
    )
    this.db.transaction(() => {
      for (const row of rows) write.run({ ...featuresOf(row.url, row.title), rowid: row.rowid })
    })()
    return rows.length === limit ? rows.at(-1)!.rowid : undefined
  }

  #texts(sql: string, ...parameters: string[]) {
    return prepared<string[], string>(this.db, sql)
      .pluck()
      .all(...parameters)
  }
}
