import { memo } from 'react'
import { Area, AreaChart, CartesianGrid, ResponsiveContainer, Tooltip, XAxis, YAxis } from 'recharts'
import { ChartTooltip } from '../../kit/chart-notes'
import { text } from '../../texts'
import { AXIS_STYLE, ChartFrame, GRID_STYLE, TOOLTIP_STYLE } from './chart-parts'
import { formatChartDate, pivotChartData, type TrendRow, type TrendSeries } from './trend-data'

const t = text('workspace')

const MAX_DATE_LABELS = 10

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
      ...values.map(value => (value === undefined ? '-' : formatValue(value))),
    ]),
  }
  // The axis measures every label that it is offered, so it gets only a few, counted back from the last day.
  const step = Math.ceil(rows.length / MAX_DATE_LABELS)
  const labelledDates = rows
    .map(({ date }) => date)
    .filter((_, index) => (rows.length - 1 - index) % step === 0)
  // Around a constant value the automatic axis would reach impossible values such as 102%.
  const isFlat = new Set(series.flatMap(({ points }) => points.map(({ rate }) => rate))).size === 1
  const entriesOf = ({ values }: TrendRow) =>
    series.flatMap(({ name, color }, index) => {
      const value = values[index]
      return value === undefined ? [] : [{ name, color, value: formatValue(value) }]
    })

  return (
    <ChartFrame
      label={t('bi.chartAriaLabel')}
      table={table}
      loading={loading}
      emptyText={t('bi.noDataTrend')}
    >
      <ResponsiveContainer>
        <AreaChart data={rows} margin={{ top: 12, right: 12 }} accessibilityLayer={false}>
          <CartesianGrid vertical={false} {...GRID_STYLE} />
          <XAxis
            dataKey="date"
            ticks={labelledDates}
            {...AXIS_STYLE}
            height={24}
            tickMargin={6}
            minTickGap={20}
            padding={{ left: 12, right: 12 }}
          />
          <YAxis
            {...AXIS_STYLE}
            width={44}
            domain={ticks ? [ticks[0], ticks.at(-1)!] : [isFlat ? 0 : 'auto', 'auto']}
            ticks={ticks}
            allowDecimals={allowDecimals}
            tickFormatter={value => formatValue(value)}
          />
          <Tooltip
            {...TOOLTIP_STYLE}
            cursor={{ stroke: 'var(--color-border-strong)' }}
            content={({ payload: [hovered] }) =>
              hovered && <ChartTooltip title={hovered.payload.date} entries={entriesOf(hovered.payload)} />
            }
          />
          {series.map(({ name, color }, index) => (
            <Area
              key={name}
              dataKey={`values[${index}]`}
              type="monotone"
              stroke={color}
              strokeWidth={2}
              fill={color}
              fillOpacity={0.15}
              activeDot={{ fill: color, stroke: 'var(--color-card)' }}
              connectNulls
              isAnimationActive={false}
            />
          ))}
        </AreaChart>
      </ResponsiveContainer>
    </ChartFrame>
  )
})
