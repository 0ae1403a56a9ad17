import { ChartColumn } from 'lucide-react'
import { useDeferredValue, useMemo, useState } from 'react'
import type { BrandOverview, CompetitorComparison } from '../../../common/insights'
import { cn } from '../../kit/cn'
import { formatWithDefault } from '../../kit/format'
import { MetricCard } from '../../kit/metric-card'
import { SkeletonRows } from '../../kit/placeholders'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { chartColor } from '../charts/chart-parts'
import { BrandTrendChart } from '../charts/trend-chart'
import { ALL_QUESTION_TYPES, type InsightFilter } from '../use-insight-filter'
import type { Section } from '../use-section'
import { CardBody, DataCard, InsightEmptyState, OverviewSection, RankBadge } from '../widgets'
import { METRIC_CARDS, type Metric } from './metrics'

const t = text('workspace')

/** Indexed by question type. */
const COUNT_LABELS = [
  'bi.recommendConversationCount',
  'bi.compareConversationCount',
  'bi.evaluationConversationCount',
] as const

export function BrandIndexDashboard({
  filter: { brandId, questionType = ALL_QUESTION_TYPES },
  overview,
  comparison,
}: {
  filter: InsightFilter
  overview: Section<BrandOverview>
  comparison: Section<CompetitorComparison>
}) {
  const [selected, setSelected] = useState<Metric>(METRIC_CARDS[1])
  // The pressed card lights up before the chart is drawn again.
  const shown = useDeferredValue(selected)
  const isFirstLoad = overview.loading && !overview.data
  const hasAnswers = !!overview.data?.ai_conversation_count

  function select(metric: Metric) {
    setSelected(metric)
    tracker.track('workspace_brand_insight_card_click', { brand_id: brandId, card_type: metric.type })
  }
  return (
    <>
      <OverviewSection
        title={t('bi.dashboardTitle')}
        countLabel={t(COUNT_LABELS[questionType] ?? 'bi.aiConversationCount')}
        count={isFirstLoad ? undefined : formatWithDefault(overview.data?.ai_conversation_count)}
      >
        {METRIC_CARDS.map(metric => (
          <MetricCard
            key={metric.type}
            label={metric.name}
            explanation={metric.explanation}
            value={formatWithDefault(hasAnswers ? overview.data?.[metric.field] : undefined, metric.format)}
            loading={isFirstLoad}
            selected={metric === selected}
            onSelect={() => select(metric)}
          />
        ))}
      </OverviewSection>
      <div className="grid gap-4 @2xl:grid-cols-[2fr_minmax(15rem,1fr)]">
        <Trend metric={shown} {...overview} />
        <BrandCompare metric={shown} hasAnswers={hasAnswers} {...comparison} />
      </div>
    </>
  )
}

function Trend({ metric, data, loading }: Section<BrandOverview> & { metric: Metric }) {
  const series = useMemo(
    () =>
      (data?.items ?? []).map((item, index) => ({
        name: item.brand_or_product_name,
        color: chartColor(index),
        points: item[metric.field],
      })),
    [data, metric],
  )
  return (
    <DataCard title={metric.chartTitle ?? metric.name}>
      <CardBody className="h-65 px-3">
        <BrandTrendChart
          series={series}
          loading={loading}
          formatValue={metric.format}
          allowDecimals={metric.isRate}
        />
      </CardBody>
    </DataCard>
  )
}

function BrandCompare({
  metric,
  hasAnswers,
  data,
  loading,
}: Section<CompetitorComparison> & { metric: Metric; hasAnswers: boolean }) {
  if (loading)
    return (
      <DataCard>
        <SkeletonRows rows={3} className="p-5" />
      </DataCard>
    )
  const brands = [...(data?.competitors[metric.ranking] ?? [])].sort(
    (a, b) => (b.rate ?? -1) - (a.rate ?? -1),
  )
  const scale = Math.max(1, ...brands.map(({ rate }) => rate ?? 0))
  return (
    <DataCard title={t('bi.competitorCompare')}>
      {brands.length ? (
        <ol className="mb-3 space-y-2.5 overflow-y-auto px-5 -outline-offset-2 @2xl:max-h-62">
          {brands.map(({ name, rate, tag: own }, index) => (
            <li key={index} className={cn('text-body-sm', own && 'font-semibold')}>
              <div className="flex items-center gap-2.5">
                <RankBadge position={index + 1} own={own} />
                <span title={name} className="flex-1 truncate">
                  {name}
                </span>
                <span title={rate === null ? '添加这个竞品之后还没有分析过回答' : undefined}>
                  {formatWithDefault(hasAnswers ? rate : null, metric.format)}
                </span>
              </div>
              <div className="mt-1.5 ml-7.5 h-1 rounded-full bg-elevated">
                <div
                  className={cn('h-full rounded-full', own ? 'bg-primary' : 'bg-muted-foreground/50')}
                  style={{ width: `${(100 * (rate ?? 0)) / scale}%` }}
                />
              </div>
            </li>
          ))}
        </ol>
      ) : (
        <InsightEmptyState icon={<ChartColumn />} title={t('bi.noDataCompare')} />
      )}
    </DataCard>
  )
}
