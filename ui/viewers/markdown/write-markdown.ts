import type { Mark, Node } from '@tiptap/pm/model'
import type { BlockContent, Nodes, PhrasingContent, RootContent } from 'mdast'
import { gfmTableToMarkdown } from 'mdast-util-gfm-table'
import { gfmTaskListItemToMarkdown } from 'mdast-util-gfm-task-list-item'
import { defaultHandlers, type Handle, type Options, toMarkdown } from 'mdast-util-to-markdown'
import { ADDRESS } from '../../../common/markdown-tree'
import { schema } from './schema'

const { nodes, marks } = schema

/** A character, picture or line break with the formats that it has. */
interface Piece {
  content: PhrasingContent
  marks: readonly Mark[]
}

const EMPHASIS = { bold: 'strong', italic: 'emphasis', strike: 'delete' } as const

/** Turns a block into a Markdown tree, without what Markdown cannot express, such as empty paragraphs. */
export function toTree(node: Node): Nodes {
  const { level, language: lang, meta, start, isLoose: spread, isDone } = node.attrs
  switch (node.type) {
    case nodes.paragraph:
      return { type: 'paragraph', children: toLine(node, false) }
    case nodes.heading:
      return { type: 'heading', depth: level, children: toLine(node, true) }
    case nodes.blockquote:
      return { type: 'blockquote', children: toBlocks(node) }
    case nodes.horizontalRule:
      return { type: 'thematicBreak' }
    case nodes.codeBlock:
      return { type: 'code', lang, meta, value: node.textContent }
    case nodes.bulletList:
    case nodes.orderedList: {
      const children = node.children.map(item => toTree(item) as never)
      return node.type === nodes.orderedList
        ? { type: 'list', ordered: true, start, spread, children }
        : { type: 'list', spread, children }
    }
    case nodes.listItem: {
      const children = toBlocks(node)
      const [first] = children
      // The box of a task needs a text after it.
      const checked = first?.type === 'paragraph' && first.children.length ? isDone : null
      return { type: 'listItem', checked, spread, children }
    }
    case nodes.table:
      return {
        type: 'table',
        align: node.firstChild!.children.map(cell => cell.attrs.align),
        children: node.children.map(row => ({
          type: 'tableRow',
          children: row.children.map(cell => ({ type: 'tableCell', children: toLine(cell, true) })),
        })),
      }
  }
  const source = node.textContent.replace(/[ \t\n]+$/, '')
  if (node.type !== nodes.frontMatter) return { type: 'html', value: source }
  // After an empty first line, other programs would take the properties for text.
  return { type: 'html', value: `---\n${source.replace(/^\s*\n/, '')}\n---` }
}

const toBlocks = (node: Node) =>
  node.children
    .filter(child => !isBlank(child))
    .map(child => {
      const block = toTree(child) as BlockContent
      // After the marker of a list item, such spaces would have to stand before all of its lines.
      return block.type === 'html' ? { ...block, value: block.value.trimStart() } : block
    })

/** A paragraph without anything to see cannot be expressed in Markdown. */
export const isBlank = (node: Node) =>
  node.isTextblock &&
  node.type !== nodes.codeBlock &&
  node.children.every(({ type, text }) => type === nodes.hardBreak || (text && !text.trim()))

/** Converts the content of a text block. Headings and table cells are one line of source. */
function toLine(node: Node, isOneLine: boolean) {
  const pieces: Piece[] = []
  const lastBreak = () =>
    pieces.length ? pieces.at(-1)!.content.type === 'break' || isSoftBreak(pieces.at(-1)!) : true
  const trimEnd = () => {
    for (
      let last = pieces.at(-1);
      last?.content.type === 'text' && !isSoftBreak(last);
      last = pieces.at(-1)
    ) {
      last.content.value = last.content.value.replace(/[ \t]+$/, '')
      if (last.content.value) break
      pieces.pop()
    }
  }
  const contents = node.children.flatMap(child => toPhrasing(child).map(content => ({ child, content })))
  for (const { child, content } of contents) {
    if (child.type === nodes.hardBreak) {
      trimEnd()
      // A soft break after another break would end the paragraph.
      if (!child.attrs.isSoft || isOneLine || lastBreak())
        Object.assign(content, { type: 'break', value: undefined })
    } else if (content.type === 'text' && lastBreak()) {
      content.value = content.value.replace(/^[ \t]+/, '')
      if (!content.value) continue
    }
    if (child.type !== nodes.hardBreak || pieces.length)
      pieces.push({
        content,
        marks: child.marks.filter(({ type }) => type !== marks.code && type !== marks.source),
      })
  }
  trimEnd()
  while (pieces.length && lastBreak()) {
    pieces.pop()
    trimEnd()
  }
  return nest(pieces)
}

const isSoftBreak = ({ content }: Piece) => content.type === 'text' && content.value === '\n'

