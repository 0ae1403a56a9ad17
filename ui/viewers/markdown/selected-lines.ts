import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'
import type { LineRange } from '../selection/line-range'
import type { BlockSources } from './block-sources'
import { matchLine } from './line-map'
import { schema } from './schema'
import { toTree, writeTree } from './write-markdown'

/** A Unicode noncharacter, which no real text contains. */
const MARK = '\ufdd4'

/** Returns the places of the first and the last selected character that is not white space. */
function findSelectedEnds(view: EditorView) {
  // Read from the page, because a read-only editor never has the focus and so does not follow the selection.
  const selection = getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return undefined
  const { startContainer, startOffset, endContainer, endOffset, commonAncestorContainer } =
    selection.getRangeAt(0)
  if (!view.dom.contains(commonAncestorContainer)) return undefined
  const from = view.posAtDOM(startContainer, startOffset)
  const to = view.posAtDOM(endContainer, endOffset, 1)
  const places: number[] = []
  view.state.doc.nodesBetween(from, to, (node, place) => {
    if (!node.isInline || node.type === schema.nodes.hardBreak) return
    const start = Math.max(from, place)
    const text = node.isText ? node.text!.slice(start - place, to - place) : '-'
    if (text.trim()) places.push(start + text.search(/\S/), start + text.trimEnd().length - 1)
  })
  return places.length ? [places[0], places.at(-1)!] : undefined
}

/** Finds the line of a block's source that a place in the block lies on, counted from 0. */
function findLine(block: Node, place: number, source: string) {
  const mark = new Slice(Fragment.from(schema.text(MARK)), 0, 0)
  const marked = block.replace(place, place, mark)
  const written = writeTree(toTree(marked))
  return Math.max(0, matchLine(source, written, written.indexOf(MARK)) - 1)
}

/** Returns the lines of the Markdown text that the selection covers. */
export function findSelectedLines(view: EditorView, sources: BlockSources): LineRange | undefined {
  const { doc } = view.state
  const blocks = sources.lines(doc)
  const lines = findSelectedEnds(view)?.map(place => {
    const block = blocks.find(({ place: start, node }) => start < place && place < start + node.nodeSize)
    return block && block.firstLine + findLine(block.node, place - block.place - 1, block.text)
  })
  return lines?.[0] && lines[1] ? { startLine: lines[0], endLine: lines[1] } : undefined
}
