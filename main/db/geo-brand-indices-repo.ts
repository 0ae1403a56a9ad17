import type { BrandIndex, MentionCounts } from '../../common/schemas/indices'
import { log } from '../base/log'
import { DailyIndexRepo } from './daily-index-repo'

type BrandIndexKey = Pick<
  BrandIndex,
  'brand_id' | 'product_id' | 'platform_code' | 'question_type' | 'record_date'
>

/** Stores how often a brand, its products and its competitors are mentioned. */
export class GeoBrandIndicesRepo extends DailyIndexRepo<BrandIndex> {
  protected readonly tableName = 'geo_brand_indices'
  protected readonly UPSERT_KEY_FIELDS = [
    'brand_id',
    'product_id',
    'platform_code',
    'question_type',
    'record_date',
  ] as const
  protected readonly defaults = {
    mention_total_count: 0,
    top_mention_count: 0,
    conversation_total_count: 0,
    top_three_mention_count: 0,
    related_dialogues: 0,
    platform_code: 'all',
    question_type: 0,
  } satisfies MentionCounts & Partial<BrandIndexKey>

  upsertWithDelta(key: BrandIndexKey, delta: MentionCounts) {
    this.addDelta(key, delta, (counter, stored, change) =>
      log.warn(
        `brand_index ${counter} would go negative: ${stored} + ${change}, clamping to 0`,
        JSON.stringify(key),
      ),
    )
  }

  findByStats(
    brandId: string,
    productIds: readonly string[],
    platformCode: string,
    startDate: string,
    endDate: string,
    questionType?: number,
  ): BrandIndex[] {
    return this.#findRows('product_id IN (SELECT value FROM json_each(@productIds))', {
      brandId,
      productIds: JSON.stringify(productIds),
      platformCode,
      startDate,
      endDate,
      questionType,
    })
  }

  findByDateRange(
    brandId: string,
    startDate: string,
    endDate: string,
    platformCode: string,
    questionType?: number,
  ): BrandIndex[] {
    return this.#findRows('TRUE', { brandId, platformCode, startDate, endDate, questionType })
  }

  /** Returns all rows of one business day for the given brand or competitor ids. */
  listByDate(brandIds: readonly string[], date: string): BrandIndex[] {
    return this.all(
      'SELECT * FROM geo_brand_indices WHERE brand_id IN (SELECT value FROM json_each(?)) AND record_date = ?',
      JSON.stringify(brandIds),
      date,
    )
  }

  /** Competitors' rows are stored under the competitors' own ids. */
  deleteByDate(brandId: string, date: string) {
    this.prepare('DELETE FROM geo_brand_indices WHERE brand_id = ? AND record_date = ?').run(brandId, date)
  }

  #findRows(condition: string, parameters: Record<string, unknown>) {
    const ofType = parameters.questionType === undefined ? '' : 'AND question_type = @questionType'
    return this.all(
      `SELECT * FROM geo_brand_indices
      WHERE brand_id = @brandId AND platform_code = @platformCode
        AND record_date BETWEEN @startDate AND @endDate AND ${condition} ${ofType}
      ORDER BY record_date`,
      parameters,
    )
  }
}
