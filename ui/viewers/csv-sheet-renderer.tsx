import { Sheet } from 'lucide-react'
import { memo, useMemo, useState } from 'react'
import { EmptyState } from '../kit/placeholders'
import { useElementSize } from '../kit/use-element-size'
import { parseCsv } from './parse-csv'

const ROW_HEIGHT = 32
const SPARE_ROWS = 15
const SAMPLED_ROWS = 200
const CELL_PADDING = 26

/** Chinese characters are about twice as wide as Latin ones. */
const estimateWidth = (cell = '') => cell.length * 8 + cell.replace(/[ -~]/g, '').length * 6

/** Columns get fixed widths, or they would jump as other rows scroll into view. */
function measureColumns(rows: string[][]) {
  const sample = [...rows.slice(0, SAMPLED_ROWS), ...rows.slice(-SAMPLED_ROWS)]
  return (rows[0] ?? []).map((title, index) => {
    const widest = Math.max(...sample.map(row => estimateWidth(row[index])))
    return { title, index, width: Math.min(240, Math.max(64, widest + CELL_PADDING)) }
  })
}

/** A read-only table. Only the visible rows are drawn. */
export const CsvSheetRenderer = memo(function CsvSheetRenderer({ content }: { content: string }) {
  const rows = useMemo(() => parseCsv(content), [content])
  const columns = useMemo(() => measureColumns(rows), [rows])
  const [sizeRef, { height }] = useElementSize()
  const [topRow, setTopRow] = useState(0)
  if (!rows.length) return <EmptyState className="h-full" icon={<Sheet />} title="表格数据为空" />

  // Row 0 is the header.
  const end = Math.min(rows.length, topRow + Math.ceil(height / ROW_HEIGHT) + SPARE_ROWS)
  const start = Math.max(1, Math.min(topRow, end) - SPARE_ROWS)
  const visible = Array.from({ length: end - start }, (_, offset) => start + offset)
  return (
    <div
      ref={sizeRef}
      className="size-full overflow-auto [overflow-anchor:none]"
      onScroll={event => setTopRow(Math.floor(event.currentTarget.scrollTop / ROW_HEIGHT))}
    >
      <table
        data-select-all
        aria-rowcount={rows.length}
        className="min-w-full table-fixed border-separate border-spacing-0 text-left text-body-sm [&_:is(th,td)]:truncate [&_:is(th,td)]:border-b [&_:is(th,td)]:border-border [&_:is(th,td)]:px-3"
        style={{ width: columns.reduce((sum, { width }) => sum + width, 0) }}
      >
        <thead className="sticky top-0 bg-surface text-secondary-foreground">
          <tr aria-rowindex={1} style={{ height: ROW_HEIGHT }}>
            {columns.map(({ title, index, width }) => (
              <th key={index} title={title} className="font-semibold" style={{ width }}>
                {title}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          <tr style={{ height: (start - 1) * ROW_HEIGHT }} />
          {visible.map(row => (
            <tr key={row} aria-rowindex={row + 1} className="hover:bg-surface" style={{ height: ROW_HEIGHT }}>
              {columns.map(({ index }) => (
                <td key={index} title={rows[row][index]}>
                  {rows[row][index]}
                </td>
              ))}
            </tr>
          ))}
          <tr style={{ height: (rows.length - end) * ROW_HEIGHT }} />
        </tbody>
      </table>
    </div>
  )
})
