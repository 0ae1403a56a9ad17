import type { Mark, Node } from '@tiptap/pm/model'
import { type EditorState, NodeSelection, TextSelection } from '@tiptap/pm/state'
import { isInTable } from '@tiptap/pm/tables'
import { schema } from './schema'

const { nodes, marks } = schema

/** The element around the caret that has settings of its own. */
export interface PanelTarget {
  kind: 'link' | 'image' | 'formula' | 'codeBlock' | 'table'
  from: number
  to: number
  attrs: Record<string, string | null>
}

/** Finds the whole link around a place, or the one that ends there. */
function findLink(parent: Node, offset: number, start: number) {
  let mark: Mark | undefined
  let from = 0
  let to = 0
  parent.forEach((child, place) => {
    const own = marks.link.isInSet(child.marks)
    if (own && mark?.eq(own) && to === place) to = place + child.nodeSize
    else if (!mark || to < offset) {
      mark = own
      from = place
      to = place + child.nodeSize
    }
  })
  return mark && from <= offset && offset <= to ? { mark, from: start + from, to: start + to } : undefined
}

export function findPanelTarget(state: EditorState): PanelTarget | undefined {
  const { selection } = state
  const { $from, from, to, empty } = selection
  if (selection instanceof NodeSelection) {
    const { type, attrs } = selection.node
    const kind = type === nodes.image ? 'image' : type === nodes.formula ? 'formula' : undefined
    return kind && { kind, from, to, attrs }
  }
  if (!empty) return undefined
  const link = $from.parent.inlineContent && findLink($from.parent, $from.parentOffset, $from.start())
  if (link) return { kind: 'link', from: link.from, to: link.to, attrs: link.mark.attrs }
  if ($from.parent.type === nodes.codeBlock)
    return { kind: 'codeBlock', from: $from.before(), to: $from.after(), attrs: $from.parent.attrs }
  if (!isInTable(state)) return undefined
  let depth = $from.depth
  while ($from.node(depth).type !== nodes.table) depth--
  return { kind: 'table', from: $from.before(depth), to: $from.after(depth), attrs: $from.parent.attrs }
}

/** Returns the link at the caret, or a new one for the selected text. */
export function findOrStartLink(state: EditorState): PanelTarget | undefined {
  const { selection } = state
  // "Select all" begins outside the first block.
  const isOutside = !selection.$from.parent.inlineContent
  const { $from, from, to } = isOutside ? TextSelection.between(selection.$from, selection.$to) : selection
  if (!$from.parent.type.allowsMarkType(marks.link)) return undefined
  const target = findPanelTarget(state)
  return target?.kind === 'link' ? target : { kind: 'link', from, to, attrs: { href: '', title: null } }
}
