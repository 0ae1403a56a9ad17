import { insightRequests } from '../../common/ipc/requests-insights'
import type { IpcRegistry } from '../../runtime/types'
import { BrandIndexService } from '../analysis/brand-index-service'
import { EmotionService } from '../analysis/emotion-service'
import { IndexAggregationService } from '../analysis/index-aggregation-service'
import { PreferenceInsightService } from '../analysis/preference-insight-service'
import type { AnalysisRepositories } from '../analysis/repositories'
import { getSearchResultAnalysisService } from '../analysis/search-result-analysis-service'
import { registerRequests } from './register'

/** What the dashboards show. */
export function registerInsightRequests(ipc: IpcRegistry, repositories: AnalysisRepositories) {
  const brand = new BrandIndexService(repositories)
  const emotion = new EmotionService(repositories)
  const sources = new PreferenceInsightService(repositories)
  const indices = new IndexAggregationService(repositories)

  registerRequests(ipc, insightRequests, {
    'brand-indices:overview': query => brand.computeOverview(query),
    'brand-indices:competitorCompar': query => brand.computeCompetitorCompar(query),
    'brand-indices:mentionRecords': query => brand.getMentionRecords(query),
    'brand-indices:answerDetail': ({ resultId }) => brand.getAnswerDetail(resultId),
    'brand-indices:relatedArticles': ({ resultId, pageNo, pageSize }) =>
      brand.getRelatedArticles(resultId, pageNo, pageSize),
    'brand-indices:reanalyze': ({ resultId }) => getSearchResultAnalysisService().reanalyze(resultId),

    'emotion:overview': query => emotion.getOverview(query),
    'emotion:exponentialTrend': query => emotion.getExponentialTrend(query),
    'emotion:keywordCloud': query => emotion.getKeywordCloud(query),
    'emotion:platformCompare': query => emotion.getPlatformCompare(query),
    'emotion:competitorRank': query => emotion.getCompetitorRank(query),
    'emotion:answers': query => emotion.getAnswers(query),
    'emotion:answerDetail': ({ id }) => emotion.getAnswerDetail(id),
    'emotion:relatedArticles': ({ id, pageNo, pageSize }) => emotion.getRelatedArticles(id, pageNo, pageSize),

    'preference-indices:overview': query => sources.getOverview(query),
    'preference-indices:sourceDistribution': query => sources.getSourceDistribution(query),
    'preference-indices:websiteRank': query => sources.getWebsiteRank(query),
    'preference-indices:websiteDetail': query => sources.getWebsiteDetail(query),

    'indices:backfill': () => indices.backfillIndices(),
  })
}
