/** Lines of the file, counted from 1. */
export interface LineRange {
  startLine: number
  endLine: number
}

/** Reads a line target such as "L12", "12-20" or "L12~L20". */
export function parseLineRange(target: string): LineRange | undefined {
  const [, start, end = start] = /^L?(\d+)(?:[-~]L?(\d+))?$/i.exec(target) ?? []
  return start ? { startLine: Number(start), endLine: Number(end) } : undefined
}

export const formatLineTag = ({ startLine, endLine }: LineRange) =>
  startLine === endLine ? `#L${startLine}` : `#L${startLine}-${endLine}`

const withoutMarkup = (line: string) =>
  line
    .replace(/^#+\s/, '')
    .replace(/^[-*+]\s/, '')
    .replace(/^\d+\.\s/, '')
    .replace(/[*_`~]/g, '')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')

/** Finds the source lines of rendered text. Among several matches, the one nearest to `domStartOffset` wins. */
export function findTextLineRange(
  fullText: string,
  selectedText: string,
  domStartOffset: number,
  isMarkdown: boolean,
): LineRange | undefined {
  const wanted = selectedText
    .split('\n')
    .map(line => line.trim().toLowerCase())
    .filter(Boolean)
  if (!wanted.length) return undefined

  let nextOffset = 0
  const lines = fullText
    .split('\n')
    .map((line, index) => {
      const text = (isMarkdown ? withoutMarkup(line) : line).trim().toLowerCase()
      const offset = nextOffset
      nextOffset += text.length + 1
      return { text, offset, number: index + 1 }
    })
    .filter(line => line.text)

  const findRuns = (parts: string[]) =>
    lines.flatMap((line, index) =>
      parts.every((part, step) => lines[index + step]?.text.includes(part))
        ? [{ first: line, last: lines[index + parts.length - 1] }]
        : [],
    )
  const blockMatches = findRuns(wanted)
  const distance = ({ first }: (typeof blockMatches)[number]) => Math.abs(first.offset - domStartOffset)
  const [match] = (blockMatches.length ? blockMatches : findRuns(wanted.slice(0, 1))).sort(
    (a, b) => distance(a) - distance(b),
  )
  return match && { startLine: match.first.number, endLine: match.last.number }
}
