import { addBeijingDays, beijingDayStartIso } from '../../common/business-day'
import type { AnalysisStatus, EmotionCategory } from '../../common/insights'
import type { SearchResult } from '../../common/schemas/answers'
import { HAS_EARLIER_RESULT } from './analysis-job-repo'
import { BaseRepository, given } from './base-repository'
import type { Page } from './page'

type NewSearchResult = Partial<Omit<SearchResult, 'id' | 'created_at' | 'updated_at'>> & { brand_id: string }

interface AnswersQuery {
  brandId: string
  /** The range of completion times. The start is inclusive and the end is exclusive. */
  startIso: string
  endIso: string
  platformCode?: string
  questionType?: number
}

interface MentionRecordsQuery extends AnswersQuery {
  /** "unmentioned" selects answers that do not mention the brand, "all" every answer, any other value those that do. */
  mentionType: string
  pageNo: number
  pageSize: number
}

type MentionRecord = Pick<
  SearchResult,
  | 'id'
  | 'question'
  | 'question_type'
  | 'platform_code'
  | 'completed_at'
  | 'sentiment'
  | 'result_summary'
  | 'hit_keywords'
  | 'hit_alias'
> & { analysis_status: AnalysisStatus | null }

type AnswerDetail = Omit<MentionRecord, 'analysis_status'> & {
  result_content: string | null
  /** The brand's rank in the answer. */
  rank: number | null
  ref_count: number
}

/** The columns of an answer that the indices need. The text, by far the largest column, is not read. */
export type CountedAnswer = Pick<
  SearchResult,
  'id' | 'product_id' | 'platform_code' | 'question_type' | 'sentiment'
>

interface EmotionAnswersQuery {
  brandId: string
  platformCode: string
  /** 0 to 2 select one sentiment toward the brand, and 3 selects all. */
  emotionCategory: EmotionCategory
  /** The range of completion times. The start is inclusive and the end is exclusive. */
  startIso: string
  endIso: string
  pageNo: number
  pageSize: number
}

interface EmotionAnswer {
  search_result_id: string
  /** The answer's summary. */
  ref_title: string | null
  ref_url: ''
  completed_at: string
  question: string | null
  result_content: string | null
  platform_code: string
}

const ANY_EMOTION = 3

/** Stores the answers of the AI platforms. */
export class SearchResultRepo extends BaseRepository<SearchResult> {
  protected readonly tableName = 'search_results'
  protected override readonly listFields = ['hit_keywords', 'hit_alias']

  create(fields: NewSearchResult): SearchResult {
    const id = this.generateId()
    const now = this.now()
    this.insert({
      ...fields,
      id,
      platform_code: fields.platform_code ?? '',
      hit_keywords: fields.hit_keywords,
      hit_alias: fields.hit_alias,
      sentiment: fields.sentiment ?? 1,
      status: fields.status ?? 'completed',
      question_type: fields.question_type ?? 0,
      completed_at: fields.completed_at ?? now,
      created_at: now,
      updated_at: now,
    })
    return this.get(id)
  }

  update(id: string, fields: Partial<SearchResult>): SearchResult {
    this.get(id)
    this.write(id, { ...given(fields), updated_at: this.now() })
    return this.get(id)
  }

