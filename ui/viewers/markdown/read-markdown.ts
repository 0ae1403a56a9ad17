import type { Mark, Node } from '@tiptap/pm/model'
import type { Nodes, Root } from 'mdast'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import remarkParse from 'remark-parse'
import { type Processor, unified } from 'unified'
import { guardMarkdown, removeMarkdownGuards } from '../../../common/markdown-tree'
import { schema } from './schema'

const { nodes, marks } = schema

/** A top-level block, and where its source lies in the text. */
export interface ReadBlock {
  node: Node
  start: number
  end: number
}

/** Leaves out the slow search for addresses in text, which the editor draws as links by itself. */
function skipAddressSearch(this: Processor) {
  for (const extension of this.data().fromMarkdownExtensions!.flat()) delete extension.transforms
}

const parser = unified()
  .use(remarkParse)
  .use(remarkGfm, { singleTilde: false })
  .use(remarkMath)
  .use(skipAddressSearch)

const EMPHASIS = { strong: marks.bold, emphasis: marks.italic, delete: marks.strike }
const HTML_EMPHASIS: Record<string, keyof typeof EMPHASIS> = {
  strong: 'strong',
  b: 'strong',
  em: 'emphasis',
  i: 'emphasis',
  del: 'delete',
  s: 'delete',
}

/** An escaped sign, the border or the whole of a formula, or a dollar sign, which mostly stands before a price. */
const FORMULA_OR_DOLLAR = /\\.|\$\$+|\$(?![\s\d])(?:[^$\\\n]|\\.)+(?<!\s)\$(?!\d)|\$/g
const DOLLAR = '\ufdd5'

const guard = (markdown: string) =>
  guardMarkdown(markdown).replace(FORMULA_OR_DOLLAR, match => (match === '$' ? DOLLAR : match))
const removeGuards = (text: string) => removeMarkdownGuards(text).replaceAll(DOLLAR, '$')

/** Reads Markdown into top-level blocks. `definitions` are those of the rest of the document. */
export function readMarkdown(markdown: string, definitions = ''): ReadBlock[] {
  const prefix = definitions && `${definitions}\n\n<!-- -->\n\n`
  const text = prefix + markdown
  let guarded = guard(text)
  const hasGuards = guarded !== text && removeGuards(guarded) === text
  if (!hasGuards) guarded = text
  const clean = (value: string) => (hasGuards ? removeGuards(value) : value).replace(/\r\n?/g, '\n')

  let passed = 0
  let offset = -prefix.length
  function offsetOf(position: number) {
    const part = guarded.slice(passed, position)
    offset += hasGuards ? removeGuards(part).length : part.length
    passed = position
    return offset
  }

  const root = parser.parse(guarded) as Root
  const reader = new TreeReader(
    root,
    node => guarded.slice(node.position!.start.offset, node.position!.end.offset),
    clean,
  )
  return root.children.flatMap(child => {
    let first = child.position!.start.offset!
    // A heading with a line below it seems to begin at the definitions right before it.
    if (first < passed) first = passed + /^\s*/.exec(guarded.slice(passed))![0].length
    const start = offsetOf(first)
    const end = offsetOf(child.position!.end.offset!)
    return start < 0 ? [] : { node: reader.block(child), start, end }
  })
}

class TreeReader {
  readonly #definitions = new Map<string, { url: string; title?: string | null }>()
  readonly #sourceOf: (node: Nodes) => string
  readonly #clean: (value: string) => string

