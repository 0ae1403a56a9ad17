import { memo, useState } from 'react'
import type { CompetitorEmotions, PlatformEmotions } from '../../../common/insights'
import { getPlatformName } from '../../../common/platform-names'
import { Button } from '../../kit/button'
import { ChartLegend, ChartTooltip } from '../../kit/chart-notes'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { ChartFrame, formatPercent } from '../charts/chart-parts'
import { linearScale, type Size } from '../charts/geometry'
import { GridLine, Plot, VALUE_AXIS_WIDTH, ValueAxis } from '../charts/plot'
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

const tooltipOf = (row: Shares) => <ChartTooltip title={row.name} entries={entriesOf(row)} />

const PERCENT_TICKS = [0, 25, 50, 75, 100]
const BAR_RADIUS = 4

/** Stacks the three shares from the origin to the right. `length` is that of 100%. */
function StackedBar({
  row,
  length,
  thickness,
  transform,
}: {
  row: Shares
  length: number
  thickness: number
  transform: string
}) {
  const lengths = SERIES.map(({ key }) => (row[key] * length) / 100)
  return (
    <g data-slot="share-bar" transform={`${transform} translate(0 ${-thickness / 2})`}>
      {SERIES.map(({ key, color }, index) => {
        const start = lengths.slice(0, index).reduce((sum, part) => sum + part, 0)
        const r = key === 'negative' ? Math.min(BAR_RADIUS, lengths[index], thickness / 2) : 0
        const end = `a${r},${r} 0 0 1 ${r},${r}v${thickness - 2 * r}a${r},${r} 0 0 1 ${-r},${r}`
        return <path key={key} d={`M${start},0h${lengths[index] - r}${end}H${start}Z`} fill={color} />
      })}
    </g>
  )
}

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
          {size => <PlatformColumns rows={rows} size={size} />}
        </ChartFrame>
        {!loading && rows.length > 0 && (
          <ChartLegend entries={SERIES} shape="square" className="justify-center" />
        )}
      </CardBody>
    </DataCard>
  )
})

const PLATFORM_LABEL_WIDTH = 60

function PlatformColumns({ rows, size }: { rows: Shares[]; size: Size }) {
  const area = { left: VALUE_AXIS_WIDTH, right: size.width - 16, top: 8, bottom: size.height - 44 }
  const band = (area.right - area.left) / rows.length
  // Labels are slanted when the columns are too narrow for them, so that no platform loses its name.
  const labelsFit = band >= PLATFORM_LABEL_WIDTH
  return (
    <Plot
      size={size}
      area={area}
      rowAt={({ x }) => Math.floor((x - area.left) / band)}
      tooltipOf={index => tooltipOf(rows[index])}
    >
      <ValueAxis
        area={area}
        ticks={PERCENT_TICKS}
        yOf={linearScale(0, 100, area.bottom, area.top)}
        format={formatPercent}
      />
      {rows.map((row, index) => (
        <g key={index} transform={`translate(${area.left + (index + 0.5) * band} ${area.bottom})`}>
          <StackedBar
            row={row}
            length={area.bottom - area.top}
            thickness={Math.min(32, 0.8 * band)}
            transform="rotate(-90)"
          />
          <text
            transform={labelsFit ? 'translate(0 20)' : 'translate(10 12) rotate(-35)'}
            textAnchor={labelsFit ? 'middle' : 'end'}
          >
            {row.name}
          </text>
        </g>
      ))}
    </Plot>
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
          {size => <RankBars rows={rows} size={size} />}
        </ChartFrame>
      </CardBody>
    </DataCard>
  )
})

const RANK_NAME_WIDTH = 95
const PERCENT_LABEL_WIDTH = 36

function RankBars({ rows, size }: { rows: RankRow[]; size: Size }) {
  const area = { left: 120, right: size.width - 16, top: 8, bottom: size.height - 24 }
  const band = (area.bottom - area.top) / rows.length
  const xOf = linearScale(0, 100, area.left, area.right)
  const labelStep = xOf(25) - xOf(0) < PERCENT_LABEL_WIDTH ? 50 : 25
  return (
    <Plot
      size={size}
      area={area}
      rowAt={({ y }) => Math.floor((y - area.top) / band)}
      tooltipOf={index => tooltipOf(rows[index])}
    >
      {PERCENT_TICKS.map(value => (
        <g key={value}>
          <GridLine x1={xOf(value)} x2={xOf(value)} y1={area.top} y2={area.bottom} />
          <text x={xOf(value)} y={area.bottom + 17} textAnchor="middle">
            {value % labelStep === 0 && formatPercent(value)}
          </text>
        </g>
      ))}
      {rows.map((row, index) => (
        <g key={row.rank} transform={`translate(0 ${area.top + (index + 0.5) * band})`}>
          <RankLabel row={row} />
          <StackedBar
            row={row}
            length={area.right - area.left}
            thickness={20}
            transform={`translate(${area.left})`}
          />
        </g>
      ))}
    </Plot>
  )
}

const RankLabel = ({ row }: { row: RankRow }) => (
  <text dy={4} className={row.tag ? 'fill-primary' : 'fill-foreground'}>
    <title>{[row.name, ...entriesOf(row).map(({ name, value }) => `${name}: ${value}`)].join('\n')}</title>
    <tspan className="font-medium">{row.rank}</tspan>
    <tspan dx={8} className={row.tag ? 'font-semibold' : 'fill-muted-foreground'}>
      {truncateName(row.name, RANK_NAME_WIDTH)}
    </tspan>
  </text>
)
