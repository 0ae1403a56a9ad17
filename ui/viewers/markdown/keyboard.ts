import {
  autoJoin,
  baseKeymap,
  chainCommands,
  exitCode,
  joinTextblockBackward,
  lift,
  newlineInCode,
  setBlockType,
} from '@tiptap/pm/commands'
import { GapCursor } from '@tiptap/pm/gapcursor'
import {
  InputRule,
  inputRules,
  textblockTypeInputRule,
  undoInputRule,
  wrappingInputRule,
} from '@tiptap/pm/inputrules'
import { keymap } from '@tiptap/pm/keymap'
import type { MarkType, Node, ResolvedPos } from '@tiptap/pm/model'
import { liftListItem, sinkListItem, splitListItem } from '@tiptap/pm/schema-list'
import {
  type Command,
  type EditorState,
  NodeSelection,
  Plugin,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { deleteCellSelection, goToNextCell, isInTable } from '@tiptap/pm/tables'
import { isCell, isList, isSourceText, schema } from './schema'
import { leaveCells, moveToRow, nextCell, selectNextCell } from './table-keys'
import { toolbarShortcuts } from './toolbar-items'
import { completeAddress } from './typed-address'

const { nodes, marks } = schema

const caretOf = (selection: Selection) => (selection instanceof TextSelection ? selection.$cursor : null)

const breakLine: Command = (state, dispatch) => {
  if (isSourceText(state.selection.$from.parent)) return newlineInCode(state, dispatch)
  if (!state.selection.$from.parent.inlineContent) return false
  dispatch?.(state.tr.replaceSelectionWith(nodes.hardBreak.create()).scrollIntoView())
  return true
}

/** In a table cell, Enter breaks the line. */
const breakLineInCell: Command = (state, dispatch) => isInTable(state) && breakLine(state, dispatch)

/** Enter on a third empty line leaves a code block. */
const leaveCode: Command = (state, dispatch) => {
  const $caret = caretOf(state.selection)
  if (!$caret || !isSourceText($caret.parent)) return false
  const isAtEnd = $caret.parentOffset === $caret.parent.content.size
  if (!isAtEnd || !$caret.parent.textContent.endsWith('\n\n')) return false
  return exitCode(state, dispatch && (tr => dispatch(tr.delete($caret.pos - 2, $caret.pos))))
}

/** Enter turns a line of Markdown that only makes sense as a whole into its block. */
const convertLine: Command = (state, dispatch) => {
  const $caret = caretOf(state.selection)
  if ($caret?.parent.type !== nodes.paragraph || $caret.parentOffset < $caret.parent.content.size)
    return false
  const { textContent, childCount } = $caret.parent
  if (childCount !== 1) return false
  const [start, end] = [$caret.before(), $caret.after()]
  const [, fence, language] = /^(`{3,}|~{3,}|\$\$)([\w+#-]*)$/.exec(textContent.trim()) ?? []
  const { tr } = state
  if (fence === '$$' && !language) {
    tr.replaceWith(start, end, nodes.sourceBlock.create(null, schema.text('$$\n\n$$')))
    tr.setSelection(TextSelection.create(tr.doc, start + 4))
  } else if (fence) {
    tr.replaceWith(start, end, nodes.codeBlock.create({ language: language || null }))
    tr.setSelection(TextSelection.create(tr.doc, start + 1))
  } else if (/^([-*_])\1{2,}$/.test(textContent)) {
    tr.replaceWith(start, end, [nodes.horizontalRule.create(), nodes.paragraph.create()])
    tr.setSelection(TextSelection.create(tr.doc, start + 2))
  } else if (/^\|.*[^|\s].*\|.*\|$/.test(textContent)) {
    const titles = textContent.slice(1, -1).split('|')
    const header = titles.map(title =>
      nodes.tableHeader.create(null, title.trim() ? schema.text(title.trim()) : null),
    )
    const row = titles.map(() => nodes.tableCell.create())
    const rows = [header, row].map(cells => nodes.tableRow.create(null, cells))
    tr.replaceWith(start, end, nodes.table.create(null, rows))
    tr.setSelection(TextSelection.near(tr.doc.resolve(start + rows[0].nodeSize + 1)))
  } else return false
  dispatch?.(tr.scrollIntoView())
  return true
}

const splitItem: Command = (state, dispatch) => {
  const { $from } = state.selection
  const item = $from.depth > 1 ? $from.node(-1) : undefined
  if (item?.type !== nodes.listItem) return false
  return splitListItem(nodes.listItem, item.attrs.isDone === null ? undefined : { isDone: false })(
    state,
    dispatch,
  )
}

/** At its beginning, Backspace first takes a block's own format away. */
const removeBlockFormat: Command = (state, dispatch) => {
  const $caret = caretOf(state.selection)
  if (!$caret || $caret.parentOffset) return false
  const { parent } = $caret
  const isEmptyCode = isSourceText(parent) && !parent.childCount && parent.type !== nodes.frontMatter
  if (parent.type === nodes.heading || isEmptyCode) return setBlockType(nodes.paragraph)(state, dispatch)
  if ($caret.depth < 2 || $caret.index(-1)) return false
  const outer = $caret.node(-1)
  if (outer.type === nodes.blockquote) return lift(state, dispatch)
  if (outer.type !== nodes.listItem) return false
  // Enter behind an item moves the points below it to the new item. This moves them back.
  const above = state.doc.resolve($caret.before(-1)).nodeBefore
  const isNew = !parent.childCount && outer.childCount > 1 && above?.lastChild?.isTextblock
  return (isNew ? joinTextblockBackward : liftListItem(nodes.listItem))(state, dispatch)
}

/** Below a list, Backspace joins the text to the last item. ProseMirror alone would make it an item again. */
const joinToLastItem: Command = (state, dispatch) => {
  const $caret = caretOf(state.selection)
  const above = $caret && state.doc.resolve($caret.before()).nodeBefore
  return !!above && isList(above) && autoJoin(joinTextblockBackward, isList)(state, dispatch)
}

const isApart = ({ parent }: ResolvedPos) => isSourceText(parent) || isCell(parent)

/** Deletes a block. The caret goes to text next to it, but not into code or a table, where the next key would delete. */
function deleteBlock(tr: Transaction, start: number, end: number) {
  const $place = tr.deleteRange(start, end).doc.resolve(tr.mapping.map(start))
  const text = [1, -1]
    .map(side => Selection.findFrom($place, side))
    .find(near => near instanceof TextSelection && !isApart(near.$from))
  return tr.setSelection(text ?? new GapCursor($place)).scrollIntoView()
}

const deleteSelectedBlock: Command = ({ selection, tr }, dispatch) => {
  if (!(selection instanceof NodeSelection && selection.node.isBlock)) return false
  dispatch?.(deleteBlock(tr, selection.from, selection.to))
  return true
}

/**
 * Code, sources and tables cannot take the formats of text that is joined to them, so deleting stops there. It only
 * removes an empty line next to them, except for the last one of the document.
 */
const stayApart =
  (direction: -1 | 1): Command =>
  ({ selection, doc, tr }, dispatch) => {
    if (selection instanceof GapCursor) {
      const { nodeBefore, nodeAfter } = selection.$head
      return !(direction < 0 ? nodeBefore : nodeAfter)?.isLeaf
    }
    const $caret = caretOf(selection)
    if (!$caret || $caret.parentOffset !== (direction < 0 ? 0 : $caret.parent.content.size)) return false
    const [start, end] = [$caret.before(), $caret.after()]
    const near = Selection.findFrom(doc.resolve(direction < 0 ? start : end), direction)
    if (!near || !(isApart($caret) || isApart(near.$from))) return false
    const isEmptyLine = $caret.parent.type === nodes.paragraph && !$caret.parent.childCount
    if (isEmptyLine && Selection.findFrom(doc.resolve(end), 1)) dispatch?.(deleteBlock(tr, start, end))
    return true
  }

/** A held key also stops at the line that it has emptied, and does not take the format of the next one away. */
const stopHeldKey = new Plugin({
  props: {
    handleKeyDown: ({ state }, { key, repeat }) =>
      repeat && ((key === 'Backspace' && stayApart(-1)(state)) || (key === 'Delete' && stayApart(1)(state))),
  },
})

/**
 * The browser's own Home and End keys stop at pictures and formulas, because these are not editable. Otherwise only the
 * browser can show the caret at the end of a line that goes on below.
 */
const moveToLineEnd =
  (direction: -1 | 1, isExtending: boolean): Command =>
  ({ selection: { $anchor, $head }, doc, tr }, dispatch, view) => {
    const isBarrier = ({ type }: Node) => type === nodes.formula || type === nodes.image
    if (!view || !$head.parent.isTextblock) return false
    if (direction > 0 && !$head.parent.children.some(isBarrier)) return false
    let end = $head.pos
    let { top, bottom } = view.coordsAtPos(end)
    for (let place = end + direction; place >= $head.start() && place <= $head.end(); place += direction) {
      const letter = view.coordsAtPos(place, direction < 0 ? 1 : -1)
      if (letter.bottom < top || letter.top > bottom) break
      // A picture can be lower than the line.
      top = Math.min(top, letter.top)
      bottom = Math.max(bottom, letter.bottom)
      end = place
    }
    const $end = doc.resolve(end)
    dispatch?.(tr.setSelection(TextSelection.between(isExtending ? $anchor : $end, $end)).scrollIntoView())
    return true
  }

/** Below a last block that is no paragraph, the down key begins one. */
const addLastParagraph: Command = (state, dispatch, view) => {
  const $caret = caretOf(state.selection)
  if (!$caret?.depth || $caret.indexAfter(0) < state.doc.childCount || !view?.endOfTextblock('down'))
    return false
  // In the last row, the cells that follow are beside the caret.
  const end = $caret.after(isCell($caret.parent) ? -1 : undefined)
  if (state.doc.lastChild!.type === nodes.paragraph || Selection.findFrom(state.doc.resolve(end), 1))
    return false
  const { tr, doc } = state
  tr.insert(doc.content.size, nodes.paragraph.create())
  dispatch?.(tr.setSelection(Selection.atEnd(tr.doc)).scrollIntoView())
  return true
}

/** In code, Tab indents the selected lines. */
const indentCode: Command = ({ selection: { $from, $to, empty }, tr }, dispatch) => {
  if (!isSourceText($from.parent)) return false
  if (empty) tr.insertText('  ')
  else if ($from.sameParent($to)) {
    const lineStart = $from.parent.textContent.lastIndexOf('\n', $from.parentOffset - 1) + 1
    const lines = $from.parent.textContent.slice(lineStart, $to.parentOffset)
    for (const { index } of [...lines.matchAll(/^/gm)].reverse())
      tr.insertText('  ', $from.start() + lineStart + index)
  }
  dispatch?.(tr)
  return true
}

/** The states in which Escape was pressed. Until the text or the selection changes, Tab leads out of the text. */
const escaped = new WeakSet<EditorState>()

const letTabLeave: Command = state => {
  escaped.add(state)
  return false
}

/** Where Tab has nothing to do, it would lead to the buttons around the text, and what is typed next would press them. */
const stayInText =
  (command: Command): Command =>
  (state, dispatch, view) =>
    !escaped.delete(state) && (command(state, dispatch, view) || true)

/** Next to a formula, the first press only selects it, because one key must not delete it all. */
const selectFormula =
  (side: -1 | 1): Command =>
  ({ selection, tr }, dispatch) => {
    const $caret = caretOf(selection)
    const neighbour = side < 0 ? $caret?.nodeBefore : $caret?.nodeAfter
    if (!$caret || neighbour?.type !== nodes.formula) return false
    const start = side < 0 ? $caret.pos - neighbour.nodeSize : $caret.pos
    dispatch?.(tr.setSelection(NodeSelection.create(tr.doc, start)))
    return true
  }

/** Binds a command to a deleting key, and to the keys that delete words or lines. These depend on the system. */
const withModifiers = (key: 'Backspace' | 'Delete', command: Command) =>
  Object.fromEntries(
    Object.keys(baseKeymap)
      .filter(name => baseKeymap[name] === baseKeymap[key])
      .map(name => [name, command]),
  )

const editingKeys: Record<string, Command> = {
  Enter: chainCommands(
    leaveCells('to'),
    breakLineInCell,
    leaveCode,
    newlineInCode,
    convertLine,
    splitItem,
    baseKeymap.Enter,
  ),
  'Shift-Enter': chainCommands(leaveCells('to'), breakLine),
  'Mod-Enter': exitCode,
  ...withModifiers('Backspace', chainCommands(deleteSelectedBlock, stayApart(-1))),
  ...withModifiers('Delete', chainCommands(deleteSelectedBlock, stayApart(1))),
  Backspace: chainCommands(
    deleteCellSelection,
    deleteSelectedBlock,
    undoInputRule,
    removeBlockFormat,
    stayApart(-1),
    selectFormula(-1),
    joinToLastItem,
  ),
  Delete: chainCommands(deleteCellSelection, deleteSelectedBlock, stayApart(1), selectFormula(1)),
  Tab: stayInText(chainCommands(nextCell, sinkListItem(nodes.listItem), indentCode)),
  'Shift-Tab': stayInText(chainCommands(goToNextCell(-1), liftListItem(nodes.listItem))),
  Escape: letTabLeave,
  ArrowLeft: leaveCells('from'),
  ArrowRight: leaveCells('to'),
  ArrowUp: moveToRow('up'),
  ArrowDown: chainCommands(addLastParagraph, moveToRow('down')),
  'Shift-ArrowLeft': selectNextCell('left'),
  'Shift-ArrowRight': selectNextCell('right'),
  'Shift-ArrowUp': selectNextCell('up'),
  'Shift-ArrowDown': selectNextCell('down'),
  Home: moveToLineEnd(-1, false),
  End: moveToLineEnd(1, false),
  'Shift-Home': moveToLineEnd(-1, true),
  'Shift-End': moveToLineEnd(1, true),
}

const formatRule = (pattern: RegExp, type: MarkType) =>
  new InputRule(
    pattern,
    (state, match, start, end) => {
      const text = match[1]
      const textStart = start + match[0].indexOf(text)
      if (!state.doc.resolve(start).parent.type.allowsMarkType(type)) return null
      const { tr } = state
      if (textStart + text.length < end) tr.delete(textStart + text.length, end)
      tr.delete(start, textStart)
      return tr.addMark(start, start + text.length, type.create()).removeStoredMark(type)
    },
    { inCodeMark: false },
  )

/** The Markdown that is converted as soon as it has been typed. */
const typedMarkdown = inputRules({
  rules: [
    textblockTypeInputRule(/^(#{1,6})\s$/, nodes.heading, match => ({ level: match[1].length })),
    wrappingInputRule(/^\s*>\s$/, nodes.blockquote),
    wrappingInputRule(/^\s*([-+*])\s$/, nodes.bulletList),
    wrappingInputRule(
      /^(\d{1,9})\.\s$/,
      nodes.orderedList,
      match => ({ start: Number(match[1]) }),
      (match, list) => list.childCount + list.attrs.start === Number(match[1]),
    ),
    new InputRule(/^\[([ x]?)\]\s$/i, (state, match, start, end) => {
      const $start = state.doc.resolve(start)
      if ($start.depth < 2 || $start.node(-1).type !== nodes.listItem || $start.index(-1)) return null
      return state.tr.delete(start, end).setNodeAttribute($start.before(-1), 'isDone', /x/i.test(match[1]))
    }),
    formatRule(/\*\*([^*\s](?:[^*]*[^*\s])?)\*\*$/, marks.bold),
    formatRule(/(?<![\w*])\*([^*\s](?:[^*]*[^*\s])?)\*$/, marks.italic),
    formatRule(/~~([^~\s](?:[^~]*[^~\s])?)~~$/, marks.strike),
    formatRule(/`([^`]+)`$/, marks.code),
    new InputRule(
      /(!?)\[([^\][\ufffc]*)\]\(([^\s()\ufffc]+)\)$/,
      (state, [, isPicture, text, target], start, end) => {
        if (isPicture)
          return state.tr.replaceWith(start, end, nodes.image.create({ src: target, alt: text || null }))
        if (!text) return null
        return state.tr
          .replaceWith(start, end, schema.text(text, [marks.link.create({ href: completeAddress(target) })]))
          .removeStoredMark(marks.link)
      },
      { inCodeMark: false },
    ),
    new InputRule(
      /\$(?![\s\d])[^$\\\ufffc]+(?<!\s)\$$/,
      (state, [source], start, end) => state.tr.replaceWith(start, end, nodes.formula.create({ source })),
      { inCodeMark: false },
    ),
  ],
})

/** Even where a format has no effect, its keys must not open the browser's own functions. */
const shortcuts = Object.entries(toolbarShortcuts).map(([key, command]): [string, Command] => [
  key,
  (...context) => {
    command(...context)
    return true
  },
])

export const keyboard = [
  typedMarkdown,
  stopHeldKey,
  keymap(editingKeys),
  keymap(Object.fromEntries(shortcuts)),
  keymap(baseKeymap),
]
