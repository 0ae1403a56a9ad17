import type { ReactNode } from 'react'
import { Waiting } from '../../kit/placeholders'
import { useElementSize } from '../../kit/use-element-size'
import { useGrowingCount } from '../../kit/use-growing-count'
import { text } from '../../texts'
import { InsightEmptyState } from '../widgets'
import type { Size } from './geometry'

const t = text('workspace')

const PALETTE_SIZE = 8

/** Returns the palette colour at a position from 0. It is a CSS variable, so it follows the theme without a redraw. */
export const chartColor = (position: number) => `var(--color-chart-${(position % PALETTE_SIZE) + 1})`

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
  children: (size: Size) => ReactNode
}) {
  if (loading) return <Waiting text={t('bi.loading')} className="h-auto flex-1" />
  if (!table.rows.length) return <InsightEmptyState title={emptyText} />
  return (
    <div className="relative flex-1">
      <Picture label={label}>{children}</Picture>
      {/* Outside the image, whose children screen readers skip. */}
      <div className="sr-only">
        <ChartDataTable caption={label} {...table} />
      </div>
    </div>
  )
}

/** Draws its content once its own size is known, and again when that changes. */
function Picture({ label, children }: { label: string; children: (size: Size) => ReactNode }) {
  const [box, size] = useElementSize()
  return (
    <div ref={box} role="img" aria-label={label} className="absolute inset-0 select-none">
      {size.width > 0 && children(size)}
    </div>
  )
}

// biome-ignore-start lint/suspicious/noArrayIndexKey: cells have no identity besides their position
function ChartDataTable({ caption, columns, rows }: ChartTable & { caption: string }) {
  // Although nobody sees it, the table is laid out, which takes longer than drawing the chart.
  const shownCount = useGrowingCount(rows.length, { first: 16, step: 25 })
  return (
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
        {rows.slice(0, shownCount).map(([name, ...values], row) => (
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
}
// biome-ignore-end lint/suspicious/noArrayIndexKey: see above