  constructor(root: Root, sourceOf: (node: Nodes) => string, clean: (value: string) => string) {
    this.#sourceOf = node => clean(sourceOf(node))
    this.#clean = clean
    for (const node of root.children)
      if (node.type === 'definition' && !this.#definitions.has(node.identifier))
        this.#definitions.set(node.identifier, node)
  }

  block(node: Nodes): Node {
    switch (node.type) {
      case 'paragraph':
        return nodes.paragraph.create(null, this.#line(node.children))
      case 'heading':
        return nodes.heading.create({ level: node.depth }, this.#line(node.children))
      case 'blockquote':
        return nodes.blockquote.create(null, this.#blocks(node.children))
      case 'thematicBreak':
        return nodes.horizontalRule.create()
      case 'code':
        return nodes.codeBlock.create(
          { language: node.lang && this.#clean(node.lang), meta: node.meta && this.#clean(node.meta) },
          this.#text(node.value),
        )
      case 'list': {
        const items = node.children.map(item =>
          nodes.listItem.create(
            { isDone: item.checked ?? null, isLoose: !!item.spread },
            this.#blocks(item.children),
          ),
        )
        return node.ordered
          ? nodes.orderedList.create({ isLoose: !!node.spread, start: node.start ?? 1 }, items)
          : nodes.bulletList.create({ isLoose: !!node.spread }, items)
      }
      case 'table': {
        const columns = Math.max(...node.children.map(row => row.children.length))
        const rows = node.children.map((row, index) => {
          const type = index ? nodes.tableCell : nodes.tableHeader
          const cells = Array.from({ length: columns }, (_, column) =>
            type.create(
              { align: node.align?.[column] ?? null },
              this.#line(row.children[column]?.children ?? []),
            ),
          )
          return nodes.tableRow.create(null, cells)
        })
        return nodes.table.create(null, rows)
      }
      default:
        return nodes.sourceBlock.create(null, this.#text(this.#blockSource(node), false))
    }
  }

  /** Inside a list or a quote, the lines of the source begin with marks that are not part of the block. */
  #blockSource(node: Nodes) {
    if (node.type === 'html') return this.#clean(node.value)
    const outer = node.position!.start.column - 1
    return this.#sourceOf(node).replace(new RegExp(`\\n[ \\t>]{0,${outer}}`, 'g'), '\n')
  }

  #blocks(children: Nodes[]) {
    return children.length ? children.map(child => this.block(child)) : [nodes.paragraph.create()]
  }

  #text(value: string, isGuarded = true) {
    return value ? schema.text(isGuarded ? this.#clean(value) : value) : null
  }

  #line(children: Nodes[], outer: readonly Mark[] = []): Node[] {
    const result: Node[] = []
    for (let index = 0; index < children.length; index++) {
      const emphasis = findHtmlEmphasis(children, index)
      if (emphasis) {
        result.push(...this.#line(children.slice(index + 1, emphasis.end), emphasis.mark.addToSet(outer)))
        index = emphasis.end
      } else result.push(...this.#inline(children[index], outer))
    }
    return result
  }

  #inline(node: Nodes, outer: readonly Mark[]): Node[] {
    switch (node.type) {
      case 'text':
        return this.#lines(node.value, outer)
      case 'strong':
      case 'emphasis':
      case 'delete':
        return this.#line(node.children, EMPHASIS[node.type].create().addToSet(outer))
      case 'inlineCode':
        return node.value
          ? [schema.text(this.#clean(node.value).replaceAll('\n', ' '), marks.code.create().addToSet(outer))]
          : []
      case 'break':
        return [nodes.hardBreak.create(null, null, outer)]
      case 'inlineMath':
        return [nodes.formula.create({ source: this.#sourceOf(node) }, null, outer)]
      case 'link':
        // A bare address is text that is drawn as a link.
        if (!/^[<[]/.test(this.#sourceOf(node))) return this.#line(node.children, outer)
        return this.#line(node.children, marks.link.create(this.#target(node, 'href')).addToSet(outer))
      case 'linkReference':
        return this.#line(node.children, marks.link.create(this.#target(node, 'href')).addToSet(outer))
      case 'image':
      case 'imageReference':
        return [
          nodes.image.create(
            { ...this.#target(node, 'src'), alt: node.alt && this.#clean(node.alt) },
            null,
            outer,
          ),
        ]
      case 'html':
        if (/^<br\s*\/?>$/i.test(node.value)) return [nodes.hardBreak.create(null, null, outer)]
    }
    return this.#lines(this.#sourceOf(node), marks.source.create().addToSet(outer))
  }

  #lines(value: string, outer: readonly Mark[]) {
    return this.#clean(value)
      .split('\n')
      .flatMap((line, index) => [
        ...(index ? [nodes.hardBreak.create({ isSoft: true }, null, outer)] : []),
        ...(line ? [schema.text(line, outer)] : []),
      ])
  }

  #target(node: Nodes, name: 'href' | 'src') {
    const isReference = 'referenceType' in node
    const { url = '', title = null } =
      (isReference
        ? this.#definitions.get(node.identifier)
        : (node as { url?: string; title?: string | null })) ?? {}
    return {
      [name]: this.#clean(url),
      title: title && this.#clean(title),
      reference: isReference
        ? { identifier: node.identifier, label: node.label, referenceType: node.referenceType }
        : null,
    }
  }
}

/** Finds the end of emphasis that is written as HTML, because Markdown cannot express it in every place. */
function findHtmlEmphasis(children: Nodes[], start: number) {
  const tagAt = (index: number) => {
    const node = children[index]
    return node.type === 'html' ? /^<(\/?)([a-z]+)>$/i.exec(node.value) : null
  }
  const [, slash, name = ''] = tagAt(start) ?? []
  const type = HTML_EMPHASIS[name.toLowerCase()]
  if (!type || slash) return undefined
  let depth = 0
  for (let end = start; end < children.length; end++) {
    const tag = tagAt(end)
    if (tag?.[2] === name) depth += tag[1] ? -1 : 1
    if (!depth) return { mark: EMPHASIS[type].create(), end }
  }
}
