const BLOCK = /(^|\n)---[ \t]*\n((?:[^\n]*\n)*?)---[ \t]*(?:\n|$)/g
const KEY = /^\s*[a-z_][\w.-]*\s*:/i
const FIELD_OR_ITEM = /^\s*(?:[a-z_][\w.-]*\s*:|-)(?:\s|$)/i
const HEADING = /^#{1,6}[^\S\n]+(\S.*)\s*/m

export const UNTITLED_ARTICLE = '未命名文章'

/** Splits a Markdown document into its title, its tags and the body without front matter and title heading. */
export function parseArticleFrontMatter(document: string): { title: string; tags: string[]; body: string } {
  const { blocks, body } = splitFrontMatter(document)
  const { title, tags } = parseFrontMatterFields(blocks[0] ?? [])
  const heading = HEADING.exec(body)?.[1].trim()
  // The platform shows the title itself, so a heading that repeats it would show it twice.
  if (title && title !== heading) return { title, tags, body }
  return { title: heading ?? UNTITLED_ARTICLE, tags, body: body.replace(HEADING, '') }
}

/** Returns the lines of each front matter block, and the document without these blocks. */
export function splitFrontMatter(document: string) {
  const text = document.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n')
  const blocks: string[][] = []
  const body = text.replace(BLOCK, (whole, lineFeed: string, block: string, offset: number) => {
    const lines = block.split('\n').filter(line => line.trim())
    if (!looksLikeFrontMatter(lines, !text.slice(0, offset).trim())) return whole
    blocks.push(lines)
    return lineFeed
  })
  return { blocks, body }
}

/** Inside the body the test is stricter, because an ordinary passage may stand between two rules. */
const looksLikeFrontMatter = (lines: string[], isAtStart: boolean) =>
  lines.some(line => KEY.test(line)) && (isAtStart || lines.every(line => FIELD_OR_ITEM.test(line)))

function parseFrontMatterFields(lines: string[]) {
  let title = ''
  let tags: string[] = []
  let isInTagList = false
  for (const line of lines) {
    const item = /^\s*-\s+(.+)/.exec(line)
    if (isInTagList && item) tags.push(unquote(item[1]))
    else if (!line.startsWith(' ')) isInTagList = false

    const [, key, value] = /^(title|tags):\s*(.*)$/.exec(line.trimEnd()) ?? []
    if (key === 'title') title = unquote(value)
    if (key === 'tags') {
      tags = value
        .replace(/^\[(.*)\]$/, '$1')
        .split(',')
        .map(unquote)
      isInTagList = !value
    }
  }
  return { title, tags: tags.filter(Boolean) }
}

const unquote = (value: string) => value.trim().replace(/^["']|["']$/g, '')
