import { GapCursor } from '@tiptap/pm/gapcursor'
import { AllSelection, NodeSelection, Plugin, TextSelection, type Transaction } from '@tiptap/pm/state'
import { CellSelection, deleteCellSelection } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { isSourceText, schema } from './schema'

/**
 * Tells whether the selection begins or ends in code or in a table, and reaches beyond it. ProseMirror would delete the
 * rest of the last block, if that does not fit into the first.
 */
function reachesOut({ selection }: Pick<Transaction, 'selection'>) {
  const { $from, $to, empty } = selection
  if (empty || !(selection instanceof TextSelection) || $from.sameParent($to)) return false
  return [$from, $to].some(({ parent }) => isSourceText(parent) || parent.type.spec.tableRole)
}

/** Deletes the selected text and nothing else. */
export function deleteSelection(tr: Transaction) {
  if (!reachesOut(tr)) return tr.selection.empty ? tr : tr.deleteSelection()
  const { from, to } = tr.selection
  const parts: [start: number, end: number][] = []
  tr.doc.nodesBetween(from, to, (node, place) => {
    const end = place + node.nodeSize
    const isCell = node.isTextblock && node.type.spec.tableRole
    if (from <= place && end <= to && !isCell) parts.push([place, end])
    else if (node.isTextblock) parts.push([Math.max(from, place + 1), Math.min(to, end - 1)])
    else return true
    return false
  })
  for (const [start, end] of parts.reverse()) tr.delete(start, end)
  return tr.setSelection(TextSelection.near(tr.doc.resolve(from)))
}

function deleteFirst(view: EditorView) {
  if (!reachesOut(view.state)) return false
  view.dispatch(deleteSelection(view.state.tr))
  return true
}

/**
 * An input method replaces the selection by itself, and the browser takes several steps for more than one block. In the
 * place of a selected rule, it would write into the text above. The deletion becomes part of the same step of the undo
 * history.
 */
function deleteBeforeComposition(view: EditorView) {
  const { selection, tr } = view.state
  const { from, to } = selection
  if (selection instanceof NodeSelection && selection.node.isBlock) {
    tr.replaceWith(from, to, schema.nodes.paragraph.create())
    tr.setSelection(TextSelection.create(tr.doc, from + 1))
  } else if (selection instanceof AllSelection || !selection.$from.sameParent(selection.$to))
    deleteSelection(tr)
  else return
  const { compositionID } = (view as unknown as { input: { compositionID: number } }).input
  view.dispatch(tr.setMeta('composition', compositionID))
}

/** Menus, dictation and some input methods delete without a key. The browser alone would join a table to other text. */
function deleteLikeKey(view: EditorView, event: InputEvent) {
  const key = event.inputType.endsWith('Forward') ? 'Delete' : 'Backspace'
  // With Shift, Backspace does not bring back the Markdown that was typed for a format.
  const press = new KeyboardEvent('keydown', { key, shiftKey: key === 'Backspace' })
  if (!view.someProp('handleKeyDown', handle => handle(view, press))) return false
  event.preventDefault()
  return true
}

/** Deletes such selections before anything replaces them. */
export const safeReplacement = new Plugin({
  props: {
    handleTextInput(view, _from, _to, text) {
      if (!reachesOut(view.state)) return false
      view.dispatch(deleteSelection(view.state.tr).insertText(text))
      return true
    },
    handleKeyDown: (view, { key }) => ['Backspace', 'Delete', 'Enter'].includes(key) && deleteFirst(view),
    handleDOMEvents: {
      beforeinput(view, event) {
        if (event.inputType.startsWith('delete') && !event.isComposing) return deleteLikeKey(view, event)
        // Input methods also enter signs without a key press. Between two tables, the next one would go into a cell.
        const needsHelp = reachesOut(view.state) || view.state.selection instanceof GapCursor
        if (event.inputType !== 'insertText' || !event.data || !needsHelp) return false
        event.preventDefault()
        view.dispatch(deleteSelection(view.state.tr).insertText(event.data))
        return true
      },
      compositionstart: deleteBeforeComposition,
      cut(view, event) {
        const { selection } = view.state
        const hasCells = selection instanceof CellSelection
        if (!(hasCells || reachesOut(view.state)) || !event.clipboardData) return false
        event.preventDefault()
        const { dom, text } = view.serializeForClipboard(selection.content())
        event.clipboardData.setData('text/html', dom.innerHTML)
        event.clipboardData.setData('text/plain', text)
        // The cells stay selected, so that pasting fills them again.
        return hasCells ? deleteCellSelection(view.state, view.dispatch) : deleteFirst(view)
      },
    },
  },
})
