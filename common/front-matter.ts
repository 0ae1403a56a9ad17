const BLOCK = /(^|\n)---[ \t]*\n((?:[^\n]*\n)*?)---[ \t]*(?:\n|$)/g
const KEY = /^[^\S\n]*[a-z_][\w.-]*\s*:(?!\/\/)/i
const FIELD_OR_ITEM = /^\s*(?:[a-z_][\w.-]*\s*:|-)(?:\s|$)/i
const CODE_BLOCK = /^(```|~~~).*?^\1/gms

export const UNTITLED_ARTICLE = '未命名文章'

/**
 * Splits a Markdown document into its title, its tags and the body without front matter and title heading. Headings
 * below the given level are no titles.
 */
export function parseArticleFrontMatter(
  document: string,
  lowestLevel = 6,
): { title: string; tags: string[]; body: string } {
  const { blocks, body } = splitFrontMatter(document)
  const { title, tags } = parseFrontMatterFields(blocks[0] ?? [])
  const found = findHeading(body, lowestLevel)
  const heading = found && withoutMarks(found[1].trim())
  // The platform shows the title itself, so a heading that repeats it would show it twice.
  if (title && title !== heading) return { title, tags, body }
  if (!found) return { title: UNTITLED_ARTICLE, tags, body }
  const rest = body.slice(0, found.index) + body.slice(found.index + found[0].length)
  return { title: heading || UNTITLED_ARTICLE, tags, body: rest }
}

/** The title is published as plain text, where Markdown signs would show. */
const withoutMarks = (heading: string) =>
  heading
    .replace(/\s+#+$/, '')
    .replace(/(?<!\\)(\*{2,3}|__|~~|`)(\S.*?)(?<![\s\\])\1/g, '$2')
    .replace(/\\([!-/:-@[-`{-~])/g, '$1')

/** Returns the match of the first heading. A line in a code block may begin with "#" as well. */
function findHeading(body: string, lowestLevel: number) {
  const withoutCode = body.replace(CODE_BLOCK, block => block.replace(/[^\n]/g, '.'))
  return new RegExp(`^#{1,${lowestLevel}}[^\\S\\n]+(\\S.*)\\s*`, 'm').exec(withoutCode)
}

/** Removes the front matter at the beginning. A similar block inside the text stays. */
export const withoutFrontMatter = (document: string) => splitFrontMatter(document, { onlyAtStart: true }).body

/** Returns the lines of each front matter block, and the document without these blocks. */
export function splitFrontMatter(document: string, { onlyAtStart = false } = {}) {
  const text = document.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n')
  const blocks: string[][] = []
  const body = text.replace(BLOCK, (whole, lineFeed: string, block: string, offset: number) => {
    const lines = block.split('\n').filter(line => line.trim())
    const isAtStart = !text.slice(0, offset).trim()
    // An ordinary passage may stand between two rules. At the beginning of a document, an empty line tells it apart.
    const isFrontMatter = isAtStart ? KEY.test(block) : !onlyAtStart && isListOfFields(lines)
    if (!isFrontMatter) return whole
    blocks.push(lines)
    return lineFeed
  })
  return { blocks, body }
}

const isListOfFields = (lines: string[]) =>
  lines.some(line => KEY.test(line)) && lines.every(line => FIELD_OR_ITEM.test(line))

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