  findMentionRecords(query: MentionRecordsQuery): Page<MentionRecord> {
    const { mentionType } = query
    const ofMentionType = `AND ${mentionType === 'unmentioned' ? 'NOT ' : ''}EXISTS (
      SELECT 1 FROM search_result_prods WHERE search_result_id = search_results.id AND product_id = @brandId
    )`
    return this.#page<MentionRecord>(
      `${matching(query)} ${mentionType === 'all' ? '' : ofMentionType}`,
      `id, question, question_type, platform_code, completed_at, sentiment, result_summary, hit_keywords,
        hit_alias,
        ifnull(
          (SELECT status FROM search_result_analysis_jobs
            WHERE search_result_id = search_results.id AND status IN ('pending', 'processing')),
          iif(${isAnalysed}, NULL, 'failed')
        ) AS analysis_status`,
      query,
      query,
    )
  }

  /** Tells whether any of the answers was analysed after the given time. */
  isAnyAnalysedSince(query: AnswersQuery, time: string): boolean {
    // Usually a newer answer decides. Otherwise the few jobs that ended since then are looked through, before the many
    // answers: a cross join keeps this order.
    return Boolean(
      this.prepare<number>(
        `SELECT EXISTS (
          SELECT 1 FROM search_results WHERE ${matching(query)} AND ${isAnalysed}
            AND completed_at >= ifnull(strftime('%Y-%m-%dT%H:%M:%fZ', @time), '')
        ) OR EXISTS (
          SELECT 1 FROM search_result_analysis_jobs AS job
          CROSS JOIN search_results ON search_results.id = search_result_id
          WHERE job.status = 'completed' AND julianday(job.updated_at) >= julianday(@time) AND ${matching(query)}
        )`,
      )
        .pluck()
        .get({ ...query, time }),
    )
  }

  getAnswerDetail(id: string): AnswerDetail | null {
    const row = this.prepare(
      `SELECT id, result_content, result_summary, sentiment, question, question_type, platform_code,
        completed_at, hit_keywords, hit_alias,
        (SELECT rank FROM search_result_prods
          WHERE search_result_id = search_results.id AND product_id = brand_id) AS rank,
        (SELECT count(*) FROM search_result_refs WHERE search_result_id = search_results.id) AS ref_count
      FROM search_results WHERE id = ?`,
    ).get(id)
    return row ? this.convert<AnswerDetail>(row) : null
  }

  /** Returns the name under which the answer ranks the brand. */
  getFirstProductName(id: string): string | null {
    const row = this.prepare<{ product_name: string | null }>(
      `SELECT product_name FROM search_result_prods JOIN search_results ON search_results.id = search_result_id
      WHERE search_result_id = ? AND search_result_prods.product_id = brand_id`,
    ).get(id)
    return row?.product_name ?? null
  }

  /** Finds the answers that mention the brand with the given sentiment. */
  findEmotionAnswers(query: EmotionAnswersQuery): Page<EmotionAnswer> {
    const { platformCode, emotionCategory } = query
    const conditions = [
      'brand_id = @brandId AND completed_at >= @startIso AND completed_at < @endIso',
      `EXISTS (
        SELECT 1 FROM search_result_prods AS ranking
        WHERE search_result_id = search_results.id AND product_id = @brandId
          ${emotionCategory < ANY_EMOTION ? 'AND ifnull(ranking.sentiment, search_results.sentiment) = @emotionCategory' : ''}
      )`,
      "status = 'completed'",
      platformCode !== 'all' && 'platform_code = @platformCode',
    ]
    return this.#page<EmotionAnswer>(
      conditions.filter(Boolean).join(' AND '),
      `id AS search_result_id, result_summary AS ref_title, '' AS ref_url, completed_at, question,
        result_content, platform_code`,
      query,
      query,
    )
  }

  /** Returns the answers that count toward the indices of one business day of a brand. */
  listCompletedByBrandAndDate(brandId: string, recordDate: string): CountedAnswer[] {
    return this.prepare<CountedAnswer>(
      `SELECT id, product_id, platform_code, question_type, sentiment FROM search_results
      WHERE brand_id = ? AND completed_at >= ? AND completed_at < ? AND ${isAnalysed}
      ORDER BY completed_at`,
    ).all(brandId, beijingDayStartIso(recordDate), beijingDayStartIso(addBeijingDays(recordDate, 1)))
  }

  /**
   * Returns one page of answers, newest first. Filtering is the slow part, so a single pass finds all matches and
   * only the requested page is then read in full.
   */
  #page<Item extends object>(
    condition: string,
    columns: string,
    parameters: object,
    { pageNo, pageSize }: { pageNo: number; pageSize: number },
  ): Page<Item> {
    const found = this.prepare(
      `SELECT rowid FROM search_results WHERE ${condition} ORDER BY completed_at DESC`,
    )
      .pluck()
      .all(parameters)
    const read = this.prepare(`SELECT ${columns} FROM search_results WHERE rowid = ?`)
    const items = found
      .slice((pageNo - 1) * pageSize, pageNo * pageSize)
      .map(rowid => this.convert<Item>(read.get(rowid)!))
    return { items, total: found.length }
  }
}

const matching = ({ platformCode, questionType }: AnswersQuery) =>
  `search_results.brand_id = @brandId AND completed_at >= @startIso AND completed_at < @endIso
    ${platformCode ? 'AND platform_code = @platformCode' : ''}
    ${questionType === undefined ? '' : 'AND question_type = @questionType'}`

/**
 * An answer counts in the indices once it has been analysed, whatever it mentions or cites. That is the case if it
 * has ranking rows, or if its job is completed or was completed before a re-analysis.
 */
export const isAnalysed = `search_results.status = 'completed' AND (
  EXISTS (SELECT 1 FROM search_result_prods WHERE search_result_id = search_results.id)
  OR EXISTS (
    SELECT 1 FROM search_result_analysis_jobs AS job
    WHERE job.search_result_id = search_results.id
      AND (job.status = 'completed' OR job.last_error = '${HAS_EARLIER_RESULT}')
  )
)`
