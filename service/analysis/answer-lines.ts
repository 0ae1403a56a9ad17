/** One line of an answer without its Markdown. */
export interface AnswerLine {
  text: string
  /**
   * The outline level of a line that opens a section, lowest first: headings, numbered items, bold lines,
   * bullets. Running text has none.
   */
  level?: number
  /** Set for a row of a table. */
  cells?: string[]
  /** The line follows an empty one. */
  opensParagraph: boolean
  isIndented: boolean
}

const NUMBERED = 10
const BOLD = 20
const BULLET = 30

const sourceLabel =
  /^[^\p{L}]*(参考(资料|来源|文献|链接)|信息来源|资料来源|引用来源|来源|references|sources)[^\p{L}]*$/iu

export function readAnswerLines(markdown: string): AnswerLine[] {
  const lines: AnswerLine[] = []
  let opensParagraph = true
  for (const raw of withoutSourceLists(markdown.split(/\r?\n/))) {
    const text = plainText(raw)
    if (text) {
      const indent = indentOf(raw)
      const cells = raw
        .trim()
        .match(/^\|(.*?)\|?$/)?.[1]
        .split('|')
        .map(plainText)
      lines.push({ text, level: levelOf(raw, indent), cells, opensParagraph, isIndented: indent > 0 })
    }
    opensParagraph = !text
  }
  return lines
}

const indentOf = (raw: string) => raw.length - raw.trimStart().length
const isHeading = (raw: string) => /^#+ /.test(raw)
const isBullet = (raw: string) => /^\s*[-*•+] /.test(raw)
const hasLink = (raw: string) => /https?:\/\//.test(raw)

/** Brand names in the titles of sources do not count as mentions. The answer may go on after such a list. */
function withoutSourceLists(lines: string[]) {
  const kept: string[] = []
  for (let i = 0; i < lines.length; i++) {
    if (sourceLabel.test(plainText(lines[i]))) i += sourceListLength(lines[i], lines.slice(i + 1))
    else kept.push(lines[i])
  }
  return kept
}

/** Returns how many of the lines after a label such as "来源：" belong to its list. */
function sourceListLength(label: string, following: string[]) {
  if (hasLink(label)) return 0
  if (isHeading(label)) return [...following, '# '].findIndex(isHeading)
  let length = 0
  let count = 0
  let firstIsNumbered: boolean | undefined
  for (const [i, line] of following.entries()) {
    if (!line.trim()) continue
    const number = line.match(/^\s*\[?\^?(\d+)[\].、)）]/)?.[1]
    firstIsNumbered ??= number !== undefined
    // Bullets beside the label's own, or after a gap, belong to the answer again.
    const isInBlock = (!count || i === length) && !(isBullet(label) && indentOf(line) <= indentOf(label))
    const isItem = number
      ? firstIsNumbered && Number(number) === count + 1
      : isInBlock && !firstIsNumbered && (isBullet(line) || hasLink(line))
    if (!isItem) break
    count++
    length = i + 1
  }
  return length
}

function levelOf(raw: string, indent: number) {
  const line = raw.trim()
  const heading = line.match(/^#+(?= )/)
  if (heading) return heading[0].length
  if (/^(\*\*)?(\d+[.、)）]|[一二三四五六七八九十]+、)/.test(line)) return NUMBERED + indent
  if (/^\*\*[^*]+\*\*[:：]?$/.test(line)) return BOLD + indent
  if (/^[-*•+] /.test(line)) return BULLET + indent
}

const plainText = (line: string) =>
  line
    .replace(/\*\*|__|`|~~/g, '')
    .replace(/!\[[^\]]{0,1000}\]\([^)]*\)/g, '')
    .replace(/\[([^\]]{0,1000})\]\([^)]*\)/g, '$1')
    .replace(/https?:\/\/[^\s)\]]+/g, '')
    .replace(/\[\^?\d+\]/g, '')
    .replace(/^\s*((#+|[-*•+]|>)\s+)?((\d+[.、)）]|[一二三四五六七八九十]+、)\s*)?/, '')
    .replace(/^\s*\|[\s:|-]+\|\s*$/, '')
    .replace(/^\s*\||\|\s*$/g, '')
    .replace(/\s*\|\s*/g, '；')
    .trim()
