import { insightRequests } from '../../common/ipc/requests-insights'
import type { IpcRegistry } from '../../runtime/types'
import type { Analysis } from '../analysis/analysis'
import type { InsightReader } from '../analysis/insight-reader'
import { getSearchResultAnalysisService, readAnalysisQueue } from '../analysis/search-result-analysis-service'
import { registerRequests } from './register'

/** Registers the handlers for the dashboards. */
export function registerInsightRequests(
  ipc: IpcRegistry,
  analysis: Analysis,
  reader: Pick<InsightReader, 'read'>,
) {
  const { brandInsights: brand, emotionInsights: emotion, indices } = analysis

  registerRequests(ipc, insightRequests, {
    'brand-indices:overview': query => reader.read('mentionOverview', query),
    'brand-indices:competitorCompar': query => reader.read('mentionCompetitors', query),
    'brand-indices:mentionRecords': query => reader.read('mentionRecords', query),
    'brand-indices:answerDetail': ({ resultId }) => brand.getAnswerDetail(resultId),
    'brand-indices:relatedArticles': ({ resultId, pageNo, pageSize }) =>
      brand.getRelatedArticles(resultId, pageNo, pageSize),
    'brand-indices:reanalyze': ({ resultId }) => getSearchResultAnalysisService().reanalyze(resultId),

    'emotion:overview': query => reader.read('emotionOverview', query),
    'emotion:exponentialTrend': query => reader.read('emotionTrend', query),
    'emotion:keywordCloud': query => reader.read('emotionKeywords', query),
    'emotion:platformCompare': query => reader.read('emotionPlatforms', query),
    'emotion:competitorRank': query => reader.read('emotionCompetitors', query),
    'emotion:answers': query => reader.read('emotionAnswers', query),
    'emotion:answerDetail': ({ id }) => emotion.getAnswerDetail(id),
    'emotion:relatedArticles': ({ id, pageNo, pageSize }) => emotion.getRelatedArticles(id, pageNo, pageSize),

    'preference-indices:overview': query => reader.read('sourceOverview', query),
    'preference-indices:sourceDistribution': query => reader.read('sourceDistribution', query),
    'preference-indices:websiteRank': query => reader.read('websiteRank', query),
    'preference-indices:websiteDetail': query => reader.read('websiteDetail', query),

    'analysis:queue': () => readAnalysisQueue(analysis.repositories),
    'indices:backfill': () => indices.backfillIndices(),
  })
}