const ATTRIBUTE = String.raw`\s+[a-z_:][\w.:-]*(?:\s*=\s*(?:[^\s"'=<>\x60]+|'[^']*'|"[^"]*"))?`
const TAG = String.raw`<(?:[a-z][a-z\d-]*(?:${ATTRIBUTE})*\s*/?|/[a-z][a-z\d-]*\s*|!--[\s\S]*?--|\?[\s\S]*?\?|![a-z][^>]*)>`
/** HTML tags and footnote references. The user may have turned some of them into something else. */
const INLINE_SOURCE = new RegExp(String.raw`(${TAG}|\[\^[^\]\s]+\])`, 'i')

/** The library would put a space in place of a line end before inline HTML. */
const asWritten = (value: string) => ({ type: 'asWritten', value }) as unknown as PhrasingContent

function toPhrasing({ type, text, marks: formats, attrs }: Node): PhrasingContent[] {
  if (text && marks.code.isInSet(formats)) return [{ type: 'inlineCode', value: text }]
  if (text && marks.source.isInSet(formats))
    return text
      .split(INLINE_SOURCE)
      .flatMap((value, index) => (index % 2 ? asWritten(value) : value ? { type: 'text', value } : []))
  if (text) return [{ type: 'text', value: text }]
  if (type === nodes.hardBreak) return [{ type: 'text', value: '\n' }]
  if (type === nodes.formula) return [asWritten(attrs.source)]
  const { src: url, reference } = attrs
  const alt = attrs.alt ?? ''
  const title = attrs.title || null
  return [reference ? { type: 'imageReference', alt, ...reference } : { type: 'image', url, alt, title }]
}

/** Nests the formats of a line, the longest outside. */
function nest(pieces: Piece[]): PhrasingContent[] {
  const result: PhrasingContent[] = []
  for (let index = 0; index < pieces.length; ) {
    const start = index
    const endOf = (mark: Mark) => {
      let end = start
      while (end < pieces.length && mark.isInSet(pieces[end].marks)) end++
      return end
    }
    const [first, ...others] = pieces[start].marks
    if (!first) {
      append(result, pieces[index++].content)
      continue
    }
    const mark = others.reduce((longest, other) => (endOf(other) > endOf(longest) ? other : longest), first)
    index = endOf(mark)
    const children = nest(
      pieces.slice(start, index).map(({ content, marks }) => ({ content, marks: mark.removeFromSet(marks) })),
    )
    // Markdown has no emphasis that begins or ends with white space.
    const before = takeSpace(children, 'shift')
    const after = takeSpace(children, 'pop').reverse()
    for (const space of before) append(result, space)
    if (children.length) result.push(wrap(mark, children))
    for (const space of after) append(result, space)
  }
  return result
}

function wrap(mark: Mark, children: PhrasingContent[]): PhrasingContent {
  if (mark.type !== marks.link) return { type: EMPHASIS[mark.type.name as keyof typeof EMPHASIS], children }
  const { href: url, reference } = mark.attrs
  const title = mark.attrs.title || null
  return (
    reference ? { type: 'linkReference', ...reference, children } : { type: 'link', url, title, children }
  ) as PhrasingContent
}

function append(line: PhrasingContent[], content: PhrasingContent) {
  const last = line.at(-1)
  const isText = content.type === 'text' || content.type === 'inlineCode'
  if (isText && last?.type === content.type) last.value += content.value
  else line.push(isText ? { ...content } : content)
}

/** Takes the white space off one end of a line. */
function takeSpace(line: PhrasingContent[], side: 'shift' | 'pop'): PhrasingContent[] {
  const end = line.at(side === 'shift' ? 0 : -1)
  if (end?.type === 'break') return [line[side]()!, ...takeSpace(line, side)]
  if (end?.type !== 'text') return []
  const space = (side === 'shift' ? /^\s+/ : /\s+$/).exec(end.value)?.[0]
  if (!space) return []
  end.value = side === 'shift' ? end.value.slice(space.length) : end.value.slice(0, -space.length)
  const taken: PhrasingContent = { type: 'text', value: space }
  if (end.value) return [taken]
  line[side]()
  return [taken, ...takeSpace(line, side)]
}

/** Bold text keeps its plain form next to Chinese punctuation, where the library would write character references. */
const emphasis =
  (marker: string): Handle =>
  (node, _, state, info) =>
    marker + state.containerPhrasing(node, { ...info, before: marker[0], after: marker[0] }) + marker

const htmlEmphasis =
  (tag: string): Handle =>
  (node, _, state, info) =>
    `<${tag}>${state.containerPhrasing(node, { ...info, before: '>', after: '<' })}</${tag}>`

const lineBreak: Handle = (_, __, { stack }, { before }) => {
  const isOneLine = stack.some(name => name === 'tableCell' || name.startsWith('heading'))
  // An empty line would end the paragraph.
  return isOneLine || before === '\n' ? '<br>' : '  \n'
}

/** The library would underline a heading with a line break, which other programs do not take for a title. */
const heading: Handle = (node, parent, state, info) =>
  defaultHandlers
    .heading({ ...node, depth: 6 }, parent, state, info)
    .replace('######', '#'.repeat(node.depth))

const targetOf = (address: string) => (/^www/i.test(address) ? `http://${address}` : address)

