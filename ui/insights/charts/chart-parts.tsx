import { type ReactNode, useEffect, useState } from 'react'
import { Waiting } from '../../kit/placeholders'
import { text } from '../../texts'
import { InsightEmptyState } from '../widgets'

const t = text('workspace')

const PALETTE_SIZE = 8

/** Returns the palette colour at a position from 0. It is a CSS variable, so it follows the theme without a redraw. */
export const chartColor = (position: number) => `var(--color-chart-${(position % PALETTE_SIZE) + 1})`

export const AXIS_STYLE = {
  axisLine: false,
  tickLine: false,
  tick: { fontSize: 12, fill: 'var(--color-muted-foreground)' },
}
export const GRID_STYLE = { strokeDasharray: '3 3', stroke: 'var(--color-border)' }
export const TOOLTIP_STYLE = { isAnimationActive: false, wrapperStyle: { zIndex: 10 } }

export const formatPercent = (value: number) => `${value}%`

/** The values that a chart draws. The first cell of each row names it. */
interface ChartTable {
  columns: string[]
  rows: (string | number)[][]
}

/** Fills its parent with a chart, its placeholder or its empty state. Screen readers get the values as a table. */
export function ChartFrame({
  label,
  table,
  loading,
  emptyText,
  children,
}: {
  label: string
  table: ChartTable
  loading: boolean
  emptyText?: string
  children: ReactNode
}) {
  if (loading) return <Waiting text={t('bi.loading')} className="h-auto flex-1" />
  if (!table.rows.length) return <InsightEmptyState title={emptyText} />
  return (
    <div className="relative flex-1">
      <div role="img" aria-label={label} className="absolute inset-0 select-none **:outline-none">
        <InTurn>{children}</InTurn>
      </div>
      {/* Outside the image, whose children screen readers skip. */}
      <div className="sr-only">
        <ChartDataTable caption={label} {...table} />
      </div>
    </div>
  )
}

let lastTurn: Promise<unknown> = Promise.resolve()

/** Mounts one chart per frame. Each takes tens of milliseconds, and several at once would hold up input. */
function InTurn({ children }: { children: ReactNode }) {
  const [hasTurn, setHasTurn] = useState(false)
  useEffect(() => {
    lastTurn = lastTurn.then(() => {
      setHasTurn(true)
      return new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
    })
  }, [])
  return hasTurn && children
}

// biome-ignore-start lint/suspicious/noArrayIndexKey: cells have no identity besides their position
const ChartDataTable = ({ caption, columns, rows }: ChartTable & { caption: string }) => (
  <table>
    <caption>{caption}</caption>
    <thead>
      <tr>
        {columns.map((name, column) => (
          <th key={column} scope="col">
            {name}
          </th>
        ))}
      </tr>
    </thead>
    <tbody>
      {rows.map(([name, ...values], row) => (
        <tr key={row}>
          <th scope="row">{name}</th>
          {values.map((value, column) => (
            <td key={column}>{value}</td>
          ))}
        </tr>
      ))}
    </tbody>
  </table>
)
// biome-ignore-end lint/suspicious/noArrayIndexKey: see above
