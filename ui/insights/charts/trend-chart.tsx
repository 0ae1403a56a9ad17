import { memo } from 'react'
import { ChartTooltip } from '../../kit/chart-notes'
import { formatWithDefault } from '../../kit/format'
import { text } from '../../texts'
import { ChartFrame } from './chart-parts'
import { linearScale, monotonePath, type Point, roundTicks, type Size } from './geometry'
import { Plot, VALUE_AXIS_WIDTH, ValueAxis } from './plot'
import { formatChartDate, pivotChartData, type TrendRow, type TrendSeries } from './trend-data'

const t = text('workspace')

const MAX_DATE_LABELS = 10
const DATE_LABEL_WIDTH = 64
/** The distance of the first and the last date from the ends of the grid lines. */
const INSET = 12

/** One filled line for each series. Callers memoize `series`, so the chart is drawn once for each change of data. */
export const BrandTrendChart = memo(function BrandTrendChart({
  series,
  loading,
  formatValue = String,
  allowDecimals = true,
  ticks,
}: {
  series: TrendSeries[]
  loading: boolean
  formatValue?: (value: number) => string
  /** False keeps the value axis to whole numbers. */
  allowDecimals?: boolean
  /** Fixes the value axis to these steps, for values on a closed scale. */
  ticks?: number[]
}) {
  const rows = pivotChartData(series).map(row => ({ ...row, date: formatChartDate(row.date) }))
  const table = {
    columns: [t('bi.tableHeader.date'), ...series.map(({ name }) => name)],
    rows: rows.map(({ date, values }) => [
      date,
      ...values.map(value => formatWithDefault(value, formatValue)),
    ]),
  }
  const rates = series.flatMap(({ points }) => points.map(({ rate }) => rate))
  return (
    <ChartFrame
      label={t('bi.chartAriaLabel')}
      table={table}
      loading={loading}
      emptyText={t('bi.noDataTrend')}
    >
      {size => (
        <TrendPlot
          size={size}
          series={series}
          rows={rows}
          formatValue={formatValue}
          ticks={ticks ?? roundTicks(rates, allowDecimals)}
        />
      )}
    </ChartFrame>
  )
})

function TrendPlot({
  size,
  series,
  rows,
  ticks,
  formatValue,
}: {
  size: Size
  series: TrendSeries[]
  rows: TrendRow[]
  ticks: number[]
  formatValue: (value: number) => string
}) {
  const area = { left: VALUE_AXIS_WIDTH, right: size.width - 12, top: 12, bottom: size.height - 24 }
  const [start, end, lastRow] = [area.left + INSET, area.right - INSET, rows.length - 1]
  const xOf = linearScale(0, lastRow, start, end)
  const yOf = linearScale(ticks[0], ticks.at(-1)!, area.bottom, area.top)
  const rowAt = ({ x }: Point) =>
    Math.max(0, Math.min(lastRow, Math.round(linearScale(start, end, 0, lastRow)(x))))
  const labelStep = Math.ceil(
    Math.max(rows.length / MAX_DATE_LABELS, (lastRow * DATE_LABEL_WIDTH) / (end - start)),
  )

  const pointsOf = (position: number) =>
    rows.flatMap(({ values }, row) =>
      values[position] === undefined ? [] : [{ x: xOf(row), y: yOf(values[position]) }],
    )
  const entriesOf = (row: number) =>
    series.flatMap(({ name, color }, position) => {
      const value = rows[row].values[position]
      return value === undefined ? [] : [{ name, color, value: formatValue(value), y: yOf(value) }]
    })
  const markerOf = (row: number) => (
    <g transform={`translate(${xOf(row)})`}>
      <line y1={area.top} y2={area.bottom} className="stroke-border-strong" />
      {entriesOf(row).map(({ name, color, y }) => (
        <circle key={name} cy={y} r={4} fill={color} strokeWidth={2} className="stroke-card" />
      ))}
    </g>
  )

  return (
    <Plot
      size={size}
      area={area}
      rowAt={rowAt}
      markerOf={markerOf}
      tooltipOf={row => <ChartTooltip title={rows[row].date} entries={entriesOf(row)} />}
    >
      <ValueAxis area={area} ticks={ticks} yOf={yOf} format={formatValue} />
      {rows.map(
        ({ date }, row) =>
          // Counted back from the last day, so that it always has its label.
          (lastRow - row) % labelStep === 0 && (
            <text key={row} x={xOf(row)} y={area.bottom + 20} textAnchor="middle">
              {date}
            </text>
          ),
      )}
      {/* All fills lie beneath all lines, so that no series dims the line of another. */}
      {series.map(({ name, color }, position) => (
        <Fill key={name} points={pointsOf(position)} color={color} bottom={area.bottom} />
      ))}
      {series.map(({ name, color }, position) => (
        <Line key={name} points={pointsOf(position)} color={color} />
      ))}
    </Plot>
  )
}

const Fill = ({ points, color, bottom }: { points: Point[]; color: string; bottom: number }) =>
  points.length > 1 && (
    <path d={`${monotonePath(points)}V${bottom}H${points[0].x}Z`} fill={color} fillOpacity={0.15} />
  )

function Line({ points, color }: { points: Point[]; color: string }) {
  if (points.length < 2) return points[0] && <circle cx={points[0].x} cy={points[0].y} r={3} fill={color} />
  return <path data-slot="trend-line" d={monotonePath(points)} fill="none" stroke={color} strokeWidth={2} />
}
