import { BRAND_FIGURES, type BrandFigure } from '../../common/brand-figures'
import { addBeijingDays, beijingDayStartIso, timestampToBeijingDate } from '../../common/business-day'
import { groupBy } from '../../common/group-by'
import type {
  AnswerBasis,
  BrandOverview,
  CompetitorComparison,
  DayPoint,
  InsightWindow,
  MentionAnswerDetail,
  MentionRecordPage,
  PageNumbers,
  QuestionFilter,
  RankedBrand,
  RelatedArticlePage,
} from '../../common/insights'
import { getPlatformName } from '../../common/platform-names'
import type { BrandIndex, MentionCounts } from '../../common/schemas/indices'
import { resolveBrandNameFromRepo } from '../db/brand-repo'
import { percentage } from './rates'
import { findRelatedArticles, pageOr, toUnixSeconds } from './related-articles'
import type { AnalysisRepositories } from './repositories'
import { leadingZeroDays } from './trend-days'

/** Reports how often a brand is mentioned, how it compares with its competitors, and which answers mention it. */
export class BrandIndexService {
  constructor(private readonly repositories: AnalysisRepositories) {}

  computeOverview(query: InsightWindow & QuestionFilter): BrandOverview {
    const { brandId } = query
    const rows = this.#findRows(query, brandId)
    return {
      ai_conversation_count: sumOf(rows, 'conversation_total_count'),
      ...eachFigure('field', figure => compute(figure, rows)),
      items: [
        {
          brand_or_product_name: this.#getBrandName(brandId),
          brand_or_product_id: brandId,
          ...buildTrend(rows),
        },
      ],
    }
  }

  getAnswerBasis(query: InsightWindow & QuestionFilter): AnswerBasis {
    const rows = this.#findRows(query, query.brandId)
    return {
      answers: sumOf(rows, 'conversation_total_count'),
      mentions: sumOf(rows, 'mention_total_count'),
      first_day: rows[0]?.record_date ?? null,
      last_day: rows.at(-1)?.record_date ?? null,
    }
  }

  computeCompetitorCompar(query: InsightWindow & QuestionFilter): CompetitorComparison {
    const { brandId } = query
    const ownRows = this.#findRows(query, brandId)
    const hasAnswers = sumOf(ownRows, 'conversation_total_count') > 0
    const brands = [
      { name: this.#getBrandName(brandId), tag: true, rows: ownRows, isCounted: true },
      ...this.repositories.competitorRepo.listByBrandId(brandId).map(({ id, name, created_at }) => {
        const rows = this.#findRows(query, id)
        // The analyses made before a competitor was added did not look for it.
        const isCounted =
          rows.length > 0 ||
          !hasAnswers ||
          this.repositories.searchResultRepo.isAnyAnalysedSince(answersOf(query), created_at)
        return { name, tag: false, rows, isCounted }
      }),
    ]
    const rankBy = (figure: BrandFigure): RankedBrand[] =>
      brands
        .map(({ name, tag, rows, isCounted }) => ({
          name,
          rate: isCounted ? compute(figure, rows, ownRows) : null,
          tag,
        }))
        .sort((a, b) => (b.rate ?? -1) - (a.rate ?? -1))
    return { competitors: eachFigure('ranking', rankBy) }
  }

  getMentionRecords(
    query: InsightWindow & QuestionFilter & PageNumbers & { mentionType: string },
  ): MentionRecordPage {
    const { mentionType, pageNo, pageSize } = query
    const { items, total } = this.repositories.searchResultRepo.findMentionRecords({
      ...answersOf(query),
      mentionType,
      pageNo,
      pageSize,
    })
    const brand = this.#getBrandName(query.brandId)
    return {
      items: items.map(answer => ({
        date_time: toUnixSeconds(answer.completed_at),
        question: answer.question ?? '',
        brand,
        keyword: answer.hit_keywords.join(', '),
        alias: answer.hit_alias.join(', '),
        model: getPlatformName(answer.platform_code),
        result_id: answer.id,
        question_type: answer.question_type,
        analysis_status: answer.analysis_status,
      })),
      page_info: { total, pageNo, pageSize },
    }
  }

  getAnswerDetail(resultId: string): MentionAnswerDetail | null {
    const { searchResultRepo } = this.repositories
    const answer = searchResultRepo.getAnswerDetail(resultId)
    if (!answer) return null
    return {
      date_time: answer.completed_at ?? '',
      question: answer.question ?? '',
      platform: getPlatformName(answer.platform_code),
      product_name: searchResultRepo.getFirstProductName(resultId) ?? '',
      keywords: answer.hit_keywords.join(', '),
      alias: answer.hit_alias.join(', '),
      ai_answer: readAnswerText(answer.result_content ?? '', answer.result_summary ?? ''),
      rank: answer.rank ?? 0,
      ref_count: answer.ref_count,
      question_type: answer.question_type,
    }
  }

  getRelatedArticles(resultId: string, pageNo?: number, pageSize?: number): RelatedArticlePage {
    const [page, size] = pageOr(pageNo, pageSize)
    const answer = this.repositories.searchResultRepo.find(resultId)
    if (!answer) return { items: [], page_info: { page_no: page, page_size: size, total_item_count: 0 } }
    return findRelatedArticles(this.repositories.searchResultRefRepo, answer, page, size)
  }

  /** Returns the index rows of the brand itself or of one competitor. */
  #findRows({ startTime, endTime, platformCode, questionType }: InsightWindow & QuestionFilter, id: string) {
    return this.repositories.brandIndexRepo.findByStats(
      id,
      [id],
      platformCode,
      timestampToBeijingDate(startTime),
      timestampToBeijingDate(endTime),
      questionType,
    )
  }

