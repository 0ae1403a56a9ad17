// Keys that work in another way in tables. The table package's own commands for them expect blocks in cells.
import { GapCursor } from '@tiptap/pm/gapcursor'
import type { ResolvedPos } from '@tiptap/pm/model'
import { type Command, Selection, TextSelection } from '@tiptap/pm/state'
import {
  addRowAfter,
  addRowBefore,
  CellSelection,
  goToNextCell,
  isInTable,
  selectedRect,
  TableMap,
} from '@tiptap/pm/tables'
import { isCell } from './schema'

/** Takes the selection off whole cells, so that no key replaces their text, and puts the caret at an end of it. */
export const leaveCells =
  (end: 'from' | 'to'): Command =>
  ({ selection, doc, tr }, dispatch) => {
    const { $from, $to, empty } = selection
    const isWholeCell =
      !empty && isCell($from.parent) && $from.pos === $from.start() && $to.pos === $from.end()
    if (!isWholeCell && !(selection instanceof CellSelection)) return false
    dispatch?.(tr.setSelection(TextSelection.create(doc, selection[end])).scrollIntoView())
    return true
  }

type Direction = -1 | 1

/** Finds the nearest text outside a table, or the gap between the table and another such block. */
function leaveTable($edge: ResolvedPos, direction: Direction) {
  const block = direction < 0 ? $edge.nodeBefore : $edge.nodeAfter
  const isClosed = !block || block.isLeaf || block.type.spec.isolating
  return isClosed ? new GapCursor($edge) : Selection.findFrom($edge, direction)
}

/** Finds the line above or below the caret, if one of them is in a table. */
function findLine($caret: ResolvedPos, direction: Direction) {
  const { doc } = $caret
  if (!isCell($caret.parent)) {
    const $edge = doc.resolve(direction < 0 ? $caret.before() : $caret.after())
    const near = Selection.findFrom($edge, direction, true)
    return near && isCell(near.$head.parent) ? near : null
  }
  const tableStart = $caret.start(-2)
  const cell = TableMap.get($caret.node(-2)).nextCell($caret.before() - tableStart, 'vert', direction)
  if (cell === null)
    return leaveTable(doc.resolve(direction < 0 ? $caret.before(-2) : $caret.after(-2)), direction)
  const $cell = doc.resolve(tableStart + cell + 1)
  return TextSelection.create(doc, direction < 0 ? $cell.end() : $cell.pos)
}

/** In a table, the browser would take the next cell of the row for the next line. */
export const moveToRow =
  (side: 'up' | 'down'): Command =>
  ({ selection, doc, tr }, dispatch, view) => {
    const isUp = side === 'up'
    const $caret = isUp ? selection.$from : selection.$to
    if (!view || !$caret.parent.isTextblock) return false
    if (!(selection instanceof CellSelection || view.endOfTextblock(side))) return false
    const line = findLine($caret, isUp ? -1 : 1)
    if (!line) return false
    const { top, bottom } = view.coordsAtPos(line.head)
    const { left } = view.coordsAtPos($caret.pos)
    const $below = doc.resolve(view.posAtCoords({ left, top: (top + bottom) / 2 })?.pos ?? line.head)
    // Only from outside the table, the caret's distance from the left decides on the column.
    const isInLine = $below.sameParent(line.$head) || (!isCell($caret.parent) && isCell($below.parent))
    const target = line instanceof TextSelection && isInLine ? new TextSelection($below) : line
    dispatch?.(tr.setSelection(target).scrollIntoView())
    return true
  }

/** Selects cells. */
export const selectNextCell =
  (side: 'left' | 'right' | 'up' | 'down'): Command =>
  (state, dispatch, view) => {
    const { selection, doc, tr } = state
    const isSelected = selection instanceof CellSelection
    if (!isSelected && !(isCell(selection.$head.parent) && view?.endOfTextblock(side))) return false
    const $head = isSelected ? selection.$headCell : doc.resolve(selection.$head.before())
    const axis = side === 'left' || side === 'right' ? 'horiz' : 'vert'
    const start = $head.start(-1)
    const next = TableMap.get($head.node(-1)).nextCell(
      $head.pos - start,
      axis,
      side === 'left' || side === 'up' ? -1 : 1,
    )
    // The browser would go on in another row.
    if (next === null) return isSelected || axis === 'horiz'
    const anchor = isSelected ? selection.$anchorCell.pos : $head.pos
    dispatch?.(tr.setSelection(CellSelection.create(doc, anchor, start + next)).scrollIntoView())
    return true
  }

/** Adds a row above or below that of the caret, with the alignment of the columns. */
export const addRow =
  (side: 'up' | 'down'): Command =>
  (state, dispatch) =>
    (side === 'up' ? addRowBefore : addRowAfter)(state, tr => {
      const { table, tableStart } = selectedRect(state)
      const columns = table.firstChild!.children
      tr.doc.nodeAt(tableStart - 1)!.descendants((node, place, _, column) => {
        if (isCell(node)) tr.setNodeAttribute(tableStart + place, 'align', columns[column].attrs.align)
        return !isCell(node)
      })
      dispatch?.(tr)
    })

/** After the last cell, Tab adds a row. */
export const nextCell: Command = (state, dispatch, view) => {
  if (!isInTable(state)) return false
  if (!goToNextCell(1)(state, dispatch) && addRow('down')(state, dispatch) && view)
    goToNextCell(1)(view.state, dispatch)
  return true
}
