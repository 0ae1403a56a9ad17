import { useMemo } from 'react'
import type * as Insight from '../../../common/insights'
import { ChartLegend } from '../../kit/chart-notes'
import { formatWithDefault } from '../../kit/format'
import { MetricCard } from '../../kit/metric-card'
import { Segmented } from '../../kit/segmented'
import { text } from '../../texts'
import { formatPercent } from '../charts/chart-parts'
import { BrandTrendChart } from '../charts/trend-chart'
import { WordCloud } from '../charts/word-cloud'
import type { Section } from '../use-section'
import { CardBody, DataCard, OverviewSection } from '../widgets'
import { toCloudWords, toTrendSeries } from './chart-data'
import { type KeywordEmotion, NEGATIVE, POSITIVE } from './emotions'

const t = text('workspace')

/** The automatic axis would reach 12 on a scale that ends at 10. */
const SCORE_TICKS = [0, 2, 4, 6, 8, 10]

const METRIC_CARDS = [
  { key: 'positiveEmotionRatio', field: 'positive', unit: '%' },
  { key: 'negativeEmotionRatio', field: 'negative', unit: '%' },
  { key: 'emotionScore', field: 'emotional_score', unit: ' / 10' },
] as const

export function EmotionOverview({ data, loading }: Section<Insight.EmotionOverview>) {
  // Without an answer that speaks of the brand, the score is 0, which would be the worst.
  const hasAnswers = !!data && data.positive + data.neutral + data.negative > 0
  return (
    <OverviewSection
      title={t('AIEmotionAnalysis.dashboardTitle')}
      countLabel={t('bi.aiConversationCount')}
      count={loading && !data ? undefined : formatWithDefault(data?.conversation_total_count)}
    >
      {METRIC_CARDS.map(({ key, field, unit }) => (
        <MetricCard
          key={key}
          label={t(`AIEmotionAnalysis.dashboard.${key}`)}
          value={formatWithDefault(hasAnswers ? data[field] : undefined, unit)}
          loading={loading}
        />
      ))}
    </OverviewSection>
  )
}

export function EmotionTrend({ data, loading }: Section<Insight.EmotionTrend>) {
  const { series, isPercent } = useMemo(() => toTrendSeries(data), [data])
  return (
    <DataCard title={t('AIEmotionAnalysis.trend')} extra={<ChartLegend entries={series} />}>
      <CardBody className="h-80 px-3">
        <BrandTrendChart
          series={series}
          loading={loading}
          formatValue={isPercent ? formatPercent : String}
          ticks={isPercent ? undefined : SCORE_TICKS}
        />
      </CardBody>
    </DataCard>
  )
}

const KEYWORD_OPTIONS = [
  { value: POSITIVE, label: t('AIEmotionAnalysis.keywordsCloudPositiveButton') },
  { value: NEGATIVE, label: t('AIEmotionAnalysis.keywordsCloudNegativeButton') },
] as const

export function EmotionKeywordCloud({
  data,
  loading,
  emotion,
  onEmotionChange,
}: Section<Insight.KeywordCloud> & {
  emotion: KeywordEmotion
  onEmotionChange: (emotion: KeywordEmotion) => void
}) {
  const words = useMemo(() => toCloudWords(data, emotion), [data, emotion])
  const title = t('AIEmotionAnalysis.keywordsCloud')
  return (
    <DataCard
      title={title}
      extra={
        <Segmented
          aria-label={title}
          className="h-7 *:text-caption"
          options={KEYWORD_OPTIONS}
          value={emotion}
          onValueChange={onEmotionChange}
          onReselect={onEmotionChange}
        />
      }
    >
      <CardBody className="h-70 px-3">
        <WordCloud
          label={title}
          words={words}
          loading={loading}
          // Without a reply, nothing is known about negative keywords.
          emptyText={data && emotion === NEGATIVE ? t('AIEmotionAnalysis.negativeWordsEmpty') : undefined}
        />
      </CardBody>
    </DataCard>
  )
}
