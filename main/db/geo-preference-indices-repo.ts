import { addBeijingDays, beijingDayStartIso } from '../../common/business-day'
import type { PreferenceIndex } from '../../common/schemas/indices'
import { DailyIndexRepo } from './daily-index-repo'
import type { Page } from './page'
import { prepared } from './prepared'

type PreferenceIndexKey = Pick<
  PreferenceIndex,
  'brand_id' | 'platform_code' | 'content_channel_id' | 'question_type' | 'record_date'
>
export type PreferenceIndexCounters = Omit<
  PreferenceIndex,
  keyof PreferenceIndexKey | 'id' | 'created_at' | 'updated_at'
>

interface ChannelRank {
  content_channel_id: string
  ref_website_count: number
  /** The number of distinct cited articles of the channel. */
  citation_count: number
}

/** Stores which content channels the answers cite. */
export class GeoPreferenceIndicesRepo extends DailyIndexRepo<PreferenceIndex> {
  protected readonly tableName = 'geo_preference_indices'
  protected readonly UPSERT_KEY_FIELDS = [
    'brand_id',
    'platform_code',
    'content_channel_id',
    'question_type',
    'record_date',
  ] as const
  protected readonly defaults = {
    platform_code: 'all',
    question_type: 0,
    ref_website_count: 0,
    conversation_total_count: 0,
  } satisfies PreferenceIndexCounters & Partial<PreferenceIndexKey>

  upsertWithDelta(key: PreferenceIndexKey, delta: PreferenceIndexCounters) {
    this.addDelta(key, delta)
  }

  findStats(
    brandId: string,
    platformCode: string,
    startDate: string,
    endDate: string,
    questionType?: number,
  ): PreferenceIndex[] {
    return this.all(
      `SELECT * FROM geo_preference_indices WHERE ${inRange(questionType)} ORDER BY record_date`,
      { brandId, platformCode, startDate, endDate, questionType },
    )
  }

  /** Counts the references to each channel, in the order in which the channels were first cited. */
  countByChannel(
    brandId: string,
    platformCode: string,
    startDate: string,
    endDate: string,
    questionType?: number,
  ): Pick<PreferenceIndex, 'content_channel_id' | 'ref_website_count'>[] {
    return this.prepare<Pick<PreferenceIndex, 'content_channel_id' | 'ref_website_count'>>(
      `SELECT content_channel_id, sum(ref_website_count) AS ref_website_count FROM geo_preference_indices
      WHERE ${inRange(questionType)}
      GROUP BY content_channel_id ORDER BY min(record_date), min(rowid)`,
    ).all({ brandId, platformCode, startDate, endDate, questionType })
  }

  /** Returns the channels with their statistics, the most cited first. */
  getWebsiteRankStats(
    brandId: string,
    platformCode: string,
    startDate: string,
    endDate: string,
    page: number,
    pageSize: number,
    questionType?: number,
  ): Page<ChannelRank> {
    const range = { brandId, platformCode, startDate, endDate, questionType }
    const total = this.prepare<number>(
      `SELECT count(DISTINCT content_channel_id) FROM geo_preference_indices WHERE ${inRange(questionType)}`,
    )
      .pluck()
      .get(range)!
    const ranks = this.prepare<ChannelRank>(
      `SELECT content_channel_id, sum(ref_website_count) AS ref_website_count
      FROM geo_preference_indices WHERE ${inRange(questionType)}
      GROUP BY content_channel_id ORDER BY 2 DESC LIMIT @pageSize OFFSET @offset`,
    ).all({ ...range, pageSize, offset: (page - 1) * pageSize })
    const countArticles = this.prepare<number>(
      `SELECT count(DISTINCT url_hash) FROM search_result_refs
      JOIN search_results ON search_results.id = search_result_id
      WHERE content_channel_id = @channelId AND brand_id = @brandId
        AND completed_at >= @startIso AND completed_at < @endIso
        ${platformCode === 'all' ? '' : 'AND platform_code = @platformCode'}
        ${questionType === undefined ? '' : 'AND question_type = @questionType'}`,
    ).pluck()
    const startIso = beijingDayStartIso(startDate)
    const endIso = beijingDayStartIso(addBeijingDays(endDate, 1))
    const items = ranks.map(rank => ({
      content_channel_id: rank.content_channel_id,
      ref_website_count: rank.ref_website_count ?? 0,
      citation_count: countArticles.get({
        channelId: rank.content_channel_id,
        brandId,
        platformCode,
        questionType,
        startIso,
        endIso,
      })!,
    }))
    return { items, total }
  }

  /** A day has thousands of rows. Reading them as arrays and without timestamps takes a third of the time. */
  listByBrandAndDate(brand_id: string, record_date: string) {
    return prepared<[string, string], [string, string, string, number, number, number]>(
      this.db,
      `SELECT id, platform_code, content_channel_id, question_type, ref_website_count, conversation_total_count
      FROM geo_preference_indices WHERE brand_id = ? AND record_date = ?`,
    )
      .raw()
      .all(brand_id, record_date)
      .map(
        ([
          id,
          platform_code,
          content_channel_id,
          question_type,
          ref_website_count,
          conversation_total_count,
        ]) => ({
          id,
          brand_id,
          content_channel_id,
          platform_code,
          question_type,
          record_date,
          ref_website_count,
          conversation_total_count,
        }),
      )
  }

  deleteByBrandAndDate(brandId: string, date: string) {
    this.prepare('DELETE FROM geo_preference_indices WHERE brand_id = ? AND record_date = ?').run(
      brandId,
      date,
    )
  }
}

const inRange = (questionType?: number) => `brand_id = @brandId AND platform_code = @platformCode
  AND record_date BETWEEN @startDate AND @endDate
  ${questionType === undefined ? '' : 'AND question_type = @questionType'}`
