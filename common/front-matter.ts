/**
 * The properties with which a document may begin. The editor shows them as such, and readers never see them. The first
 * name is Latin and in small letters, or one that the application reads or writes is among them. Anything else is text,
 * such as "说明: …", "Note: …" or "iPhone: …", and so are the same lines further down.
 */
export const FRONT_MATTER =
  /^---[ \t]*\r?\n(?=[a-z_]{2}[\w-]*:\s|(?:[\p{L}\p{N}_-]+:(?=\s)(?:[^\n]*\n(?!---))+?)?(?:title|tags|AIGC):)([\s\S]*?)\r?\n---(?=[ \t]*(\r?\n|$))/u
const BLANK_START = /^\uFEFF?(?:[^\S\n]*\n)*/
const CODE_BLOCK = /^[ \t]*(```|~~~).*?^[ \t]*\1/gms
const HEADING = /^ {0,3}(#{1,6})[^\S\n]+(\S.*)/gm

export interface Article {
  title: string
  tags: string[]
  /** The text without its title, which platforms and media show above it. */
  body: string
  /** The text with its title, for a file of its own. */
  text: string
}

/** Reads a Markdown document as an article. One without a title of its own is named like the document. */
export function parseArticleFrontMatter(document: string, documentName: string): Article {
  const lines = document.replace(/\r\n?/g, '\n').replace(BLANK_START, '')
  const [frontMatter = '', fields = ''] = FRONT_MATTER.exec(lines) ?? []
  const { title: givenTitle, tags } = parseFrontMatterFields(fields.split('\n'))
  const text = lines.slice(frontMatter.length).replace(BLANK_START, '')

  const heading = findTitleHeading(text, givenTitle || documentName)
  const title = givenTitle || heading?.title || documentName
  const isInText = heading?.title === title
  return {
    title,
    tags,
    body: isInText ? heading.rest : text,
    text: givenTitle && !isInText ? `# ${escapeMarks(givenTitle)}\n\n${text}` : text,
  }
}

/** Finds the heading that names the whole article, and not just its first section. */
function findTitleHeading(text: string, expectedTitle: string) {
  // A line in a code block may begin with "#" as well.
  const withoutCode = text.replace(CODE_BLOCK, block => block.replace(/[^\n]/g, '.'))
  const [first, ...others] = withoutCode.matchAll(HEADING)
  if (!first) return undefined
  const [line, { length: level }, words] = first
  const title = withoutMarks(words)
  const before = text.slice(0, first.index)
  const isAboveAll = others.every(([, marks]) => marks.length > level)
  const isTitle = before.trim()
    ? isAboveAll && level === 1
    : isAboveAll || lettersOf(title) === lettersOf(expectedTitle)
  if (!title || !isTitle) return undefined
  return { title, rest: before + text.slice(first.index + line.length).trimStart() }
}

/** The agent names an article's file after its title, without punctuation and with the date. */
const lettersOf = (name: string) => name.replace(/_\d{4}-?\d\d-?\d\d$/, '').replace(/[^\p{L}\p{N}]/gu, '')

/** The title is published as plain text, where Markdown signs would show. */
const withoutMarks = (heading: string) =>
  heading
    .trim()
    .replace(/\s+#+$/, '')
    .replace(/(?<!\\)!?\[([^\]]*)\]\([^()\s]*\)/g, '$1')
    .replace(/(?<!\\)(\*{2,3}|__|~~|`)(\S.*?)(?<![\s\\])\1/g, '$2')
    .replace(/\\([!-/:-@[-`{-~])/g, '$1')

const escapeMarks = (title: string) => title.replace(/[!-/:-@[-`{-~]/g, '\\$&')

function parseFrontMatterFields(lines: string[]) {
  let title = ''
  let tags: string[] = []
  let isInTagList = false
  for (const line of lines.filter(line => line.trim())) {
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
