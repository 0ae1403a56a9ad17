import type { Heading } from '../view-props'

const isBlank = (line: string) => !line.trim()
const isHeading = (line: string) => /^#{1,6}\s/.test(line.trim())
const isQuote = (line: string) => line.trim().startsWith('>')
const isListItem = (line = '') => /^\s*([-*+]|\d+\.)\s/.test(line)
const isBreak = (line: string) => /^([*_-])(\s*\1){2,}$/.test(line.trim())
const isUnderline = (line = '') => /^(=+|-+)$/.test(line.trim())
const fenceOf = (line: string) => /^(`{3,}|~{3,}|\$\$$)/.exec(line.trim())?.[0]
const indentOf = (line: string) => line.length - line.trimStart().length

/** Returns the index of the first line after the block that begins at `start`. */
function findBlockEnd(lines: string[], start: number) {
  const first = lines[start]
  function takeWhile(belongs: (line: string, next?: string) => boolean) {
    let end = start + 1
    while (end < lines.length && belongs(lines[end], lines[end + 1])) end++
    return end
  }

  const fence = fenceOf(first)
  if (fence) return takeWhile(line => fenceOf(line) !== line.trim() || !line.trim().startsWith(fence)) + 1
  if (/^<(?!\/)/.test(first.trim())) return takeWhile(line => !isBlank(line))
  if (isHeading(first) || isBreak(first)) return start + 1
  if (isListItem(first))
    return takeWhile((line, next) =>
      isBlank(line) ? isListItem(next) : isListItem(line) || indentOf(line) > indentOf(first),
    )
  if (first.includes('|')) return takeWhile(line => line.includes('|'))
  if (isQuote(first)) return takeWhile(line => !isBlank(line) && !isHeading(line))
  if (isUnderline(lines[start + 1])) return start + 2
  return takeWhile(
    line =>
      ![isBlank, isHeading, fenceOf, isListItem, isBreak, isQuote, isUnderline].some(ends => ends(line)),
  )
}

/** Returns the line on which each top-level block starts, counted from 1. */
export function buildMarkdownLineMap(markdown: string) {
  const lines = markdown.split('\n')
  const starts: number[] = []
  for (let index = 0; index < lines.length; ) {
    if (isBlank(lines[index])) index++
    else {
      starts.push(index + 1)
      index = findBlockEnd(lines, index)
    }
  }
  return starts
}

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
