import type { LineRange } from '../selection/line-range'
import { matchLine } from './line-map'

/** Returns the first and the last character of the selection that is not white space. */
function findSelectedEnds(surface: HTMLElement) {
  const selection = getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return undefined
  const range = selection.getRangeAt(0)
  const parts: { node: Text; first: number; last: number }[] = []
  const walker = document.createTreeWalker(surface, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) {
    const node = walker.currentNode as Text
    if (!range.intersectsNode(node)) continue
    const from = node === range.startContainer ? range.startOffset : 0
    const text = node.data.slice(from, node === range.endContainer ? range.endOffset : undefined)
    const last = from + text.trimEnd().length
    if (text.trim()) parts.push({ node, first: last - text.trim().length, last })
  }
  return parts.length ? { start: parts[0], end: parts.at(-1)! } : undefined
}

/** Finds the source lines of the selection by writing two markers into the document and reading its Markdown. */
export function getSelectionLineRangeFromEditor(
  surface: HTMLElement,
  read: () => string,
): LineRange | undefined {
  const ends = findSelectedEnds(surface)
  if (!ends) return undefined
  const { start, end } = ends
  const text = read()
  const [startMarker, endMarker] = ['VELMORASELSTART', 'VELMORASELEND'].map(name => name + Date.now())

  // The end comes first, so that the start keeps its position.
  end.node.insertData(end.last, endMarker)
  start.node.insertData(start.first, startMarker)
  try {
    const marked = read()
    const [startLine, endLine] = [startMarker, endMarker].map(
      marker => marked.includes(marker) && matchLine(text, marked, marked.indexOf(marker)),
    )
    return startLine && endLine ? { startLine, endLine } : undefined
  } finally {
    start.node.deleteData(start.first, startMarker.length)
    end.node.deleteData(end.last, endMarker.length)
  }
}
