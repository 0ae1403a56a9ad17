import { addBeijingDays, beijingDayStartIso, timestampToBeijingDate } from '../../common/business-day'
import type {
  BrandOverview,
  BrandTrend,
  CompetitorComparison,
  InsightWindow,
  MentionAnswerDetail,
  MentionRecordPage,
  PageNumbers,
  QuestionFilter,
  RankedBrand,
  RelatedArticlePage,
} from '../../common/insights'
import { getPlatformName } from '../../common/platform-names'
import type { BrandIndex } from '../../common/schemas/indices'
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
    const days = new Map<string, Mentions>()
    for (const row of this.#findRows(query, brandId))
      days.set(row.record_date, sumMentions([days.get(row.record_date) ?? noMentions, mentionsOf(row)]))
    const total = sumMentions([...days.values()])
    return {
      ai_conversation_count: total.conversations,
      brand_mentions: total.mentions,
      ...ratesOf(total),
      items: [
        {
          brand_or_product_name: this.#getBrandName(brandId),
          brand_or_product_id: brandId,
          ...buildTrend(days),
        },
      ],
    }
  }

  computeCompetitorCompar(query: InsightWindow & QuestionFilter): CompetitorComparison {
    const { brandId } = query
    const own = sumMentions(this.#findRows(query, brandId).map(mentionsOf))
    const competitors = this.repositories.competitorRepo.listByBrandId(brandId).map(({ id, name }) => {
      const { conversations: _, ...mentions } = sumMentions(this.#findRows(query, id).map(mentionsOf))
      // A competitor has no conversations of its own; its mentions are counted in the brand's conversations.
      return { name, tag: false, ...mentions, conversations: own.conversations }
    })
    const brands = [{ name: this.#getBrandName(brandId), tag: true, ...own }, ...competitors]
    const rankBy = (rateOf: (brand: Mentions) => number): RankedBrand[] =>
      brands
        .map(brand => ({ name: brand.name, rate: rateOf(brand), tag: brand.tag }))
        .sort((a, b) => b.rate - a.rate)
    return {
      competitors: {
        competitor_mentions: rankBy(brand => brand.mentions),
        competitor_mention_rate: rankBy(brand => ratesOf(brand).brand_mention_rate),
        competitor_top_mind_rate: rankBy(brand => ratesOf(brand).top_mind_rate),
        competitor_ai_recommend_rate: rankBy(brand => ratesOf(brand).ai_recommend_rate),
      },
    }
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

interface Mentions {
  conversations: number
  mentions: number
  inFirstPlace: number
  inFirstThree: number
}

const noMentions: Mentions = { conversations: 0, mentions: 0, inFirstPlace: 0, inFirstThree: 0 }

const mentionsOf = (row: BrandIndex): Mentions => ({
  conversations: row.conversation_total_count,
  mentions: row.mention_total_count,
  inFirstPlace: row.top_mention_count,
  inFirstThree: row.top_three_mention_count,
})

const sumMentions = (list: readonly Mentions[]): Mentions =>
  list.reduce(
    (sum, each) => ({
      conversations: sum.conversations + each.conversations,
      mentions: sum.mentions + each.mentions,
      inFirstPlace: sum.inFirstPlace + each.inFirstPlace,
      inFirstThree: sum.inFirstThree + each.inFirstThree,
    }),
    noMentions,
  )

const ratesOf = ({ conversations, mentions, inFirstPlace, inFirstThree }: Mentions) => ({
  brand_mention_rate: percentage(mentions, conversations),
  top_mind_rate: percentage(inFirstPlace, mentions),
  ai_recommend_rate: percentage(inFirstThree, mentions),
})

/** A short series has a point for every day with data. A long series omits the days without mentions. */
function buildTrend(days: ReadonlyMap<string, Mentions>): Omit<BrandTrend, `brand_or_product_${string}`> {
  const dataDays = [...days].filter(([, day]) => day.conversations > 0 || day.mentions > 0)
  const zeroDays = leadingZeroDays(dataDays.map(([date]) => date))
  const points = [...zeroDays.map(date => [date, noMentions] as const), ...dataDays]
  const isShort = zeroDays.length > 0
  const series = (rateOf: (day: Mentions) => number, says: (day: Mentions) => boolean) =>
    points
      .filter(([, day]) => isShort || says(day))
      .map(([date, day]) => ({
        date_time: date.replaceAll('-', '/'),
        rate: rateOf(day),
        ...(day === noMentions && { no_answers: true as const }),
      }))
  const isMentioned = (day: Mentions) => day.mentions > 0
  return {
    brand_mentions: series(day => day.mentions, isMentioned),
    brand_mention_rate: series(
      day => ratesOf(day).brand_mention_rate,
      day => day.conversations > 0,
    ),
    top_mind_rate: series(day => ratesOf(day).top_mind_rate, isMentioned),
    ai_recommend_rate: series(day => ratesOf(day).ai_recommend_rate, isMentioned),
  }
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
