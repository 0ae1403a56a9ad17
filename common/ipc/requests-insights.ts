import { z } from 'zod'
import type * as Insight from '../insights'
import { unixSeconds } from '../schemas/forms'
import { brandId, nothing } from './guards'
import { request } from './request'

const inWindow = z.object({
  brandId,
  startTime: unixSeconds,
  endTime: unixSeconds,
  platformCode: z.string().default('all'),
})
const ofQuestions = inWindow.extend({ questionType: z.int().optional() })
const page = { pageNo: z.int().default(1), pageSize: z.int().default(10) }
const fullPage = { pageNo: z.int().min(1).default(1), pageSize: z.int().min(1).default(10) }

/** The dashboards' requests for the daily indices and the answers behind them. */
export const insightRequests = {
  'brand-indices:overview': request(ofQuestions).returns<Insight.BrandOverview>(),
  'brand-indices:competitorCompar': request(ofQuestions).returns<Insight.CompetitorComparison>(),
  'brand-indices:mentionRecords': request(
    ofQuestions.extend({
      mentionType: z.enum(['mentioned', 'unmentioned']).default('mentioned'),
      ...fullPage,
    }),
  ).returns<Insight.MentionRecordPage>(),
  'brand-indices:answerDetail': request(
    z.object({ resultId: z.string() }),
  ).returns<Insight.MentionAnswerDetail | null>(),
  'brand-indices:relatedArticles': request(
    z.object({ resultId: z.string(), ...page }),
  ).returns<Insight.RelatedArticlePage>(),
  'brand-indices:reanalyze': request(
    z.object({ brandId, resultId: z.string() }),
  ).returns<Insight.Reanalysis>(),

  'emotion:overview': request(inWindow).returns<Insight.EmotionOverview>(),
  'emotion:exponentialTrend': request(inWindow).returns<Insight.EmotionTrend>(),
  'emotion:keywordCloud': request(inWindow).returns<Insight.KeywordCloud>(),
  'emotion:platformCompare': request(inWindow).returns<Insight.PlatformEmotions>(),
  'emotion:competitorRank': request(inWindow).returns<Insight.CompetitorEmotions>(),
  'emotion:answers': request(
    inWindow.extend({ emotionCategory: z.literal([0, 1, 2, 3]).optional(), ...page }),
  ).returns<Insight.EmotionAnswerPage>(),
  'emotion:answerDetail': request(z.object({ id: z.string() })).returns<Insight.EmotionAnswerDetail>(),
  'emotion:relatedArticles': request(
    z.object({ id: z.string(), ...page }),
  ).returns<Insight.RelatedArticlePage>(),

  'preference-indices:overview': request(ofQuestions).returns<Insight.SourceOverview>(),
  'preference-indices:sourceDistribution': request(ofQuestions).returns<Insight.SourceDistribution>(),
  'preference-indices:websiteRank': request(ofQuestions.extend(fullPage)).returns<Insight.WebsiteRank>(),
  'preference-indices:websiteDetail': request(
    ofQuestions.extend({ channelId: z.string(), ...fullPage }),
  ).returns<Insight.WebsiteDetail>(),

  'analysis:queue': request(nothing).returns<Insight.AnalysisQueue>(),

  /** Rebuilds all indices. */
  'indices:backfill': request(nothing).returns<void>(),
}
