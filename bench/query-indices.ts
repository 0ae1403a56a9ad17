import { MS_PER_DAY } from '../common/business-day'
import { BrandIndexService } from '../main/analysis/brand-index-service'
import { EmotionService } from '../main/analysis/emotion-service'
import { IndexAggregationService } from '../main/analysis/index-aggregation-service'
import { PreferenceInsightService } from '../main/analysis/preference-insight-service'
import { analysisRepositories } from '../main/analysis/repositories'
import { BRAND_ID, LAST_DAY, withAnswers } from './support/answers'
import { fastest } from './support/figures'
import { report } from './support/report'
import { millisecondsInShell } from './support/shell'

export default async function queryIndices() {
  const amounts = { answers: 10_000, days: 365, competitors: 10, references: 8 }
  await withAnswers(amounts, (db, file, statementsOf) => {
    const repositories = analysisRepositories(db)
    const full = fastest(() => new IndexAggregationService(repositories).backfillIndices(), 1)
    report('10,000 answers with 80,000 references counted anew', `${full.toFixed(0)} ms`)
    db.pragma('wal_checkpoint(TRUNCATE)')

    const mentions = new BrandIndexService(repositories)
    const emotions = new EmotionService(repositories)
    const sources = new PreferenceInsightService(repositories)
    const year = {
      brandId: BRAND_ID,
      platformCode: 'all',
      startTime: (LAST_DAY - 364 * MS_PER_DAY) / 1000,
      endTime: LAST_DAY / 1000,
    }
    const page = { pageNo: 1, pageSize: 10 }
    const queries = {
      'mentions: overview': () => mentions.computeOverview(year),
      'mentions: competitors': () => mentions.computeCompetitorCompar(year),
      'mentions: records': () => mentions.getMentionRecords({ ...year, ...page, mentionType: 'mentioned' }),
      'emotions: overview': () => emotions.getOverview(year),
      'emotions: trend': () => emotions.getExponentialTrend(year),
      'emotions: keywords': () => emotions.getKeywordCloud(year),
      'emotions: platforms': () => emotions.getPlatformCompare(year),
      'emotions: competitors': () => emotions.getCompetitorRank(year),
      'emotions: answers': () => emotions.getAnswers({ ...year, ...page }),
      'sources: overview': () => sources.getOverview(year),
      'sources: distribution': () => sources.getSourceDistribution(year),
      'sources: ranking': () => sources.getWebsiteRank({ ...year, ...page }),
      'sources: articles': () => sources.getWebsiteDetail({ ...year, ...page, channelId: 'channel-7' }),
    }
    for (const [name, query] of Object.entries(queries)) {
      const time = fastest(query)
      const shell = millisecondsInShell(file, `${statementsOf(query).join(';')};`)
      report(name, `${time.toFixed(0)} ms, its SQL in the sqlite3 shell ${shell.toFixed(0)} ms`)
    }
  })
}
