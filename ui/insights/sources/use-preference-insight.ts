import { preferenceInsightApi } from '../insights-api'
import { ALL_PLATFORMS, type InsightFilter } from '../use-insight-filter'
import { useFilteredSection, usePagedSection } from '../use-section'

export const usePreferenceInsight = (filter: InsightFilter) => ({
  overview: useFilteredSection('source-overview', filter, preferenceInsightApi.overview),
  distribution: useFilteredSection('source-distribution', filter, preferenceInsightApi.sourceDistribution),
  ranking: usePagedSection('website-ranking', filter, page =>
    preferenceInsightApi.websiteRank({ ...filter, ...page }),
  ),
})

/** Loads the cited articles of one website. */
export const usePreferenceDetail = (filter: InsightFilter, channelId: string) =>
  usePagedSection(
    'website-articles',
    filter,
    page =>
      preferenceInsightApi.websiteDetail({ platformCode: ALL_PLATFORMS, ...filter, channelId, ...page }),
    { variant: channelId },
  )