/** A bare address would take in a picture or a link that follows it. */
const enclose = (address: string) =>
  address === targetOf(address) ? `<${address}>` : `[${address}](${targetOf(address)})`

/** The library would escape the underscores of a web address, and so break it. */
const text =
  (isExact: boolean): Handle =>
  (node, _, state, info) => {
    const isInLink = state.stack.some(name => name === 'label' || name === 'autolink')
    return node.value
      .split(ADDRESS)
      .map((part: string, index: number, parts: string[]) => {
        if (index % 2) return isExact && !isInLink ? enclose(part) : part
        const before = index ? parts[index - 1].slice(-1) : info.before
        return state.safe(part, { ...info, before, after: parts[index + 1]?.[0] ?? info.after })
      })
      .join('')
  }

const options: Options = {
  extensions: [gfmTableToMarkdown({ tablePipeAlign: false }), gfmTaskListItemToMarkdown()],
  bullet: '-',
  rule: '-',
  fences: true,
  listItemIndent: 'one',
  unsafe: ['~', '$'].map(character => ({ character, inConstruct: 'phrasing' })),
}

/** At the beginning of a further line, some HTML would end the paragraph if it were not indented. */
const indentedHtml: Handle = (node, parent, _, { before }) =>
  before === '\n' && parent?.children[0] !== node ? `    ${node.value}` : node.value

const common = { heading, break: lineBreak, asWritten: ({ value }: { value: string }) => value }
const asIndented = { asWritten: indentedHtml }

const asHtml = {
  strong: htmlEmphasis('strong'),
  emphasis: htmlEmphasis('em'),
  delete: htmlEmphasis('del'),
}

const styles = {
  /** The form that people write. Next to some characters, it reads as something else. */
  plain: {
    strong: emphasis('**'),
    emphasis: emphasis('*'),
    delete: emphasis('~~'),
    text: text(false),
    ...common,
  },
  html: { ...asHtml, text: text(false), ...common },
  exact: { ...asHtml, text: text(true), ...common, ...asIndented },
} satisfies Record<string, Options['handlers']>

export type WrittenForm = keyof typeof styles

const unsafeNeighbours: Options['unsafe'] = [
  /** The text of a link would become the name of a definition. */
  { character: ':', before: '\\]', inConstruct: 'phrasing' },
  /** Before a digit, a dollar sign belongs to a price instead of a formula. */
  ...[...'0123456789'].map(character => ({ character, before: '\\$', inConstruct: 'phrasing' as const })),
]

/** Writes one block as Markdown. */
export const writeTree = (tree: Nodes, style: WrittenForm = 'plain', more: Options = {}) =>
  toMarkdown(
    { type: 'root', children: [tree as RootContent] },
    {
      ...options,
      ...more,
      unsafe: style === 'exact' ? [...options.unsafe!, ...unsafeNeighbours] : options.unsafe,
      handlers: styles[style],
    },
  ).replace(/[ \t\n]+$/, '')

export const writeMarkdown = (node: Node) => writeTree(toTree(node))

/** Describes what a block shows. Markdown that reads as the same block has the same description. */
export const describe = (node: Node) => JSON.stringify(flatten(toTree(node)))

type Described = [shown: { type?: unknown; value?: unknown }, ...formatsOrContent: unknown[]]

/** A bare web address shows the same as a link to it. */
const describeLink = (address: string) =>
  JSON.stringify({ type: 'link', url: targetOf(address), title: null })

/** Lists the formats of each piece of text, because it does not matter which of them is outside. */
function flatten(tree: Nodes, formats: string[] = []): Described[] {
  // These fields change how the Markdown looks, but not what it shows.
  const { spread, referenceType, label, ...shown } = tree as unknown as Record<string, unknown>
  // A footnote reference is text wherever its footnote is missing.
  if (shown.type === 'asWritten' && String(shown.value).startsWith('[^')) shown.type = 'text'
  const isInLink = formats.some(format => format.startsWith('{"type":"link'))
  const parts = tree.type === 'text' && !isInLink ? tree.value.split(ADDRESS) : []
  if (parts.length > 1)
    return parts.flatMap((value, index) =>
      value ? flatten({ type: 'text', value }, index % 2 ? [...formats, describeLink(value)] : formats) : [],
    )
  if (!('children' in tree)) return [[shown, ...formats.toSorted()]]
  const { children, ...own } = shown
  if (!['strong', 'emphasis', 'delete', 'link', 'linkReference'].includes(tree.type))
    return [[own, joinTexts(tree.children.flatMap(child => flatten(child)))]]
  return tree.children.flatMap(child => flatten(child, [...formats, JSON.stringify(own)]))
}

function joinTexts(pieces: Described[]) {
  const joined: Described[] = []
  for (const [shown, ...formats] of pieces) {
    const [last, ...lastFormats] = joined.at(-1) ?? [{}]
    if (shown.type === 'text' && last.type === 'text' && String(formats) === String(lastFormats))
      joined[joined.length - 1] = [{ ...last, value: `${last.value}${shown.value}` }, ...formats]
    else joined.push([shown, ...formats])
  }
  return joined
}
