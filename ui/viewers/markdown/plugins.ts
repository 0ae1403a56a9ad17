import type { Attrs, Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { ADDRESS } from '../../../common/markdown-tree'
import { HIGHLIGHT_CLS } from '../selection/use-scroll-target'
import { type BlockSources, findMissingEnd, readFrontMatter } from './block-sources'
import { findChangedBlocks, isWholeChange } from './changed-blocks'
import { type Definitions, findDefinitions } from './definitions'
import { readMarkdown } from './read-markdown'
import { isSourceText, schema } from './schema'

const { nodes } = schema

interface Highlight {
  blocks: { place: number; node: Node }[]
}

const highlightKey = new PluginKey<DecorationSet>('highlight')

export const setHighlight = (tr: Transaction, blocks: Highlight['blocks']) =>
  tr.setMeta(highlightKey, { blocks })

/** Marks the blocks that a link names. */
export const highlight = new Plugin<DecorationSet>({
  key: highlightKey,
  state: {
    init: () => DecorationSet.empty,
    apply(tr, marked) {
      const change: Highlight | undefined = tr.getMeta(highlightKey)
      if (!change) return marked.map(tr.mapping, tr.doc)
      return DecorationSet.create(
        tr.doc,
        change.blocks.map(({ place, node }) =>
          Decoration.node(place, place + node.nodeSize, { class: HIGHLIGHT_CLS }),
        ),
      )
    },
  },
  props: { decorations: state => highlightKey.getState(state) },
})

function findAddresses(block: Node, place: number) {
  const found: Decoration[] = []
  if (!/https?:|www\./i.test(block.textContent)) return found
  const search = (node: Node, start: number) => {
    if (!node.isText || schema.marks.code.isInSet(node.marks) || schema.marks.link.isInSet(node.marks)) return
    for (const { index, 0: address } of node.text!.matchAll(ADDRESS)) {
      const href = /^www/i.test(address) ? `http://${address}` : address
      found.push(Decoration.inline(start + index, start + index + address.length, { nodeName: 'a', href }))
    }
  }
  block.descendants((node, offset) => {
    search(node, place + 1 + offset)
    return !isSourceText(node)
  })
  return found
}

/** Draws web addresses as links. In Markdown, they need no markup. */
export const bareAddresses = new Plugin<DecorationSet>({
  state: {
    init(_, { doc }) {
      const found: Decoration[] = []
      doc.forEach((block, place) => void (isSourceText(block) || found.push(...findAddresses(block, place))))
      return DecorationSet.create(doc, found)
    },
    apply(tr, known) {
      if (!tr.docChanged) return known
      let links = known.map(tr.mapping, tr.doc)
      const change = findChange(tr.before, tr.doc)
      let place = change.start
      for (const block of change.after) {
        const old = links.find(place, place + block.nodeSize)
        const found = isSourceText(block) ? [] : findAddresses(block, place)
        if (old.length) links = links.remove(old)
        if (found.length) links = links.add(tr.doc, found)
        place += block.nodeSize
      }
      return links
    },
  },
  props: {
    decorations(state) {
      return this.getState(state)
    },
  },
})

const isSource = ({ type }: Node) => type === nodes.sourceBlock || type === nodes.frontMatter

/** Finds the source that the selection is in. */
function findOpenSource({ selection: { $from, $to } }: EditorState) {
  const isOpen = isSource($from.parent) && $from.sameParent($to)
  return isOpen ? { node: $from.parent, place: $from.before() } : undefined
}

/** Reads an edited source again. It may have become something else. */
function readSource(node: Node) {
  const { type, textContent: text } = node
  if (type === nodes.frontMatter) {
    if (!text.trim()) return []
    const source = `---\n${text.replace(/^\s*\n/, '')}\n---`
    const frontMatter = readFrontMatter(source)
    return frontMatter?.length === source.length
      ? [frontMatter.node]
      : [nodes.codeBlock.create({ language: 'yaml' }, node.content)]
  }
  const read = readMarkdown(text).map(block => block.node)
  const last = read.at(-1) ?? nodes.paragraph.create()
  const end = findMissingEnd(last, last.textContent)
  return end ? readMarkdown(text + end).map(block => block.node) : [...read.slice(0, -1), last]
}

/** Returns the changed top-level blocks of the new document, and where they begin and end. */
function findChange(before: Node, after: Node) {
  const change = findChangedBlocks(before, after)
  let start = 0
  for (const block of after.children.slice(0, change.start)) start += block.nodeSize
  const end = change.after.reduce((place, { nodeSize }) => place + nodeSize, start)
  return { ...change, start, end }
}

/** Shows the source of a formula or of HTML while the selection is in it, and reads it again afterwards. */
const rereadSources = new Plugin({
  props: {
    decorations(state) {
      const open = findOpenSource(state)
      if (!open) return null
      const { place, node } = open
      return DecorationSet.create(state.doc, [
        Decoration.node(place, place + node.nodeSize, { class: 'is-open' }),
      ])
    },
  },
  appendTransaction(transactions, before, after) {
    if (transactions.some(isWholeChange)) return null
    const { doc, tr } = after
    const places = new Set<number>()
    const left = findOpenSource(before)
    if (left) places.add(transactions.reduce((place, { mapping }) => mapping.map(place), left.place))
    if (before.doc !== doc) {
      const { start, end } = findChange(before.doc, doc)
      doc.nodesBetween(start, end, (node, place) => {
        if (isSource(node)) places.add(place)
        return !node.isTextblock
      })
    }
    const open = findOpenSource(after)?.place
    for (const place of [...places].sort((a, b) => b - a)) {
      const node = doc.nodeAt(place)
      if (place === open || !node || !isSource(node)) continue
      const read = readSource(node)
      if (read.length !== 1 || !read[0].eq(node)) tr.replaceWith(place, place + node.nodeSize, read)
    }
    return tr.docChanged ? tr : null
  },
})

/** Returns the attributes of the links that have this definition. */
function readTarget(identifier: string, definitions: Definitions) {
  const [link] = readMarkdown(`[x][${identifier}]`, definitions.get(identifier))
  return link.node.firstChild?.marks[0]?.attrs
}

/** Tells whether the document still has a definition, perhaps below another one of the same name. */
function hasSource(doc: Node, definition?: string) {
  let isFound = false
  if (definition)
    doc.descendants(node => {
      isFound ||= node.type === nodes.sourceBlock && node.textContent.includes(definition)
      return !isFound && !node.isTextblock
    })
  return isFound
}

const UNKNOWN: Definitions = new Map()

/**
 * Reads references again when the user has changed their definitions. A link or a picture keeps its address if its
 * definition was deleted, was not pasted with it, or is not the first one of that name.
 */
function createReferences(sources: BlockSources) {
  /** Knows the definitions that the references were read with. */
  const references: Plugin<Definitions> = new Plugin<Definitions>({
    state: {
      init: (_, { doc }) => findDefinitions(doc.children),
      apply(tr, known, before, after) {
        // Half an address is no definition.
        if (findOpenSource(after)) return isWholeChange(tr) ? UNKNOWN : known
        return tr.docChanged || findOpenSource(before) ? findDefinitions(after.doc.children) : known
      },
    },
    appendTransaction(transactions, before, after) {
      const { doc, tr } = after
      const [old, known] = [before, after].map(state => references.getState(state)!)
      if ((before.doc === doc && old === known) || transactions.some(isWholeChange)) return null
      const changes = [...known].filter(([name, text]) => old.get(name) !== text)
      const changed = new Map(changes.filter(([name]) => !hasSource(doc, old.get(name))))
      if (changed.size)
        doc.forEach((block, place) => {
          const read = sources.readAgain(block, changed, new Map([...old, ...changed]))
          const start = tr.mapping.map(place)
          if (read !== block) tr.replaceWith(start, start + block.nodeSize, read)
        })

      const definitions = findOpenSource(after)
        ? new Map([...findDefinitions(doc.children), ...known])
        : known
      const targets = new Map<string, Attrs | undefined>()
      const isLost = ({ reference, href, src, title }: Attrs) => {
        if (!reference) return false
        const { identifier } = reference
        if (!targets.has(identifier)) targets.set(identifier, readTarget(identifier, definitions))
        const target = targets.get(identifier)
        return target?.href !== (href ?? src) || target?.title !== title
      }
      const isAnyLost =
        old === UNKNOWN || changed.size < changes.length || [...old.keys()].some(name => !known.has(name))
      const { start, end } = isAnyLost ? { start: 0, end: doc.content.size } : findChange(before.doc, doc)
      tr.doc.nodesBetween(tr.mapping.map(start), tr.mapping.map(end), (node, place) => {
        if (node.type === nodes.image && isLost(node.attrs)) tr.setNodeAttribute(place, 'reference', null)
        const link = schema.marks.link.isInSet(node.marks)
        if (link && isLost(link.attrs))
          tr.addMark(place, place + node.nodeSize, link.type.create({ ...link.attrs, reference: null }))
      })
      return tr.docChanged ? tr : null
    },
  })
  return references
}

/** Turns the line ends of code that was joined to a paragraph into line breaks. */
const lineBreaks = new Plugin({
  appendTransaction(_, before, { doc, tr }) {
    if (before.doc === doc) return null
    const { start, end } = findChange(before.doc, doc)
    const found: number[] = []
    doc.nodesBetween(start, end, (node, place) => {
      if (node.isText) for (const { index } of node.text!.matchAll(/\n/g)) found.push(place + index)
      return !isSourceText(node)
    })
    for (const line of found) tr.replaceWith(line, line + 1, nodes.hardBreak.create({ isSoft: true }))
    return found.length ? tr : null
  },
})

/** What keeps the document such that Markdown can express it. */
export const createCorrections = (sources: BlockSources) => [
  rereadSources,
  createReferences(sources),
  lineBreaks,
]
