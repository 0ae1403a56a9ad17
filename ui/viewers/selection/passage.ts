import type { LineRange } from './line-range'

/** Selected text, and where its button goes within the content area. */
export interface Passage extends Partial<LineRange> {
  text: string
  top: number
  left: number
  /** The number of rendered characters before the selection. */
  domStartOffset: number
}

const BUTTON_HEIGHT = 32
const DISTANCE = 12

/** Finds the place above or below the selected text, between two heights. Without any, the button covers some text. */
export function findButtonTop({ top, bottom }: { top: number; bottom: number }, start: number, end: number) {
  const places = [top - DISTANCE - BUTTON_HEIGHT, bottom + DISTANCE]
  return places.find(place => place >= start && place + BUTTON_HEIGHT <= end) ?? start + DISTANCE
}

/** Returns the page's selection if it holds text and lies inside the area. */
export function readPagePassage(area: HTMLElement): Passage | undefined {
  const selection = getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return undefined
  const range = selection.getRangeAt(0)
  const text = selection.toString().replaceAll('\u200b', '').trim()
  if (!text || !area.contains(range.commonAncestorContainer)) return undefined

  const box = range.getBoundingClientRect()
  const frame = area.getBoundingClientRect()
  const start = area.querySelector('[role=toolbar]')?.getBoundingClientRect().bottom ?? frame.top
  if (box.bottom < start || box.top > frame.bottom) return undefined
  const before = new Range()
  before.setStart(area, 0)
  before.setEnd(range.startContainer, range.startOffset)
  return {
    text,
    top: findButtonTop(box, start, frame.bottom) - frame.top,
    left: box.left - frame.left + box.width / 2,
    domStartOffset: before.toString().length,
  }
}
