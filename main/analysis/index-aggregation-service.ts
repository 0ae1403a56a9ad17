import type { Database } from 'better-sqlite3'
import { isoToBeijingDate } from '../../common/business-day'
import type { SearchResultKeyword, SearchResultProd, SearchResultRef } from '../../common/schemas/answers'
import { SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import type { BrandIndexCounters } from '../db/geo-brand-indices-repo'
import { prepared } from '../db/prepared'
import { type CountedAnswer, isAnalysed } from '../db/search-result-repo'
import { type AnalysedAnswer, IndexCounts } from './index-counts'
import type { AnalysisRepositories } from './repositories'

/**
 * Aggregates analysed answers into the daily indices. Except for the full rebuild, it uses the caller's transaction.
 */
export class IndexAggregationService {
  constructor(private readonly repositories: AnalysisRepositories) {}

  /** Adds one answer to the indices of its day. */
  aggregate(searchResultId: string) {
    const { brandIndexRepo, emotionIndexRepo, preferenceIndexRepo } = this.repositories
    const counts = this.#countAnswer(searchResultId)
    for (const row of counts?.mentions ?? []) brandIndexRepo.upsertWithDelta(row, row)
    for (const row of counts?.emotions ?? []) emotionIndexRepo.upsert(row)
    for (const row of counts?.citations ?? []) preferenceIndexRepo.upsertWithDelta(row, row)
  }

  /**
   * Subtracts one answer's mentions. Emotions and citations cannot be subtracted, so their rows are deleted for the
   * whole day and the caller must rebuild that day.
   */
  deaggregate(searchResultId: string) {
    const { brandIndexRepo, emotionIndexRepo, preferenceIndexRepo } = this.repositories
    const counts = this.#countAnswer(searchResultId)
    if (!counts) return
    for (const row of counts.mentions) brandIndexRepo.upsertWithDelta(row, negated(row))

    const { brandId, day } = counts
    const subjects = counts.emotions.map(row => row.product_id)
    for (const id of new Set([brandId, ...this.#productIds(brandId), ...subjects]))
      emotionIndexRepo.deleteByDate(id, day)
    preferenceIndexRepo.deleteByBrandAndDate(brandId, day)
  }

  /** Rebuilds one business day of a brand, including its products and competitors. */
  recalculateDayIndices(brandId: string, day: string) {
    const { searchResultRepo, brandIndexRepo, emotionIndexRepo, preferenceIndexRepo } = this.repositories
    const competitorIds = this.#competitorIds(brandId)
    const subjects = [brandId, ...competitorIds]
    const counts = new IndexCounts(brandId, day)
    const answers = searchResultRepo.listCompletedByBrandAndDate(brandId, day)
    for (const answer of this.#withAnalysis(brandId, answers, competitorIds)) counts.add(answer)

    brandIndexRepo.replaceAll(brandIndexRepo.listByDate(subjects, day), counts.mentions)
    emotionIndexRepo.replaceAll(
      emotionIndexRepo.listByDate([...subjects, ...this.#productIds(brandId)], day),
      counts.emotions,
    )
    preferenceIndexRepo.replaceAll(preferenceIndexRepo.listByBrandAndDate(brandId, day), counts.citations)
  }

  /** Rebuilds all days of all brands in one transaction. */
  backfillIndices() {
    const { db } = this.repositories
    db.transaction(() => {
      db.exec(
        'DELETE FROM geo_brand_indices; DELETE FROM geo_emotion_indices; DELETE FROM geo_preference_indices',
      )
      const days = db
        .prepare<[], { brand_id: string; day: string }>(
          `SELECT DISTINCT brand_id, date(completed_at, '+8 hours') AS day FROM search_results
          WHERE brand_id <> '${SYSTEM_BRAND_ID}' AND day IS NOT NULL AND ${isAnalysed} ORDER BY day`,
        )
        .all()
      for (const { brand_id, day } of days) this.recalculateDayIndices(brand_id, day)
    })()
  }

  /** Returns the business day that an answer belongs to. */
  extractRecordDate(completedAt: string) {
    return isoToBeijingDate(completedAt)
  }

  #countAnswer(id: string): IndexCounts | undefined {
    const answer = this.repositories.searchResultRepo.find(id)
    if (!answer?.completed_at) return
    const { emotionIndexRepo } = this.repositories
    const day = this.extractRecordDate(answer.completed_at)
    const counts = new IndexCounts(answer.brand_id, day, key => emotionIndexRepo.findByUniqueKey(key))
    for (const analysed of this.#withAnalysis(
      answer.brand_id,
      [answer],
      this.#competitorIds(answer.brand_id),
    ))
      counts.add(analysed)
    return counts
  }

  /**
   * Attaches the analysis results to one brand's answers. It ignores rankings of deleted competitors and, in older
   * data, rankings of the brand's products.
   */
  #withAnalysis(
    brandId: string,
    answers: readonly CountedAnswer[],
    competitorIds: ReadonlySet<string>,
  ): AnalysedAnswer[] {
    const analysed = new Map(
      answers.map(answer => [
        answer.id,
        { ...answer, rankings: [], citedChannels: [], keywords: [] } as AnalysedAnswer,
      ]),
    )
    const ids = JSON.stringify([...analysed.keys()])
    const read = <Row>(columns: string, table: string, order = '') =>
      prepared<[string], Row & { search_result_id: string }>(
        this.repositories.db,
        `SELECT search_result_id, ${columns} FROM ${table}
        WHERE search_result_id IN (SELECT value FROM json_each(?)) ${order}`,
      ).all(ids)

    for (const row of read<SearchResultProd>(
      'product_id, competitor_brand_id, rank, sentiment',
      'search_result_prods',
      'ORDER BY rank, rowid',
    )) {
      const isOwn = row.product_id === brandId
      const subjectId = isOwn ? brandId : row.competitor_brand_id
      if (subjectId && (isOwn || competitorIds.has(subjectId)))
        analysed
          .get(row.search_result_id)!
          .rankings.push({ subjectId, rank: row.rank, sentiment: row.sentiment })
    }
    for (const row of read<SearchResultRef>('content_channel_id', 'search_result_refs'))
      if (row.content_channel_id)
        analysed.get(row.search_result_id)!.citedChannels.push(row.content_channel_id)
    for (const row of read<SearchResultKeyword>(
      'sentiment_type, product_id, keyword',
      'search_result_keywords',
      'ORDER BY created_at, rowid',
    ))
      analysed.get(row.search_result_id)!.keywords.push(row)
    return [...analysed.values()]
  }

  #competitorIds(brandId: string) {
    return new Set(this.repositories.competitorRepo.listByBrandId(brandId).map(({ id }) => id))
  }

  #productIds(brandId: string) {
    return this.repositories.productRepo.listByBrandId(brandId).map(({ id }) => id)
  }
}

const negated = (row: BrandIndexCounters): BrandIndexCounters => ({
  mention_total_count: -row.mention_total_count,
  top_mention_count: -row.top_mention_count,
  top_three_mention_count: -row.top_three_mention_count,
  conversation_total_count: -row.conversation_total_count,
  related_dialogues: -row.related_dialogues,
})

/**
 * Returns whether the indices need a rebuild because a migration emptied them or they were never filled. It only
 * checks brands without index rows, which keeps the usual start fast.
 */
export function areIndicesMissing(db: Database): boolean {
  return Boolean(
    db
      .prepare(
        `SELECT 1 FROM brands WHERE id <> '${SYSTEM_BRAND_ID}' AND (
          NOT EXISTS (SELECT 1 FROM geo_brand_indices)
            AND EXISTS (SELECT 1 FROM search_results WHERE brand_id = brands.id AND ${isAnalysed})
          OR NOT EXISTS (SELECT 1 FROM geo_preference_indices WHERE brand_id = brands.id)
            AND EXISTS (
              SELECT 1 FROM search_results WHERE brand_id = brands.id AND ${isAnalysed} AND EXISTS (
                SELECT 1 FROM search_result_refs
                WHERE search_result_id = search_results.id AND content_channel_id IS NOT NULL
              )
            )
        )`,
      )
      .get(),
  )
}
