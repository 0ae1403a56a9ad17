import type { Database } from 'better-sqlite3'
import type { SearchResult, SearchResultProd } from '../../common/schemas/answers'
import { insertBrand, openTestDatabase } from '../db/testing'
import { analysisRepositories } from './repositories'

/** Opens a database with only the brand "brand" (净泉) and its competitors "rival" (清溪) and "other" (碧湖). */
export function openAnalysisTest() {
  const db = openTestDatabase()
  insertBrand(db, 'brand', '净泉')
  for (const [id, name] of [
    ['other', '碧湖'],
    ['rival', '清溪'],
  ])
    db.prepare(
      `INSERT INTO brand_competitors (id, brand_id, name, created_at, updated_at)
      VALUES (?, 'brand', ?, '2024-01-01T00:00:00.000Z', '2024-01-01T00:00:00.000Z')`,
    ).run(id, name)
  return { db, repositories: analysisRepositories(db) }
}

type AnswerFields = Partial<SearchResult> & {
  /** The subjects that the answer ranks, each with its rank and optional sentiment. */
  rankings?: [subjectId: string, rank: number | null, sentiment?: number | null][]
  channels?: (string | null)[]
  /** Each entry is [subject, type, word]. */
  keywords?: [string, number, string][]
}

/** Stores an analysed answer. */
export function addAnswer(
  db: Database,
  { rankings = [], channels = [], keywords = [], ...fields }: AnswerFields = {},
) {
  const repositories = analysisRepositories(db)
  const { searchResultRepo, searchResultProdRepo, searchResultRefRepo, searchResultKeywordRepo } =
    repositories
  const { id, brand_id } = searchResultRepo.create({ brand_id: 'brand', platform_code: 'qwen', ...fields })
  for (const [product_id, rank, sentiment] of rankings)
    searchResultProdRepo.create({
      ...({ search_result_id: id, product_id, rank, sentiment } satisfies Partial<SearchResultProd>),
      competitor_brand_id: product_id === brand_id ? null : product_id,
    })
  for (const domain of channels) {
    const content_channel_id = domain && repositories.contentChannelRepo.resolveByDomain(domain, domain).id
    searchResultRefRepo.create({ search_result_id: id, ref_url: `https://${domain}/`, content_channel_id })
  }
  for (const [product_id, sentiment_type, keyword] of keywords)
    searchResultKeywordRepo.create({ search_result_id: id, product_id, sentiment_type, keyword })
  return id
}

/** Returns the rows of the three indices in a comparable form, without ids and timestamps. */
export const indexRows = (db: Database) =>
  ['geo_brand_indices', 'geo_emotion_indices', 'geo_preference_indices'].flatMap(table =>
    db
      .prepare<[], Record<string, unknown>>(`SELECT * FROM ${table}`)
      .all()
      .map(({ id, created_at, updated_at, ...row }) => JSON.stringify(row))
      .sort(),
  )
