import type { LineRange } from './line-range'

/** Selected text, and where its button goes within the content area. */
export interface Passage extends Partial<LineRange> {
  text: string
  top: number
  left: number
  /** The number of rendered characters before the selection. */
  domStartOffset: number
}

const BUTTON_OFFSET = 44
const EDGE = 10

/** Places the button above a point of the content area. */
export const buttonPosition = (top: number, left: number) => ({
  top: Math.max(EDGE, top - BUTTON_OFFSET),
  left: Math.max(EDGE, left),
})

/** Returns the page's selection if it holds text and lies inside the area. */
export function readPagePassage(area: HTMLElement): Passage | undefined {
  const selection = getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return undefined
  const range = selection.getRangeAt(0)
  const text = selection.toString().replaceAll('\u200b', '').trim()
  if (!text || !area.contains(range.commonAncestorContainer)) return undefined

  const box = range.getBoundingClientRect()
  const frame = area.getBoundingClientRect()
  if (box.bottom < frame.top || box.top > frame.bottom) return undefined
  const before = new Range()
  before.setStart(area, 0)
  before.setEnd(range.startContainer, range.startOffset)
  return {
    text,
    ...buttonPosition(box.top - frame.top, box.left - frame.left + box.width / 2),
    domStartOffset: before.toString().length,
  }
}
