import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { type EditorState, TextSelection } from '@tiptap/pm/state'
import { selectedRect, TableMap } from '@tiptap/pm/tables'
import { schema } from './schema'

const { nodes } = schema

/** The contents of cells, by rows. */
type Cells = readonly (readonly Fragment[])[]

/** Returns text whose lines stay apart in a place that takes no blocks. */
export const toBrokenLines = (text: string): Node[] =>
  text
    .split('\n')
    .flatMap((line, index) => [
      ...(index ? [nodes.hardBreak.create()] : []),
      ...(line ? [schema.text(line)] : []),
    ])

/** A cell between two tabs or line ends. In quotes, it can contain these itself. */
const CELL = /(?<=^|[\t\n])(?:"((?:[^"]|"")*)"|[^\t\n]*)(?=[\t\n]|$)/g

/** Reads the plain text that spreadsheets copy. */
export function parseTabs(text: string) {
  const rows: Node[][] = [[]]
  for (const { 0: plain, 1: quoted, index } of text.matchAll(CELL)) {
    if (text[index - 1] === '\n') rows.push([])
    const content = quoted?.replaceAll('""', '"') ?? plain
    rows.at(-1)!.push(nodes.tableCell.create(null, toBrokenLines(content)))
  }
  const table = rows.map(cells => nodes.tableRow.create(null, cells))
  return new Slice(Fragment.from(nodes.table.create(null, table)), 0, 0)
}

/** Returns the copied cells, if nothing else was copied with them. */
export function readCells({ content }: Slice): Cells | undefined {
  const isTable = content.childCount === 1 && content.firstChild!.type === nodes.table
  const rows = isTable ? content.firstChild!.children : content.content
  if (rows[0]?.type !== nodes.tableRow) return undefined
  return rows.map(row => row.children.map(cell => cell.content))
}

export const isSingleCell = (cells: Cells) => cells.length === 1 && cells[0].length === 1

/** Fills a table from the selected cell on, and adds the rows and columns that it lacks. */
export function pasteCells(state: EditorState, cells: Cells) {
  const { table, tableStart, map, top, left, bottom, right } = selectedRect(state)
  const columnCount = Math.max(...cells.map(row => row.length))
  // As in a spreadsheet, copies fill a selection of several times the size.
  const fill = (selected: number, copied: number) => (selected % copied ? copied : selected)
  const height = fill(bottom - top, cells.length)
  const width = fill(right - left, columnCount)

  const createCell = (row: number, column: number) => {
    const [x, y] = [column - left, row - top]
    const isPasted = x >= 0 && x < width && y >= 0 && y < height
    const content = isPasted
      ? cells[y % cells.length][x % columnCount]
      : table.maybeChild(row)?.maybeChild(column)?.content
    const type = row ? nodes.tableCell : nodes.tableHeader
    return type.create(table.firstChild!.maybeChild(column)?.attrs, content)
  }
  const rows = Array.from({ length: Math.max(map.height, top + height) }, (_, row) =>
    nodes.tableRow.create(
      null,
      Array.from({ length: Math.max(map.width, left + width) }, (_, column) => createCell(row, column)),
    ),
  )
  const tr = state.tr.replaceWith(tableStart, tableStart + table.content.size, rows)
  const filled = tr.doc.nodeAt(tableStart - 1)!
  const last = tableStart + TableMap.get(filled).positionAt(top + height - 1, left + width - 1, filled)
  return tr.setSelection(TextSelection.create(tr.doc, last + tr.doc.nodeAt(last)!.nodeSize - 1))
}
