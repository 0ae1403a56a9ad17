import type { Database } from 'better-sqlite3'
import { isoToBeijingDate } from '../../common/business-day'
import { SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import type { BrandIndex, MentionCounts } from '../../common/schemas/indices'
import type { PreferenceIndexCounters } from '../db/geo-preference-indices-repo'
import { prepared } from '../db/prepared'
import { type CountedAnswer, isAnalysed } from '../db/search-result-repo'
import type { SentimentKeyword } from './emotion-tally'
import { type AnalysedAnswer, IndexCounts, type Ranking } from './index-counts'
import type { AnalysisRepositories } from './repositories'

/** Older data names channels that no longer exist. Counting one of them would fail, and with it the whole day. */
const CITES_KNOWN_CHANNEL = 'content_channel_id IN (SELECT id FROM geo_content_channels)'

/** Returns one JSON text, which is several times faster to pass to JavaScript than a row for each entry. */
const ANALYSIS_OF_ANSWER = `SELECT '[' || (
    SELECT json_group_array(json_array(product_id, competitor_brand_id, rank, sentiment) ORDER BY rowid)
    FROM search_result_prods WHERE search_result_id = @id
  ) || ',' || (
    SELECT json_group_array(content_channel_id)
    FROM search_result_refs WHERE @cited AND search_result_id = @id AND ${CITES_KNOWN_CHANNEL}
  ) || ',' || (
    SELECT json_group_array(
      json_object('sentiment_type', sentiment_type, 'product_id', product_id, 'keyword', keyword)
      ORDER BY created_at, rowid
    )
    FROM search_result_keywords WHERE search_result_id = @id
  ) || ']'`

type StoredAnalysis = [
  ranked: [
    productId: string | null,
    competitorId: string | null,
    rank: number | null,
    sentiment: number | null,
  ][],
  citedChannels: string[],
  keywords: SentimentKeyword[],
]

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
   * Subtracts one answer's mentions and citations. Emotions cannot be subtracted, so their rows are deleted for the
   * whole day and the caller must rebuild that day.
   */
  deaggregate(searchResultId: string) {
    const { brandIndexRepo, emotionIndexRepo, preferenceIndexRepo } = this.repositories
    const counts = this.#countAnswer(searchResultId)
    if (!counts) return
    for (const row of counts.mentions) brandIndexRepo.upsertWithDelta(row, negatedMentions(row))
    for (const row of counts.citations) preferenceIndexRepo.upsertWithDelta(row, negatedCitations(row))

    const { brandId, day } = counts
    const subjects = counts.emotions.map(row => row.product_id)
    for (const id of new Set([brandId, ...this.#productIds(brandId), ...subjects]))
      emotionIndexRepo.deleteByDate(id, day)
  }

  /**
   * Rebuilds one business day of a brand, including its products and competitors. Citations take most of the time, and
   * `aggregate` keeps them exact. After it, they are kept if the stored rows count as many answers as the day has.
   */
  recalculateDayIndices(brandId: string, day: string, { isAggregated = false } = {}) {
    const { searchResultRepo, brandIndexRepo, emotionIndexRepo, preferenceIndexRepo } = this.repositories
    const competitorIds = this.#competitorIds(brandId)
    const subjects = [brandId, ...competitorIds]
    const counts = new IndexCounts(brandId, day)
    const answers = searchResultRepo.listCompletedByBrandAndDate(brandId, day)
    const storedMentions = brandIndexRepo.listByDate(subjects, day)
    const withCitations = !isAggregated || countConversations(storedMentions, brandId) !== answers.length
    for (const answer of this.#withAnalysis(brandId, answers, competitorIds, withCitations))
      counts.add(answer)

    brandIndexRepo.replaceAll(storedMentions, counts.mentions)
    emotionIndexRepo.replaceAll(
      emotionIndexRepo.listByDate([...subjects, ...this.#productIds(brandId)], day),
      counts.emotions,
    )
    if (withCitations)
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
    withCitations = true,
  ): AnalysedAnswer[] {
    const read = prepared<[{ id: string; cited: number }], string>(
      this.repositories.db,
      ANALYSIS_OF_ANSWER,
    ).pluck()
    return answers.map(({ id, product_id, platform_code, question_type, sentiment }) => {
      const [ranked, citedChannels, keywords] = JSON.parse(
        read.get({ id, cited: Number(withCitations) })!,
      ) as StoredAnalysis
      const rankings: Ranking[] = []
      for (const [productId, competitorId, rank, sentiment] of ranked) {
        const isOwn = productId === brandId
        const subjectId = isOwn ? brandId : competitorId
        if (subjectId && (isOwn || competitorIds.has(subjectId)))
          rankings.push({ subjectId, rank, sentiment })
      }
      // Sorting here is faster than setting up a sorter in SQLite for every answer.
      rankings.sort((a, b) => (a.rank ?? Number.MIN_SAFE_INTEGER) - (b.rank ?? Number.MIN_SAFE_INTEGER))
      return { product_id, platform_code, question_type, sentiment, rankings, citedChannels, keywords }
    })
  }

  #competitorIds(brandId: string) {
    return new Set(this.repositories.competitorRepo.listByBrandId(brandId).map(({ id }) => id))
  }

  #productIds(brandId: string) {
    return this.repositories.productRepo.listByBrandId(brandId).map(({ id }) => id)
  }
}

const countConversations = (rows: readonly BrandIndex[], brandId: string) =>
  rows
    .filter(row => row.product_id === brandId && row.platform_code === 'all')
    .reduce((sum, row) => sum + row.conversation_total_count, 0)

const negatedMentions = (row: MentionCounts): MentionCounts => ({
  mention_total_count: -row.mention_total_count,
  top_mention_count: -row.top_mention_count,
  top_three_mention_count: -row.top_three_mention_count,
  conversation_total_count: -row.conversation_total_count,
  related_dialogues: -row.related_dialogues,
})

const negatedCitations = (row: PreferenceIndexCounters): PreferenceIndexCounters => ({
  ref_website_count: -row.ref_website_count,
  conversation_total_count: -row.conversation_total_count,
})

/**
 * Returns whether the indices need a rebuild because a migration emptied them or they were never filled. It reads
 * answers only where an index has no rows, which keeps the usual start fast.
 */
export function areIndicesMissing(db: Database): boolean {
  return Boolean(
    db
      .prepare(
        `SELECT 1 FROM brands WHERE id <> '${SYSTEM_BRAND_ID}' AND (
          NOT EXISTS (SELECT 1 FROM geo_brand_indices)
            AND EXISTS (SELECT 1 FROM search_results WHERE brand_id = brands.id AND ${isAnalysed})
          OR NOT EXISTS (SELECT 1 FROM geo_emotion_indices)
            AND EXISTS (SELECT 1 FROM geo_brand_indices WHERE mention_total_count > 0)
          OR NOT EXISTS (SELECT 1 FROM geo_preference_indices WHERE brand_id = brands.id)
            AND EXISTS (SELECT 1 FROM search_result_refs WHERE content_channel_id > '')
            AND EXISTS (
              SELECT 1 FROM search_results WHERE brand_id = brands.id AND EXISTS (
                SELECT 1 FROM search_result_refs
                WHERE search_result_id = search_results.id AND ${CITES_KNOWN_CHANNEL}
              ) AND ${isAnalysed}
            )
        )`,
      )
      .get(),
  )
}
