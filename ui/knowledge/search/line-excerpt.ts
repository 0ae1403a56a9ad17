import type { LineMatch } from '../../../common/knowledge-records'

const LONGEST_LEAD = 20
const SHORTENED_LEAD = 12
/** More than the widest panel shows. */
const LONGEST_EXCERPT = 400

interface Stretch {
  start: number
  text: string
  isMarked: boolean
}

/** Splits a found line into plain and marked stretches. A long beginning is cut so that the first mark is in view. */
export function excerptOf({ lineContent, marks }: LineMatch): Stretch[] {
  const firstMark = marks[0]?.[0] ?? 0
  const isCut = firstMark > LONGEST_LEAD
  let position = isCut ? firstMark - SHORTENED_LEAD : 0
  // A cut must not separate the two halves of an emoji or a rare Chinese character.
  if (isCut && lineContent.codePointAt(position - 1)! > 0xffff) position--
  const end = position + LONGEST_EXCERPT

  const stretches: Stretch[] = isCut ? [{ start: 0, text: '…', isMarked: false }] : []
  function takeUpTo(limit: number, isMarked: boolean) {
    const text = lineContent.slice(position, Math.min(limit, end))
    if (text) stretches.push({ start: position, text, isMarked })
    position = limit
  }
  for (const [from, to] of marks) {
    takeUpTo(from, false)
    takeUpTo(to, true)
  }
  takeUpTo(end, false)
  return stretches
}
