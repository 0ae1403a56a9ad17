import type { Heading } from '../view-props'

const isBlank = (line: string) => !line.trim()

/** Finds the line of `text` that a position in a reformatted copy of it lies on. Only blank lines may differ. */
export function matchLine(text: string, copy: string, position: number) {
  let remaining = copy
    .slice(0, position + 1)
    .split('\n')
    .filter(line => !isBlank(line)).length
  return text.split('\n').findIndex(line => !isBlank(line) && --remaining === 0) + 1
}

export const findHeadings = (markdown: string): Heading[] =>
  markdown.split('\n').flatMap((line, index) => {
    const [, marks, text] = /^(#{1,3})\s+(.+)/.exec(line) ?? []
    return marks ? [{ id: `h-${index}`, level: marks.length, text: text.trim() }] : []
  })
