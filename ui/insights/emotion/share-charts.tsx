import { memo, type ReactNode, useState } from 'react'
import { Bar, BarChart, CartesianGrid, ResponsiveContainer, Tooltip, XAxis, YAxis } from 'recharts'
import type { CompetitorEmotions, PlatformEmotions } from '../../../common/insights'
import { getPlatformName } from '../../../common/platform-names'
import { Button } from '../../kit/button'
import { ChartLegend, ChartTooltip } from '../../kit/chart-notes'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { AXIS_STYLE, ChartFrame, formatPercent, GRID_STYLE, TOOLTIP_STYLE } from '../charts/chart-parts'
import type { Section } from '../use-section'
import { CardBody, DataCard } from '../widgets'
import { type RankRow, type RankSort, toRankRows, truncateName } from './chart-data'
import { EMOTION_ORDER, EMOTIONS } from './emotions'

const t = text('workspace')

const SERIES = EMOTION_ORDER.map(emotion => EMOTIONS[emotion]).map(({ name, color }) => ({
  key: name,
  name: t(`AIEmotionAnalysis.emotionTable.${name}`),
  color,
}))
const SERIES_NAMES = SERIES.map(({ name }) => name)

type Shares = { name: string } & Record<(typeof SERIES)[number]['key'], number>

const entriesOf = (row: Shares) =>
  SERIES.map(({ key, name, color }) => ({ name, color, value: formatPercent(row[key]) }))
const cellsOf = (row: Shares) => [row.name, ...entriesOf(row).map(({ value }) => value)]

const PERCENT_AXIS = {
  ...AXIS_STYLE,
  type: 'number' as const,
  domain: [0, 100],
  ticks: [0, 25, 50, 75, 100],
  tickFormatter: formatPercent,
}

/** Stacks the three shares of each row. The children are the grid and the axes. */
const StackedBars = ({
  rows,
  layout,
  children,
}: {
  rows: Shares[]
  /** The direction in which the rows follow each other. */
  layout: 'horizontal' | 'vertical'
  children: ReactNode
}) => (
  <ResponsiveContainer>
    <BarChart data={rows} layout={layout} margin={{ top: 8, right: 16 }} accessibilityLayer={false}>
      {children}
      <Tooltip
        {...TOOLTIP_STYLE}
        cursor={false}
        content={({ payload: [hovered] }) =>
          hovered && <ChartTooltip title={hovered.payload.name} entries={entriesOf(hovered.payload)} />
        }
      />
      {SERIES.map(({ key, color }) => (
        <Bar
          key={key}
          dataKey={key}
          stackId="shares"
          fill={color}
          maxBarSize={layout === 'horizontal' ? 32 : 20}
          radius={key !== 'negative' ? 0 : layout === 'horizontal' ? [4, 4, 0, 0] : [0, 4, 4, 0]}
          isAnimationActive={false}
        />
      ))}
    </BarChart>
  </ResponsiveContainer>
)

export const EmotionPlatformCompare = memo(function EmotionPlatformCompare({
  data,
  loading,
}: Section<PlatformEmotions>) {
  const title = t('AIEmotionAnalysis.platformComparison')
  const rows = (data?.items ?? []).map(item => ({ ...item, name: getPlatformName(item.platform) }))
  const table = {
    columns: [t('AIEmotionAnalysis.emotionTable.platform'), ...SERIES_NAMES],
    rows: rows.map(cellsOf),
  }
  return (
    <DataCard title={title}>
      <CardBody className="h-73 px-3">
        <ChartFrame label={title} table={table} loading={loading}>
          <StackedBars rows={rows} layout="horizontal">
            <CartesianGrid vertical={false} {...GRID_STYLE} />
            <XAxis
              dataKey="name"
              {...AXIS_STYLE}
              interval={0}
              height={44}
              tick={tick => <PlatformTick {...tick} />}
            />
            <YAxis {...PERCENT_AXIS} width={44} />
          </StackedBars>
        </ChartFrame>
        {!loading && rows.length > 0 && (
          <ChartLegend entries={SERIES} shape="square" className="justify-center" />
        )}
      </CardBody>
    </DataCard>
  )
})

