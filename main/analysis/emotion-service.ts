import {
  addBeijingDays,
  beijingDateToTimestamp,
  beijingDayStartIso,
  timestampToBeijingDate,
} from '../../common/business-day'
import type {
  CompetitorEmotions,
  EmotionAnswerDetail,
  EmotionAnswerPage,
  EmotionCategory,
  EmotionOverview,
  EmotionTrend,
  InsightWindow,
  KeywordCloud,
  PlatformEmotions,
  RelatedArticlePage,
} from '../../common/insights'
import { sliceText } from '../../common/slice-text'
import { resolveBrandNameFromRepo } from '../db/brand-repo'
import {
  buildPlatformTrend,
  groupByPlatform,
  isOfOnePlatform,
  noEmotions,
  sharesOf,
  sumByDay,
  sumEmotions,
  weighKeywords,
} from './emotion-sums'
import { emotionalScore, percentage } from './rates'
import { findRelatedArticles, pageOr, toUnixSeconds } from './related-articles'
import type { AnalysisRepositories } from './repositories'
import { leadingZeroDays } from './trend-days'

const SUMMARY_LENGTH = 120

/** Reports the sentiment with which the AI platforms speak of a brand. */
export class EmotionService {
  constructor(private readonly repositories: AnalysisRepositories) {}

