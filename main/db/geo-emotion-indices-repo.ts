import type { EmotionIndex } from '../../common/schemas/indices'
import { DailyIndexRepo } from './daily-index-repo'

export type EmotionCounters = Pick<
  EmotionIndex,
  'product_id' | 'positive_count' | 'neutral_count' | 'negative_count' | 'related_dialogues'
>

/** Stores the sentiment of answers toward a brand and its competitors. */
export class GeoEmotionIndicesRepo extends DailyIndexRepo<EmotionIndex> {
  protected readonly tableName = 'geo_emotion_indices'
  protected readonly UPSERT_KEY_FIELDS = ['product_id', 'platform_code', 'record_time'] as const
  protected readonly defaults = {
    platform_code: 'all',
    positive_count: 0,
    neutral_count: 0,
    negative_count: 0,
    emotional_score: 0,
    related_dialogues: 0,
  }

  /**
   * The end day is exclusive. "all" returns both the per-platform rows and the all-platform totals, so the caller
   * must choose which to use.
   */
  findByStats(
    productIds: readonly string[],
    platformCode: string,
    startDate: string,
    endDate: string,
  ): EmotionIndex[] {
    return this.all(
      `SELECT * FROM geo_emotion_indices
      WHERE product_id IN (SELECT value FROM json_each(@productIds))
        AND record_time >= @startDate AND record_time < @endDate
        ${platformCode === 'all' ? '' : 'AND platform_code = @platformCode'}
      ORDER BY record_time`,
      { productIds: JSON.stringify(productIds), platformCode, startDate, endDate },
    )
  }

  /** Sums the per-platform rows of each product, omitting products without counts. */
  sumByProduct(
    productIds: readonly string[],
    platformCode: string,
    startDate: string,
    endDate: string,
  ): EmotionCounters[] {
    return this.prepare<EmotionCounters>(
      `SELECT product_id, sum(positive_count) AS positive_count, sum(neutral_count) AS neutral_count,
        sum(negative_count) AS negative_count, sum(related_dialogues) AS related_dialogues
      FROM geo_emotion_indices
      WHERE product_id IN (SELECT value FROM json_each(@productIds))
        AND record_time >= @startDate AND record_time < @endDate
        AND platform_code <> 'all' ${platformCode === 'all' ? '' : 'AND platform_code = @platformCode'}
      GROUP BY product_id`,
    ).all({
      productIds: JSON.stringify(productIds),
      platformCode,
      startDate,
      endDate,
    })
  }

  listByDate(productIds: readonly string[], date: string): EmotionIndex[] {
    return this.all(
      'SELECT * FROM geo_emotion_indices WHERE product_id IN (SELECT value FROM json_each(?)) AND record_time = ?',
      JSON.stringify(productIds),
      date,
    )
  }

  deleteByDate(productId: string, date: string) {
    this.prepare('DELETE FROM geo_emotion_indices WHERE product_id = ? AND record_time = ?').run(
      productId,
      date,
    )
  }
}