const PLATFORM_LABEL_WIDTH = 60

interface Tick {
  x: number | string
  y: number | string
}

/** Labels are slanted when the columns are too narrow for them, so that no platform loses its name. */
function PlatformTick({
  x,
  y,
  width,
  visibleTicksCount,
  payload,
}: Tick & { width?: number | string; visibleTicksCount: number; payload: { value: string } }) {
  const fits = Number(width) / visibleTicksCount >= PLATFORM_LABEL_WIDTH
  return (
    <text
      {...AXIS_STYLE.tick}
      transform={`translate(${x} ${y}) ${fits ? 'translate(0 12)' : 'translate(10 4) rotate(-35)'}`}
      textAnchor={fits ? 'middle' : 'end'}
    >
      {payload.value}
    </text>
  )
}

const SORT_ARROWS = { none: '↕', desc: '↓', asc: '↑' }
const RANK_ROW_HEIGHT = 30

export const EmotionRank = memo(function EmotionRank({
  data,
  loading,
  brandId,
}: Section<CompetitorEmotions> & { brandId: string }) {
  const [sort, setSort] = useState<RankSort>()
  function sortBy(key: RankSort['key']) {
    const direction = sort?.key === key && sort.direction === 'desc' ? 'asc' : 'desc'
    setSort({ key, direction })
    tracker.track('workspace_emotion_analysis_rank_sort', {
      brand_id: brandId,
      sort_key: key,
      sort_direction: direction,
    })
  }
  const sortButtons = (['positive', 'negative'] as const).map(key => (
    <Button
      key={key}
      variant="ghost"
      size="xs"
      aria-pressed={sort?.key === key}
      className="aria-pressed:text-primary"
      onClick={() => sortBy(key)}
    >
      {t(`AIEmotionAnalysis.rankTable.${key}`)} {SORT_ARROWS[sort?.key === key ? sort.direction : 'none']}
    </Button>
  ))

  const title = t('AIEmotionAnalysis.rank')
  const rows = toRankRows(data?.items ?? [], sort)
  const table = {
    columns: [t('AIEmotionAnalysis.rankTable.index'), t('AIEmotionAnalysis.rankTable.name'), ...SERIES_NAMES],
    rows: rows.map(row => [row.rank, ...cellsOf(row)]),
  }
  return (
    <DataCard title={title} extra={<div className="-mr-2 flex">{sortButtons}</div>}>
      <CardBody className="min-h-73 pr-3" style={{ height: (rows.length + 2) * RANK_ROW_HEIGHT }}>
        <ChartFrame label={title} table={table} loading={loading}>
          <StackedBars rows={rows} layout="vertical">
            <CartesianGrid horizontal={false} {...GRID_STYLE} />
            <XAxis {...PERCENT_AXIS} height={24} interval="equidistantPreserveStart" />
            <YAxis
              type="category"
              dataKey="rank"
              {...AXIS_STYLE}
              width={120}
              interval={0}
              tick={({ y, index }) => <RankTick y={y} row={rows[index]} />}
            />
          </StackedBars>
        </ChartFrame>
      </CardBody>
    </DataCard>
  )
})

const RANK_NAME_WIDTH = 95

/** `row` is missing for one render when the ranking gets shorter, because the axis updates after its parent. */
const RankTick = ({ y, row }: Pick<Tick, 'y'> & { row: RankRow | undefined }) =>
  row && (
    <text x={0} y={y} dy={4} fontSize={12} className={row.tag ? 'fill-primary' : 'fill-foreground'}>
      <title>{[row.name, ...entriesOf(row).map(({ name, value }) => `${name}: ${value}`)].join('\n')}</title>
      <tspan className="font-medium">{row.rank}</tspan>
      <tspan dx={8} className={row.tag ? 'font-semibold' : 'fill-muted-foreground'}>
        {truncateName(row.name, RANK_NAME_WIDTH)}
      </tspan>
    </text>
  )