  getOverview(query: InsightWindow): EmotionOverview {
    const { brandId, startTime, endTime, platformCode } = query
    // Without a platform filter every answer is counted twice here, which does not affect the percentages.
    const { positive, neutral, negative, dialogues } = sumEmotions(this.#findRows(query))
    const conversations = this.repositories.brandIndexRepo.findByStats(
      brandId,
      [brandId],
      platformCode,
      timestampToBeijingDate(startTime),
      timestampToBeijingDate(endTime),
    )
    return {
      positive: percentage(positive, dialogues),
      neutral: percentage(neutral, dialogues),
      negative: percentage(negative, dialogues),
      emotional_score: emotionalScore(positive, negative, dialogues),
      conversation_total_count: conversations.reduce((sum, row) => sum + row.conversation_total_count, 0),
    }
  }

  getExponentialTrend(query: InsightWindow): EmotionTrend {
    const rows = this.#findRows(query)
    const ofPlatforms = rows.filter(isOfOnePlatform)
    const counted = query.platformCode === 'all' && ofPlatforms.length ? ofPlatforms : rows
    const total = sumEmotions(counted)
    const days = sumByDay(counted)
    const dates = [...leadingZeroDays([...days.keys()]), ...days.keys()]
    const series = (feeling: 'positive' | 'negative') => ({
      rate: percentage(total[feeling], total.feelings),
      items: dates.map(date => {
        const day = days.get(date) ?? noEmotions
        return {
          date_time: beijingDateToTimestamp(date),
          rate: percentage(day[feeling], day.feelings),
          ...(day === noEmotions && { no_answers: true as const }),
        }
      }),
    })
    const trend = { positive: series('positive'), negative: series('negative') }
    if (query.platformCode !== 'all') return trend
    const platform_trends = groupByPlatform(ofPlatforms).map(([platform, rows]) => ({
      platform,
      items: buildPlatformTrend(dates, days, sumByDay(rows)),
    }))
    return { ...trend, platform_trends }
  }

  getKeywordCloud(query: InsightWindow): KeywordCloud {
    const { brandId, platformCode } = query
    const [firstDay, dayAfter] = daysOf(query)
    const counts = this.repositories.searchResultKeywordRepo.countByKeyword({
      brandId,
      platformCode,
      startIso: beijingDayStartIso(firstDay),
      endIso: beijingDayStartIso(dayAfter),
    })
    const ofType = (type: number) => weighKeywords(counts.filter(count => count.sentiment_type === type))
    return { positive_keywords: ofType(1), negative_keywords: ofType(2) }
  }

  getPlatformCompare(query: InsightWindow): PlatformEmotions {
    const rows = this.#findRows(query).filter(isOfOnePlatform)
    return {
      items: groupByPlatform(rows).map(([platform, rows]) => {
        const sum = sumEmotions(rows)
        return { platform, ...sharesOf(sum, sum.feelings) }
      }),
    }
  }

  getCompetitorRank(query: InsightWindow): CompetitorEmotions {
    const { brandId } = query
    const { brandRepo, productRepo, competitorRepo } = this.repositories
    const products = productRepo.listByBrandId(brandId).map(({ id }) => id)
    const subjects = [
      { name: resolveBrandNameFromRepo(brandRepo, brandId), tag: true, ids: [brandId, ...products] },
      ...competitorRepo
        .listByBrandId(brandId)
        .map(({ id, name }) => ({ name: name || id, tag: false, ids: [id] })),
    ]
    const counts = this.repositories.emotionIndexRepo.sumByProduct(
      subjects.flatMap(({ ids }) => ids),
      query.platformCode,
      ...daysOf(query),
    )
    return {
      items: subjects.flatMap(({ name, tag, ids }) => {
        const sum = sumEmotions(counts.filter(({ product_id }) => ids.includes(product_id)))
        return sum.feelings || sum.dialogues ? [{ ...sharesOf(sum, sum.dialogues), name, tag }] : []
      }),
    }
  }

  getAnswers(
    query: InsightWindow & { emotionCategory?: EmotionCategory; pageNo?: number; pageSize?: number },
  ): EmotionAnswerPage {
    const { brandId, platformCode, emotionCategory = 3 } = query
    const [pageNo, pageSize] = pageOr(query.pageNo, query.pageSize)
    const [firstDay, dayAfter] = daysOf(query)
    const { items, total } = this.repositories.searchResultRepo.findEmotionAnswers({
      brandId,
      platformCode,
      emotionCategory,
      pageNo,
      pageSize,
      startIso: beijingDayStartIso(firstDay),
      endIso: beijingDayStartIso(dayAfter),
    })
    return {
      item: items.map(answer => {
        const content = answer.result_content ?? ''
        return {
          id: answer.search_result_id,
          title: answer.ref_title ?? '',
          url: answer.ref_url,
          date_time: toUnixSeconds(answer.completed_at),
          question: answer.question ?? '',
          summary: content.length > SUMMARY_LENGTH ? `${sliceText(content, 0, SUMMARY_LENGTH)}...` : content,
          platform: answer.platform_code,
          ...this.#readEvidence(answer.search_result_id, brandId),
        }
      }),
      page_info: { page_no: pageNo, page_size: pageSize, total_item_count: total },
    }
  }

  getAnswerDetail(id: string): EmotionAnswerDetail {
    const { searchResultRepo, questionRepo, productRepo } = this.repositories
    const answer = searchResultRepo.get(id)
    const { question_id, product_id } = answer
    const product = product_id ? productRepo.find(product_id) : undefined
    return {
      // The brand's question may have been edited since. It serves only old answers, which have no text of their own.
      question: answer.question || (question_id && questionRepo.find(question_id)?.question_content) || '',
      date_time: toUnixSeconds(answer.completed_at),
      platform: answer.platform_code,
      emotion: answer.sentiment,
      ...this.#readEvidence(id, answer.brand_id),
      ai_answer: answer.result_content ?? '',
      product_name: product?.name || '',
    }
  }

  getRelatedArticles(id: string, pageNo?: number, pageSize?: number): RelatedArticlePage {
    const { searchResultRepo, searchResultRefRepo } = this.repositories
    return findRelatedArticles(searchResultRefRepo, searchResultRepo.get(id), ...pageOr(pageNo, pageSize))
  }

  /** Returns the rows of one platform, or else the rows of every platform plus the all-platform totals. */
  #findRows(query: InsightWindow) {
    const { brandId, platformCode } = query
    return this.repositories.emotionIndexRepo.findByStats([brandId], platformCode, ...daysOf(query))
  }

  /** Returns what an answer says about the brand and how many pages it cites. */
  #readEvidence(answerId: string, brandId: string) {
    const { searchResultRefRepo, searchResultKeywordRepo } = this.repositories
    const urls = searchResultRefRepo.listBySearchResultId(answerId).map(({ ref_url }) => ref_url?.trim())
    const keywords = searchResultKeywordRepo.listBySearchResultIdAndProductIds(answerId, [brandId])
    const ofType = (type: number) => [
      ...new Set(keywords.flatMap(row => (row.sentiment_type === type && row.keyword ? row.keyword : []))),
    ]
    return {
      quote_articles: new Set(urls.filter(Boolean)).size,
      positive_keywords: ofType(1),
      negative_keywords: ofType(2),
    }
  }
}

/** Returns the first day of the range and the day after its last day. */
const daysOf = ({ startTime, endTime }: InsightWindow) =>
  [timestampToBeijingDate(startTime), addBeijingDays(timestampToBeijingDate(endTime), 1)] as const
