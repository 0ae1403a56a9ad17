import { replaceLookalikes, replaceSymbols, startsListItem } from './pdf-text'

interface TextItem {
  str: string
  dir: string
  /** The direction, size and position of the text. */
  transform: number[]
  width: number
  height: number
  hasEOL: boolean
}

/** A value that was typed into a form or onto the page. */
export interface TypedText {
  text: string
  /** Left, bottom, right and top. */
  rect: number[]
}

/** One line of a paragraph or of a table cell. Positions are measured along the text and across it. */
export interface Line {
  text: string
  start: number
  end: number
  baseline: number
  /** The size of the largest letters. */
  size: number
  /** All sizes in the order of the text. A price is often larger than the words around it. */
  sizes: number[]
  /** Where text that is read from right to left begins, if the line ends with such text. */
  rightToLeftFrom?: number
  /** Another cell of a table follows beside this one. */
  hasNextCell?: boolean
  paragraph?: Paragraph
}

interface Paragraph {
  lineCount: number
  /** Where the longest line ends. */
  edge: number
}

/** These lengths are in units of the font size. */
const LEAST_SPACE = 0.1
const LEAST_CELL_GAP = 2
const LARGEST_LINE_HEIGHT = 2.5

const CHINESE = /[\p{Script=Han}\u3001-\u303f\uff01-\uff5e]/u
/** Wide letter spacing, as in titles and justified lines, looks like a space after every character. */
const SPACED_LETTERS = /(?<!C)C(?: C(?!C))+/.source.replaceAll('C', CHINESE.source)

/** Nobody types a space between these, but justified lines have gaps there. */
const GAP_AT_PUNCTUATION =
  /[\u3001-\u303f\uff01-\uff0f\uff1a-\uff1f]|\p{Script=Han}[“”‘’]|[“”‘’]\p{Script=Han}/u

/** Word processors leave a gap between Chinese and Latin characters where nobody typed a space. */
const LEAVES_GAPS = /Microsoft|Word|Office|WPS|InDesign/
const GAP = /(?<=\p{Script=Han}) (?=[\w%¥])|(?<=[\w%¥]) (?=\p{Script=Han})/gu
const NO_GAP = /\p{Script=Han}(?=[\w%¥])|[\w%¥](?=\p{Script=Han})/gu

/** Returns the text of all pages. The program that made the document tells how to understand gaps. */
export function joinPages(pages: Line[][], program: string): string {
  const lines = pages.flat()
  const count = (pattern: RegExp) =>
    lines.reduce((sum, { text }) => sum + (text.match(pattern)?.length ?? 0), 0)
  if (LEAVES_GAPS.test(program) && count(GAP) > count(NO_GAP))
    for (const line of lines) line.text = line.text.replace(GAP, '')
  return pages.map(joinLines).join('\n\n')
}

function joinLines(lines: Line[]) {
  let text = ''
  for (const [i, line] of lines.entries()) {
    const previous = lines[i - 1]
    if (previous && isDividedWord(previous, line)) text = text.slice(0, -1)
    else if (previous && !continues(previous, line)) text += ' '
    text += line.text
  }
  return text
}

/** Joins the text items of a page. Every change of font starts a new item, in some PDFs at every character. */
export function findLines(items: TextItem[], typedTexts: TypedText[]): Line[] {
  const lines = joinTextItems(items)
  for (const typed of typedTexts) insertBehindLabel(lines, typed)
  findParagraphs(lines)
  return lines
}

function joinTextItems(items: TextItem[]) {
  const lines: Line[] = []
  let isNewLine = true
  for (const item of items) {
    if (item.str.trim()) {
      const next = locate(item)
      const line = lines.at(-1)
      const gap = line ? Math.abs(next.start - line.end) / Math.max(line.size, next.size) : 0
      if (line && isBelowInColumn(line, next)) {
        line.text += next.text
        line.baseline = next.baseline
      } else if (!line || isNewLine) lines.push(next)
      else if (gap > LEAST_CELL_GAP) {
        // A cell with several lines ends higher or lower than the centred cell beside it.
        line.hasNextCell = Math.abs(next.baseline - line.baseline) < next.size / 4
        lines.push(next)
      } else {
        append(line, next, gap > LEAST_SPACE ? ' ' : '')
        line.end = next.end
        line.size = Math.max(line.size, next.size)
        if (!line.sizes.includes(next.size)) line.sizes.push(next.size)
      }
      isNewLine = false
    }
    if (item.hasEOL) isNewLine = true
  }
  const spacedLetters = new RegExp(SPACED_LETTERS, 'gu')
  for (const line of lines)
    line.text = line.text
      .replace(spacedLetters, letters => letters.replaceAll(' ', ''))
      .replace(/(?<=(.)) (?=(.))/gu, (space, before, after) =>
        GAP_AT_PUNCTUATION.test(before + after) ? '' : space,
      )
  return lines
}