  #getBrandName(brandId: string) {
    return resolveBrandNameFromRepo(this.repositories.brandRepo, brandId)
  }
}

const answersOf = ({
  brandId,
  startTime,
  endTime,
  platformCode,
  questionType,
}: InsightWindow & QuestionFilter) => ({
  brandId,
  questionType,
  platformCode: platformCode === 'all' ? undefined : platformCode,
  startIso: beijingDayStartIso(timestampToBeijingDate(startTime)),
  endIso: beijingDayStartIso(addBeijingDays(timestampToBeijingDate(endTime), 1)),
})

/** Calls the function for each figure and names the results by the figures' fields or rankings. */
const eachFigure = <Key extends 'field' | 'ranking', Value>(key: Key, call: (figure: BrandFigure) => Value) =>
  Object.fromEntries(BRAND_FIGURES.map(figure => [figure[key], call(figure)])) as Record<
    (typeof BRAND_FIGURES)[number][Key],
    Value
  >

const sumOf = (rows: readonly BrandIndex[], counter: keyof MentionCounts) =>
  rows.reduce((sum, row) => sum + row[counter], 0)

/** A competitor has no conversations of its own; its mentions are counted in the brand's conversations. */
function compute({ counter, of }: BrandFigure, rows: readonly BrandIndex[], ownRows = rows) {
  const count = sumOf(rows, counter)
  return of ? percentage(count, sumOf(of === 'conversation_total_count' ? ownRows : rows, of)) : count
}

/** A figure has a point for each day with answers. A percentage of the mentions has none on a day without mentions. */
function buildTrend(rows: readonly BrandIndex[]) {
  const dataDays = [...groupBy(rows, row => row.record_date)].filter(
    ([, day]) => sumOf(day, 'conversation_total_count') > 0,
  )
  const zeroDays = leadingZeroDays(dataDays.map(([date]) => date))
  return eachFigure('field', (figure): DayPoint[] => {
    const points = dataDays
      .filter(([, day]) => !figure.of || sumOf(day, figure.of) > 0)
      .map(([date, day]) => ({ date_time: formatDay(date), rate: compute(figure, day) }))
    const added = zeroDays.map(date => ({ date_time: formatDay(date), rate: 0, no_answers: true as const }))
    return points.length ? [...added, ...points] : []
  })
}

const formatDay = (date: string) => date.replaceAll('-', '/')

/** Extracts the answer text. For some platforms the stored content is the raw API response. */
function readAnswerText(content: string, summary: string): string {
  if (!content) return summary
  let reply: any
  try {
    reply = JSON.parse(content)
  } catch {}
  if (reply == null) return content
  return (
    reply.choices?.[0]?.message?.content ||
    reply.candidates?.[0]?.content?.parts?.[0]?.text ||
    reply.content?.[0]?.text ||
    summary ||
    content
  )
}
