import { BRAND_FIGURES, type BrandFigure } from '../../common/brand-figures'
import { addBeijingDays, beijingDayStartIso, timestampToBeijingDate } from '../../common/business-day'
import { groupBy } from '../../common/group-by'
import type {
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

  computeCompetitorCompar(query: InsightWindow & QuestionFilter): CompetitorComparison {
    const { brandId } = query
    const ownRows = this.#findRows(query, brandId)
    const brands = [
      { name: this.#getBrandName(brandId), tag: true, rows: ownRows },
      ...this.repositories.competitorRepo
        .listByBrandId(brandId)
        .map(({ id, name }) => ({ name, tag: false, rows: this.#findRows(query, id) })),
    ]
    const rankBy = (figure: BrandFigure): RankedBrand[] =>
      brands
        .map(({ name, tag, rows }) => ({ name, rate: compute(figure, rows, ownRows), tag }))
        .sort((a, b) => b.rate - a.rate)
    return { competitors: eachFigure('ranking', rankBy) }
  }

  getMentionRecords(
    query: InsightWindow & QuestionFilter & PageNumbers & { mentionType: string },
  ): MentionRecordPage {
    const { brandId, startTime, endTime, platformCode, questionType, mentionType, pageNo, pageSize } = query
    const { items, total } = this.repositories.searchResultRepo.findMentionRecords({
      brandId,
      questionType,
      mentionType,
      pageNo,
      pageSize,
      platformCode: platformCode === 'all' ? undefined : platformCode,
      startIso: beijingDayStartIso(timestampToBeijingDate(startTime)),
      endIso: beijingDayStartIso(addBeijingDays(timestampToBeijingDate(endTime), 1)),
    })
    const brand = this.#getBrandName(brandId)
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

/**
 * A short series has a point for every day with data. A long series omits the days without mentions, or without
 * conversations where the figure is a percentage of these.
 */
function buildTrend(rows: readonly BrandIndex[]) {
  const dataDays = [...groupBy(rows, row => row.record_date)].filter(
    ([, day]) => sumOf(day, 'conversation_total_count') > 0 || sumOf(day, 'mention_total_count') > 0,
  )
  const zeroDays = leadingZeroDays(dataDays.map(([date]) => date))
  const points = [...zeroDays.map(date => [date, []] as [string, BrandIndex[]]), ...dataDays]
  return eachFigure('field', (figure): DayPoint[] =>
    points
      .filter(([, day]) => zeroDays.length > 0 || sumOf(day, figure.of ?? 'mention_total_count') > 0)
      .map(([date, day]) => ({
        date_time: date.replaceAll('-', '/'),
        rate: compute(figure, day),
        ...(!day.length && { no_answers: true as const }),
      })),
  )
}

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
