import { PublishRecordLists } from '../db/publish-record-lists'
import { BrandIndexService } from './brand-index-service'
import { EmotionService } from './emotion-service'
import { PreferenceInsightService } from './preference-insight-service'
import type { AnalysisRepositories } from './repositories'

/** The dashboard queries whose time grows with the number of days, answers or cited websites. */
export function slowQueries(repositories: AnalysisRepositories) {
  const brand = new BrandIndexService(repositories)
  const emotion = new EmotionService(repositories)
  const sources = new PreferenceInsightService(repositories)
  const records = new PublishRecordLists(repositories.db)
  return {
    answerBasis: brand.getAnswerBasis.bind(brand),
    mentionOverview: brand.computeOverview.bind(brand),
    mentionCompetitors: brand.computeCompetitorCompar.bind(brand),
    mentionRecords: brand.getMentionRecords.bind(brand),
    emotionOverview: emotion.getOverview.bind(emotion),
    emotionTrend: emotion.getExponentialTrend.bind(emotion),
    emotionKeywords: emotion.getKeywordCloud.bind(emotion),
    emotionPlatforms: emotion.getPlatformCompare.bind(emotion),
    emotionCompetitors: emotion.getCompetitorRank.bind(emotion),
    emotionAnswers: emotion.getAnswers.bind(emotion),
    sourceOverview: sources.getOverview.bind(sources),
    sourceDistribution: sources.getSourceDistribution.bind(sources),
    websiteRank: sources.getWebsiteRank.bind(sources),
    websiteDetail: sources.getWebsiteDetail.bind(sources),
    publishRecords: records.listByBrand.bind(records),
  }
}

export type SlowQueries = ReturnType<typeof slowQueries>

export interface SlowQueryRequest {
  name: keyof SlowQueries
  query: unknown
}