/** Vertical text comes character by character, each right below the last one. Lines are further apart. */
const isBelowInColumn = (line: Line, next: Line) =>
  /^[^!-~]$/.test(next.text) &&
  Math.abs(next.start - line.start) < next.size &&
  line.baseline > next.baseline &&
  line.baseline - next.baseline < 1.1 * next.size &&
  line.end - line.start < 1.1 * next.size

/** The items of a line come from left to right, also those that are read from right to left. */
function append(line: Line, next: Line, space: string) {
  const from = line.rightToLeftFrom
  const isRightToLeft = next.rightToLeftFrom !== undefined
  if (isRightToLeft && from !== undefined)
    line.text = line.text.slice(0, from) + next.text + space + line.text.slice(from)
  else {
    line.text += space
    line.rightToLeftFrom = isRightToLeft ? line.text.length : undefined
    line.text += next.text
  }
}

function locate({ str, dir, transform: [a, b, , , x, y], width, height }: TextItem): Line {
  const scale = Math.hypot(a, b) || 1
  const start = (x * a + y * b) / scale
  return {
    text: replaceSymbols(replaceLookalikes(str)),
    start,
    end: start + width,
    baseline: (y * a - x * b) / scale,
    size: height,
    sizes: [height],
    rightToLeftFrom: dir === 'rtl' ? 0 : undefined,
  }
}

/** The label is the last line that begins to the left of the text or above it. */
function insertBehindLabel(lines: Line[], { text, rect: [left, bottom, right] }: TypedText) {
  const label = lines.findLastIndex(({ start, baseline }) => start <= left && baseline >= bottom)
  lines.splice(label + 1, 0, { text, start: left, end: right, baseline: bottom, size: 0, sizes: [] })
}

/** Word processors let Chinese punctuation at the end of a line stand in the margin. */
const ENDS_IN_MARGIN = /[\u3001\u3002\uff01-\uff0f\uff1a-\uff1f”’]$/

/** The lines of a paragraph have the same size and lie below each other at about equal distances. */
function findParagraphs(lines: Line[]) {
  const distances = lines.map((line, i) => (i ? distanceBetween(lines[i - 1], line) : Infinity))
  for (const [i, line] of lines.entries()) {
    const usual = Math.min(distances[i - 1] ?? Infinity, distances[i + 1] ?? Infinity)
    // Larger letters need more room above them.
    const isSameParagraph =
      distances[i] < Infinity && distances[i] < (1.3 * usual * line.size) / sharedSize(lines[i - 1], line)
    const edge = ENDS_IN_MARGIN.test(line.text) ? line.end - line.size : line.end
    line.paragraph = (isSameParagraph && lines[i - 1].paragraph) || { lineCount: 0, edge }
    line.paragraph.lineCount++
    line.paragraph.edge = Math.max(line.paragraph.edge, edge)
  }
}

function distanceBetween(line: Line, next: Line) {
  const distance = line.baseline - next.baseline
  const isBelow = distance > 0 && distance < LARGEST_LINE_HEIGHT * Math.max(line.size, next.size)
  const isSameColumn = next.start < line.end && line.start < next.end && !next.hasNextCell
  return isBelow && isSameColumn && areEqualInSize(line, next) ? distance : Infinity
}

/** Returns the size of the smallest letters that both lines have. */
const sharedSize = (a: Line, b: Line) =>
  Math.min(...a.sizes.filter(size => b.sizes.some(other => Math.abs(size - other) < size / 10)))
const areEqualInSize = (a: Line, b: Line) => sharedSize(a, b) < Infinity

const isDividedWord = (line: Line, next: Line) =>
  line.paragraph === next.paragraph && /[a-z][-‐]$/.test(line.text) && /^[a-z]/.test(next.text)

/** Tells whether the text goes on in the next line without a space. */
function continues(line: Line, next: Line) {
  const { paragraph, text } = line
  const seam = text.slice(-1) + next.text[0]
  if (!paragraph || startsListItem(next.text) || !isWrapped(line, next, paragraph.edge)) return false
  if (next.paragraph === paragraph)
    // Chinese lines wrap in the middle of words, Latin ones after a dash, and prices where a cell is too narrow.
    return CHINESE.test(seam) || /\w[-–/]$/.test(text) || (/\d[.,]\d?$/.test(text) && /^\d+$/.test(next.text))
  const isNextColumn = next.start > line.end && next.baseline > line.baseline + line.size
  return (
    isNextColumn && paragraph.lineCount > 1 && areEqualInSize(line, next) && /^\p{Script=Han}{2}$/u.test(seam)
  )
}

/** What cannot be divided between two lines: a character or a Latin word, with the punctuation behind it. */
const FIRST_WORD = /^(?:[!-~]+|.)[\u3001\u3002\uff01-\uff0f\uff1a-\uff1f”’]*/u

/** A line is wrapped when the next word would have reached beyond the longest line. Punctuation may do so a little. */
function isWrapped(line: Line, next: Line, edge: number) {
  const [word] = FIRST_WORD.exec(next.text) ?? ['']
  const width = [...word].reduce((sum, character) => sum + (character > '~' ? 1 : 0.6), 0.5)
  return line.end + width * next.sizes[0] > edge
}
