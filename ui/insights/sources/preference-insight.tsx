import { useMemo } from 'react'
import type { SourceDistribution, SourceOverview } from '../../../common/insights'
import { formatWithDefault } from '../../kit/format'
import { MetricCard } from '../../kit/metric-card'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useTrackScreen } from '../../usage/use-track-screen'
import { chartColor } from '../charts/chart-parts'
import { WordCloud } from '../charts/word-cloud'
import { DashboardNotices } from '../dashboard-notices'
import { InsightHeader, QUESTION_TYPE_OPTIONS } from '../insight-header'
import { type InsightFilter, useInsightFilter } from '../use-insight-filter'
import type { Section } from '../use-section'
import { CardBody, DataCard, InsightPage, OverviewSection } from '../widgets'
import { ArticlePublishTrackingPanel } from './publish-tracking-panel'
import { usePreferenceInsight } from './use-preference-insight'
import { PreferenceInsightRank } from './website-ranking'

const t = text('workspace')

/** The tab that shows which websites the AI answers cite. */
export function PreferenceInsight({ brandId }: { brandId: string }) {
  useTrackScreen('workspace_tab_preference', { brandId })
  const { filter, controls, moveToToday } = useInsightFilter('sources', brandId)
  return (
    <InsightPage brandId={brandId}>
      <InsightHeader
        title={t('pi.title')}
        subtitle={t('pi.subtitle')}
        questionTypeOptions={QUESTION_TYPE_OPTIONS}
        {...controls}
      />
      <DashboardNotices brandId={brandId} onReload={moveToToday} />
      <Sections filter={filter} />
    </InsightPage>
  )
}

function Sections({ filter }: { filter: InsightFilter }) {
  const { overview, distribution, ranking } = usePreferenceInsight(filter)
  return (
    <>
      <PreferenceInsightOverview {...overview} brandId={filter.brandId} />
      <PreferenceInsightCompare {...distribution} />
      <ArticlePublishTrackingPanel filter={filter} />
      <PreferenceInsightRank {...ranking} filter={filter} />
    </>
  )
}

const METRIC_CARDS = [
  { key: 'contentChannelCount', field: 'content_channel_id_count' },
  { key: 'articleCount', field: 'ref_article_count' },
  { key: 'maxReferenceCount', field: 'max_ref_article_count' },
] as const

const PreferenceInsightOverview = ({
  data,
  loading,
  brandId,
}: Section<SourceOverview> & { brandId: string }) => (
  <OverviewSection
    title={t('pi.overview.dashboardTitle')}
    countLabel={t('pi.overview.conversationCountLabel')}
    count={loading && !data ? undefined : formatWithDefault(data?.conversation_total_count)}
  >
    {METRIC_CARDS.map(({ key, field }) => (
      <MetricCard
        key={key}
        label={t(`pi.overview.${key}`)}
        value={formatWithDefault(data?.conversation_total_count ? data[field] : undefined)}
        loading={loading}
        onSelect={() =>
          tracker.track('workspace_preference_insight_card_click', { brand_id: brandId, card_type: key })
        }
      />
    ))}
  </OverviewSection>
)

// The chart colours alone are too pale for text.
const CLOUD_COLORS = [0, 2, 4, 3, 1].map(
  index => `color-mix(in srgb, ${chartColor(index)} 55%, var(--color-foreground))`,
)

function PreferenceInsightCompare({ data, loading }: Section<SourceDistribution>) {
  const title = t('pi.sourceDistribution.title')
  const words = useMemo(
    () =>
      (data?.items ?? []).map(({ keyword, weight }, index) => ({
        word: keyword,
        weight,
        color: CLOUD_COLORS[index % CLOUD_COLORS.length],
      })),
    [data],
  )
  return (
    <DataCard title={title}>
      <CardBody className="h-55 px-3 pb-5">
        <WordCloud label={title} words={words} loading={loading} />
      </CardBody>
    </DataCard>
  )
}
