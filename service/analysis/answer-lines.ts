/** One line of an answer without its Markdown. */
export interface AnswerLine {
  text: string
  /**
   * The rank of a line that opens a part of the answer: headings before numbered items, those before bold lines
   * and bullets. Running text has none.
   */
  level?: number
  isTableRow: boolean
  /** An empty line stands before it. */
  opensParagraph: boolean
  isIndented: boolean
}

const NUMBERED = 10
const BOLD = 20
const BULLET = 30

const sourceList =
  /^[^\p{L}]*(参考(资料|来源|文献|链接)|信息来源|资料来源|引用来源|来源|references|sources)[^\p{L}]*$/iu

export function readAnswerLines(markdown: string): AnswerLine[] {
  const lines: AnswerLine[] = []
  let opensParagraph = true
  for (const raw of markdown.split(/\r?\n/)) {
    const text = plainText(raw)
    if (sourceList.test(text)) break
    if (text) {
      const indent = raw.length - raw.trimStart().length
      const isTableRow = raw.trimStart().startsWith('|')
      lines.push({ text, level: levelOf(raw, indent), isTableRow, opensParagraph, isIndented: indent > 0 })
    }
    opensParagraph = !text
  }
  return lines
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
    .replace(/!\[[^\]]*\]\([^)]*\)/g, '')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/https?:\/\/[^\s)\]]+/g, '')
    .replace(/\[\^?\d+\]/g, '')
    .replace(/^\s*((#+|[-*•+]|>)\s+)?((\d+[.、)）]|[一二三四五六七八九十]+、)\s*)?/, '')
    .replace(/^\s*\|[\s:|-]+\|\s*$/, '')
    .replace(/^\s*\||\|\s*$/g, '')
    .replace(/\s*\|\s*/g, '；')
    .trim()
