import type { Node } from '@tiptap/pm/model'
import type { Options } from 'mdast-util-to-markdown'
import { FRONT_MATTER } from '../../../common/front-matter'
import { splitBetweenBlocks } from '../../../common/split-markdown'
import { findChangedBlocks, findCommonEnds } from './changed-blocks'
import {
  type Definitions,
  findDefinitions,
  guessDefinitions,
  isRightGuess,
  selectDefinitions,
} from './definitions'
import { type ReadBlock, readMarkdown } from './read-markdown'
import { isList, isSourceText, schema } from './schema'
import { describe, isBlank, toTree, type WrittenForm, writeTree } from './write-markdown'

const { nodes } = schema

/** A block's Markdown, and the blank lines that follow it. */
interface Source {
  readonly text: string
  gap: string
  /** The block for which the gap was written. */
  next?: Source | 'end'
}

/** How a block is kept apart from one that it did not stand next to before. */
interface Border {
  readonly next: Source
  readonly gap: string
  /** The next block in another form, if its own would continue this block. */
  readonly rewritten: Source
}

interface Piece {
  readonly node: Node
  readonly source: Source
  /** The source and the gap after it. */
  readonly text: string
}

const SLICE_MS = 80
const CHUNK_LENGTH = 2000
/** The total length of the replaced blocks that are kept for undoing. */
const MAX_REPLACED_LENGTH = 20_000_000

const BLANK_LINE = /\n[ \t]*\r?\n/

/** Returns what ends a block that would otherwise go on after the next blank line. */
export function findMissingEnd(node: Node, text: string) {
  const [, fence] = /^ {0,3}(`{3,}|~{3,}|\${2,})/.exec(text) ?? []
  if (fence && isSourceText(node))
    return new RegExp(`\\n[ \\t]*\\${fence[0]}{${fence.length},}[ \\t]*\\r?\\n?$`).test(text)
      ? ''
      : `${text.endsWith('\n') ? '' : '\n'}${fence}`
  if (node.type !== nodes.sourceBlock) return ''
  if (/^ {0,3}<!--/.test(text)) return text.includes('-->') ? '' : ' -->'
  const [, element] = /^ {0,3}<(pre|script|style|textarea)\b/i.exec(text) ?? []
  return element && !text.toLowerCase().includes(`</${element.toLowerCase()}>`) ? `</${element}>` : ''
}

/**
 * Knows the Markdown of every top-level block. What the user has not touched is written back letter by letter, and an
 * edited block gets the same small change in its source.
 */
export class BlockSources {
  readonly #known = new WeakMap<Node, Source>()
  readonly #borders = new WeakMap<Source, Border>()
  /** The known blocks that unknown ones were made from: one, or the first and the last of several joined blocks. */
  readonly #origins = new WeakMap<Node, readonly Node[]>()
  readonly #written = new WeakMap<Node, Map<string, string>>()
  /** Blocks that are no longer in the document, by their text. Undoing brings back equal ones. */
  readonly #replaced = new Map<string, Node[]>()
  #replacedLength = 0
  /** The result of the last call, most of which stays true after an edit. */
  #pieces: readonly Piece[] = []
  #head = ''
  /** The blank lines of a document without blocks. */
  #blank = ''
  #lineEnd = '\n'

  /** Reads a whole document. `pause` runs between slices of the work, and ends it by rejecting. */
  async read(markdown: string, pause: (progress: number) => Promise<void>): Promise<Node> {
    const guessed = guessDefinitions(markdown)
    let blocks = await readDocument(markdown, guessed, pause)
    const definitions = findDefinitions(blocks.map(({ node }) => node))
    if (!isRightGuess(guessed, definitions)) blocks = await readDocument(markdown, definitions, pause)

    this.#pieces = []
    this.#lineEnd = /\r?\n/.exec(markdown)?.[0] ?? '\n'
    this.#head = markdown.slice(0, blocks[0]?.start ?? 0)
    this.#blank = blocks.length ? '' : markdown
    let next: Source | 'end' = 'end'
    for (const [index, { node, start, end }] of [...blocks.entries()].reverse()) {
      next = { text: markdown.slice(start, end), gap: markdown.slice(end, blocks[index + 1]?.start), next }
      this.#known.set(node, next)
    }
    const content = blocks.map(({ node }) => node)
    if (!content.some(({ type }) => type !== nodes.frontMatter)) content.push(nodes.paragraph.create())
    return nodes.doc.create(null, content)
  }

  /** Gives the sources of a document that was read to the blocks of an equal one. */
  transfer(read: Node, doc: Node) {
    for (const [index, node] of read.children.entries()) {
      const source = this.#known.get(node)
      if (source) this.#known.set(doc.child(index), source)
    }
  }

  /** Notes which blocks came from which. This has to be called for every change. */
  follow(before: Node, after: Node) {
    const change = findChangedBlocks(before, after)
    const places = new Map(change.after.map((node, index) => [node, index]))
    let [removed, added] = [0, 0]
    // Blocks between the changed ones may have stayed as they were.
    for (const [index, node] of [...change.before, undefined].entries()) {
      const place = node ? places.get(node) : change.after.length
      if (place === undefined || place < added) continue
      this.#followPlace(change.before.slice(removed, index), change.after.slice(added, place))
      ;[removed, added] = [index + 1, place + 1]
    }
  }

  #followPlace(before: readonly Node[], after: readonly Node[]) {
    const origins = before.flatMap(node => (this.#known.has(node) ? node : (this.#origins.get(node) ?? [])))
    for (const origin of origins) this.#remember(origin)
    const [first, last] = [origins[0], origins.at(-1)]
    if (!last) return
    const isJoined = after.length === 1 && first !== last
    for (const [index, node] of after.entries()) {
      if (this.#known.has(node)) continue
      const isLast = index === after.length - 1
      const origin = (isLast ? undefined : origins[index]) ?? last
      this.#origins.set(node, isJoined ? [first, last] : [origin])
    }
  }

  /** Reads a block again, because definitions of the document have changed. It keeps its source. */
  readAgain(node: Node, changed: Definitions, definitions: Definitions) {
    const source = this.#known.get(node)
    if (!source || !selectDefinitions(changed, source.text)) return node
    const [read, ...others] = readBlocks(source.text, definitions)
    if (!read || others.length || read.eq(node)) return node
    this.#known.set(read, source)
    return read
  }

  /** Returns the document's text. */
  write(doc: Node) {
    const texts = this.pieces(doc).map(({ text }) => text)
    return this.#headOf(doc) + texts.join('') || this.#blank
  }

  /** Front matter only counts from the first line on. */
  #headOf(doc: Node) {
    return doc.firstChild!.type === nodes.frontMatter ? this.#head.replace(/[ \t\r\n]/g, '') : this.#head
  }

  /** Returns each block's place in the document, and the lines of the text that it takes, counted from 1. */
  lines(doc: Node) {
    const places = new Map<Node, number>()
    doc.forEach((node, place) => places.set(node, place))
    let nextLine = this.#headOf(doc).split('\n').length
    return this.pieces(doc).map(({ node, text }) => {
      const firstLine = nextLine
      nextLine += text.split('\n').length - 1
      const lastLine = firstLine + text.trimEnd().split('\n').length - 1
      return { node, place: places.get(node)!, text, firstLine, lastLine }
    })
  }

  /** Returns the blocks that have a source, with the text that each adds to the document. */
  pieces(doc: Node): readonly Piece[] {
    const blocks = doc.children.filter(node => this.#known.has(node) || !isBlank(node) || this.#restore(node))
    const old = this.#pieces
    const most = Math.min(old.length, blocks.length)
    let start = 0
    while (start < most && old[start].node === blocks[start]) start++
    let end = 0
    while (end < most - start && old.at(-1 - end)!.node === blocks.at(-1 - end)) end++
    if (start === old.length && start === blocks.length) return old

    // The text after a block depends on the next one.
    const pieces = old.slice(0, Math.max(0, start - 1))
    let source = pieces.length < start ? old[pieces.length].source : undefined
    for (let index = pieces.length; index < blocks.length; index++) {
      const known = old[index + old.length - blocks.length]
      source ??= this.#sourceOf(blocks, index, doc, pieces.at(-1)?.source)
      if (index >= blocks.length - end && known.source === source) {
        pieces.push(...old.slice(index + old.length - blocks.length))
        break
      }
      const { text, gap, next }: Source = source
      const nextBlock = blocks[index + 1]
      const following = nextBlock && this.#sourceOf(blocks, index + 1, doc, source)
      const border =
        following && next !== following
          ? this.#borderOf(blocks[index], source, nextBlock, following, doc)
          : undefined
      // Otherwise, equal blocks could not be told apart after an undo.
      if (border && !next && border.rewritten === following && !border.gap.trim())
        Object.assign(source, { gap: border.gap, next: following })
      const space = following || next === 'end' ? (border?.gap ?? gap) : this.#lineEnd
      pieces.push({ node: blocks[index], source, text: text + space })
      source = border?.rewritten ?? following
    }
    this.#pieces = pieces
    return pieces
  }

  #sourceOf(blocks: readonly Node[], index: number, doc: Node, previous?: Source): Source {
    const node = blocks[index]
    const source =
      this.#known.get(node) ??
      this.#restore(node, previous, this.#known.get(blocks[index + 1])) ??
      this.#derive(node, doc)
    this.#known.set(node, source)
    return source
  }

  /** Finds the source of an equal block that was replaced, if possible of one with the same neighbours. */
  #restore(node: Node, previous?: Source, following: Source | 'end' = 'end') {
    const alike = this.#replaced.get(keyOf(node))?.filter(other => other.eq(node)) ?? []
    const sources = alike.map(other => this.#known.get(other)!)
    if (sources.length < 2) return sources[0]
    return (
      sources.find(source => source === previous?.next) ??
      sources.find(({ next }) => next === following) ??
      sources.at(-1)
    )
  }

  #derive(node: Node, doc: Node): Source {
    const origin = this.#origins.get(node)?.at(-1)
    const old = origin && this.#known.get(origin)
    const isSource = node.type === nodes.sourceBlock || node.type === nodes.frontMatter
    const markdown = isSource ? this.#write(node) : this.#express(node, doc)
    return {
      text: markdown.replaceAll('\n', this.#lineEnd),
      gap: old?.gap ?? this.#lineEnd.repeat(2),
      next: old?.next === 'end' ? 'end' : undefined,
    }
  }

  /** Finds Markdown that reads as the block. */
  #express(node: Node, doc: Node) {
    const definitions = findDefinitions(doc.children)
    const origins = this.#origins.get(node) ?? []
    const sources = origins.map(origin => this.#known.get(origin)!.text.replaceAll('\r\n', '\n'))
    const words = origins.length === 1 ? changeWords(origins[0], node, sources[0]) : undefined
    if (words !== undefined) return words
    const marker = isList(node) ? this.#chooseMarker(node, doc) : undefined
    const part = origins.length === 1 ? findChangedPart(origins[0], node, sources[0]) : undefined
    if (part && (!marker || markerOf(sources[0]) === marker)) {
      const written = this.#rewrite(part.after, [part.before], [part.source], { definitions, marker })
      const whole = part.insert(written)
      if (whole !== undefined) return whole
    }
    return this.#rewrite(node, origins, sources, { definitions, marker, isLast: node === doc.lastChild })
  }

  /** Changes the sources of the blocks from which a block was made, or writes it anew. */
  #rewrite(
    node: Node,
    origins: readonly Node[],
    sources: readonly string[],
    { definitions, marker, isLast }: { definitions: Definitions; marker?: string; isLast?: boolean },
  ) {
    // Code without an end would take in the next block.
    const isRight = (markdown: string) =>
      isLast
        ? readsAs(markdown, definitions, [node])
        : readsAs(`${markdown}\n\n***`, definitions, [node, nodes.horizontalRule.create()])
    const style = marker ? styleOfList(sources[origins.findIndex(isList)], marker) : {}
    const findPatch = (form?: WrittenForm) => {
      const before = origins.map((origin, index) =>
        this.#write(origin, isList(origin) ? styleOfList(sources[index]) : {}, form),
      )
      const patches = patch(sources.join('\n\n'), before.join('\n\n'), this.#write(node, style, form))
      for (const patched of origins.length ? patches : [])
        if ((!marker || markerOf(patched) === marker) && isRight(patched)) return patched
    }
    const patched = findPatch()
    if (patched !== undefined) return patched
    const written = this.#write(node, style)
    if (!isRight(written)) {
      // Mostly, only the changed text needs another form.
      const patched = findPatch('html') ?? findPatch('exact')
      if (patched !== undefined) return patched
      const tree = toTree(node)
      // Right after a line of text, an empty list item would turn that line into a heading.
      const loose = { ...style, join: [() => 1] }
      const others = [
        writeTree(tree, 'plain', loose),
        writeTree(tree, 'html', style),
        writeTree(tree, 'html', loose),
        writeTree(tree, 'exact', style),
        writeTree(tree, 'exact', loose),
      ]
      return others.find(isRight) ?? others[3]
    }
    // The library escapes more than is needed.
    let shortest = written
    for (const sign of new Set(written.match(ESCAPE))) {
      const shorter = shortest.replaceAll(sign, sign[1])
      if (isRight(shorter)) shortest = shorter
    }
    return shortest
  }

  /** Keeps a list's own marker, unless a list next to it has the same. */
  #chooseMarker(list: Node, doc: Node) {
    const index = doc.children.indexOf(list)
    const markers = [
      this.#origins.get(list)?.find(isList),
      doc.maybeChild(index - 1),
      doc.maybeChild(index + 1),
    ].map(node => node && isList(node) && markerOf(this.#known.get(node)?.text ?? ''))
    const [own, ...others] = markers
    const possible = list.type === nodes.orderedList ? ['.', ')'] : ['-', '*', '+']
    const free = possible.filter(marker => !others.includes(marker))
    return own && free.includes(own) ? own : free[0]
  }

  #borderOf(node: Node, source: Source, nextNode: Node, next: Source, doc: Node): Border {
    const known = this.#borders.get(source)
    if (known?.next === next) return known
    const gap = this.#gapBetween(node, source, next, doc)
    const border = { next, gap, rewritten: next }
    // After a list, an indented block would belong to the last item, and another list of its kind would continue it.
    // Indented code continues other indented code.
    const marker = markerOf(source.text)
    const isTwin = nextNode.type === node.type && markerOf(next.text) === marker
    const mayContinue = (isList(node) || isSourceText(node)) && (isTwin || /^[ \t]/.test(next.text))
    if (mayContinue && !staysApart(source.text + gap, next.text, doc)) {
      const other = { '-': '*', '*': '-', '+': '-', '.': ')', ')': '.' }[marker ?? '*']!
      const [indent] = /^[ \t]*/.exec(next.text)!
      let changed = next.text
        .replaceAll('\r\n', '\n')
        .replace(new RegExp(`^[ \t]{0,${indent.length}}`, 'gm'), '')
      // Only the first markers of the lines change, unless that changes the list.
      if (isTwin) changed = changed.replace(/^( {0,3}(?:\d+)?)[-*+.)](?=\s|$)/gm, `$1${other}`)
      const isSame = readsAs(changed, findDefinitions(doc.children), [nextNode])
      const text = isSame
        ? changed
        : writeTree(toTree(nextNode), 'plain', styleOfList(next.text, other)).trimStart()
      border.rewritten = { ...next, text: text.replaceAll('\n', this.#lineEnd) }
    }
    this.#borders.set(source, border)
    return border
  }

  #gapBetween(node: Node, { text, gap, next: oldNext }: Source, next: Source, doc: Node) {
    const end = findMissingEnd(node, text)
    if (end) return end.replace('\n', this.#lineEnd) + this.#lineEnd.repeat(2)
    const isEnough =
      BLANK_LINE.test(gap) ||
      (gap.includes('\n') &&
        oldNext !== 'end' &&
        (node.type === nodes.frontMatter || staysApart(text + gap, next.text, doc)))
    return isEnough ? gap : this.#lineEnd.repeat(2)
  }

  #remember(node: Node) {
    const key = keyOf(node)
    const alike = this.#replaced.get(key) ?? []
    if (alike.some(other => this.#known.get(other) === this.#known.get(node) && other.eq(node))) return
    this.#replaced.set(key, [...alike, node])
    this.#replacedLength += key.length
    for (const [oldest, { length }] of this.#replaced) {
      if (this.#replacedLength < MAX_REPLACED_LENGTH) break
      this.#replaced.delete(oldest)
      this.#replacedLength -= oldest.length * length
    }
  }

  #write(node: Node, style: Options = {}, form: WrittenForm = 'plain') {
    const texts = this.#written.get(node) ?? new Map<string, string>()
    this.#written.set(node, texts)
    const key = form + JSON.stringify(style)
    const written = texts.get(key) ?? writeTree(toTree(node), form, style)
    texts.set(key, written)
    return written
  }
}

const keyOf = (node: Node) => `${node.type.name} ${node.textContent}`

/** A line that begins with a letter and has none of the signs that could make something else of its words. */
const PLAIN_LINE = /^\p{L}[^<&`*_~$\\[\]|@\n]*(?<!\s)$/u

/**
 * Changes words in a line of plain text, which nobody needs to read again. In a long paragraph, that would take too long
 * for every key press.
 */
function changeWords(before: Node, after: Node, source: string) {
  const isOnlyText =
    before.type === nodes.paragraph &&
    after.type === nodes.paragraph &&
    before.childCount === after.childCount &&
    before.children.every((child, index) => child.sameMarkup(after.child(index)))
  if (!isOnlyText) return undefined
  const [old, text] = [before.textContent, after.textContent]
  const { start } = findCommonEnds(old, text)
  const number = old.slice(0, start).split('\n').length - 1
  const [lines, oldLines, newLines] = [source, old, text].map(all => all.split('\n'))
  const isChanged = (line: string, index: number) => index !== number && line !== oldLines[index]
  const [line, newLine] = [lines[number], newLines[number]]
  const isPlain = line === oldLines[number] && PLAIN_LINE.test(line) && PLAIN_LINE.test(newLine)
  if (!isPlain || lines.length !== oldLines.length || newLines.some(isChanged)) return undefined
  return lines.with(number, newLine).join('\n')
}

/** A table's first row goes with the line below it. */
const splitRows = (table: string) => table.split(/\n(?![ >]*[|:-][-:| ]*(?:\n|$))/)

const indentOf = (text: string) => /^ */.exec(text)![0]

function splitItems(list: string) {
  return list.split(new RegExp(`\\n(?=${indentOf(list)}(?:[-*+]|\\d{1,9}[.)])(?:\\s|$))`))
}

/**
 * Finds the items of a list or rows of a table that changed, with what they depend on: their neighbours or the header.
 * Reading all of a long one at every key press would take too long.
 */
function findChangedPart(before: Node, after: Node, source: string) {
  const isTable = after.type === nodes.table
  if (!(isTable || isList(after)) || !before.sameMarkup(after)) return undefined
  const { start: changed, end } = findCommonEnds(before.children, after.children)
  // The numbers of an ordered list, and the line below the header, depend on more.
  const needsSameCount = after.type === nodes.orderedList || (isTable && !changed)
  const parts = isTable ? splitRows(source) : splitItems(source)
  if (parts.length !== before.childCount || (needsSameCount && before.childCount !== after.childCount))
    return undefined

  const first = isTable ? changed : Math.max(0, changed - 1)
  const following = Math.max(0, isTable ? end : end - 1)
  const header = isTable && changed ? [0] : []
  const start = first && Number(/\d+/.exec(parts[first])?.[0] ?? 1)
  const take = <T>(all: readonly T[]) => [
    ...header.map(index => all[index]),
    ...all.slice(first, all.length - following),
  ]
  const copy = ({ type, attrs, children }: Node) =>
    type.create(first ? { ...attrs, start } : attrs, take(children))
  const taken = take(parts).join('\n')
  const text = taken.replace(/[ \t\n]+$/, '')
  return {
    before: copy(before),
    after: copy(after),
    source: text,
    /** Returns the whole source with a new one of the part, unless the rest does not fit it any more. */
    insert(written: string) {
      const head = header.map(index => `${parts[index]}\n`).join('')
      if (!written.startsWith(head) || indentOf(written) !== indentOf(text)) return undefined
      const part = written.slice(head.length) + taken.slice(text.length)
      return [...parts.slice(0, first), part, ...parts.slice(parts.length - following)].join('\n')
    },
  }
}

/** Returns the front matter with which a text begins, and the length of its source. */
export function readFrontMatter(markdown: string) {
  const [source, properties] = FRONT_MATTER.exec(markdown) ?? []
  if (!source) return undefined
  const text = schema.text(properties.replaceAll('\r\n', '\n'))
  return { node: nodes.frontMatter.create({ isFirst: true }, text), length: source.length }
}

async function readDocument(
  markdown: string,
  definitions: Definitions,
  pause: (progress: number) => Promise<void>,
) {
  const blocks: ReadBlock[] = []
  let offset = markdown.startsWith('\ufeff') ? 1 : 0
  const frontMatter = readFrontMatter(markdown.slice(offset))
  if (frontMatter) {
    const end = offset + frontMatter.length
    blocks.push({ node: frontMatter.node, start: offset, end })
    offset = end
  }

  const chunks = splitBetweenBlocks(markdown.slice(offset), CHUNK_LENGTH)
  let text = ''
  let sliceStart = performance.now()
  for (const [index, chunk] of chunks.entries()) {
    if (performance.now() - sliceStart > SLICE_MS) {
      await pause(offset / markdown.length)
      sliceStart = performance.now()
    }
    // The function that splits ends the last line, even if the text does not.
    text = markdown.slice(offset, offset + text.length + chunk.length)
    const read = readMarkdown(text, selectDefinitions(definitions, text))
    const last = read.at(-1)
    if (last && index < chunks.length - 1 && findMissingEnd(last.node, text.slice(last.start, last.end)))
      continue
    for (const { node, start, end } of read) {
      const indent = /[ \t]*$/.exec(text.slice(0, start))![0].length
      blocks.push({ node, start: offset + start - indent, end: offset + end })
    }
    offset += text.length
    text = ''
  }
  return blocks
}

const readBlocks = (markdown: string, definitions: Definitions) =>
  readMarkdown(markdown, selectDefinitions(definitions, markdown)).map(({ node }) => node)

function readsAs(markdown: string, definitions: Definitions, blocks: Node[]) {
  const read = readBlocks(markdown, definitions)
  return (
    read.length === blocks.length && read.every((node, index) => describe(node) === describe(blocks[index]))
  )
}

/** Tells whether two texts read the same side by side as alone. */
function staysApart(text: string, next: string, doc: Node) {
  const definitions = findDefinitions(doc.children)
  // The nodes may tell something else, because the definition of a link may have changed since.
  const alone = [text, next].flatMap(source => readBlocks(source, definitions))
  return readsAs(text + next, definitions, alone)
}

/** Describes how a list is written, so that another one can get the same look. */
const styleOfList = (list = '', marker = markerOf(list)): Options => ({
  listItemIndent: /^\s*(\d+[.)] |[-+*] {2})(?= \S)/.test(list) ? 'tab' : 'one',
  ...(/[.)]/.test(marker ?? '')
    ? { bulletOrdered: marker as '.' }
    : // A rule in a list must not look like its marker.
      { bullet: marker as '-', rule: marker === '-' ? '*' : '-' }),
})

const markerOf = (list: string) => /^\s*(?:\d+)?([-+*.)])/.exec(list)?.[1]

/** In a table, a vertical line always needs its escape. */
const ESCAPE = /\\([!-/:-@[-`{}~])/g
const ESCAPES_AT_END = new RegExp(`(?:${ESCAPE.source})+$`)
const ESCAPES_AT_START = new RegExp(`^(?:${ESCAPE.source})+`)
const removeEscapes = (markdown: string) => markdown.replace(ESCAPE, '$1')

/** Repeats on a source the change that leads from one text to another, in the places where it seems to belong. */
function* patch(source: string, before: string, after: string) {
  const { start, end } = findCommonEnds(before, after)
  const stop = before.length - end
  const removed = before.slice(start, stop)
  const added = after.slice(start, after.length - end)
  const byLine = patchLines(source, before, after)
  // A new row must not be cut out of two old ones.
  if (before.startsWith('|') && (removed + added).includes('\n')) yield* byLine
  // New items of a list look like the old ones.
  const [itemStart = '$&'] = /^[-*+] +/m.exec(source) ?? []
  const additions = new Set(
    [added.replace(/^[-*+] +/gm, itemStart), added].flatMap(text => [removeEscapes(text), text]),
  )
  const expected = findSamePlace(source, before, start)
  const tried = new Set<number>()
  for (const width of [30, 8, 2])
    for (const [left, right] of [
      [width, width],
      [width, 0],
      [0, width],
    ]) {
      const context = before.slice(Math.max(0, start - left), start)
      const place =
        findNearest(source, context + removed + before.slice(stop, stop + right), expected) + context.length
      if (place < context.length || tried.has(place)) continue
      tried.add(place)
      const [head, tail] = [source.slice(0, place), source.slice(place + removed.length)]
      // A lone "#" needs an escape, but not once it has become "#标签".
      const plainHead = head.replace(ESCAPES_AT_END, removeEscapes)
      const plainTail = tail.replace(ESCAPES_AT_START, removeEscapes)
      if (plainHead !== head || plainTail !== tail)
        for (const addition of additions) yield plainHead + addition + plainTail
      for (const addition of additions) yield head + addition + tail
    }
  yield* byLine
}

/** Replaces only the changed lines, such as the rows of a table. */
function* patchLines(source: string, before: string, after: string) {
  const [lines, linesBefore, linesAfter] = [source, before, after].map(text => text.split('\n'))
  if (lines.length !== linesBefore.length) return
  const { start, end } = findCommonEnds(linesBefore, linesAfter)
  const changed = linesAfter.slice(start, linesAfter.length - end)
  for (const part of [changed.map(removeEscapes), changed])
    yield [...lines.slice(0, start), ...part, ...lines.slice(lines.length - end)].join('\n')
}

/** Estimates where a place of the written text lies in the source, which mostly has the same lines. */
function findSamePlace(source: string, written: string, place: number) {
  const [lines, sourceLines] = [written.split('\n'), source.split('\n')]
  if (lines.length !== sourceLines.length) return (place / written.length) * source.length
  const index = written.slice(0, place).split('\n').length - 1
  const startOf = (all: string[]) => all.slice(0, index).join('\n').length
  const share = (place - startOf(lines)) / (lines[index].length + 1)
  return startOf(sourceLines) + share * sourceLines[index].length
}

/** Returns the place of a part of the text that is closest to an index, or -1. */
function findNearest(text: string, part: string, index: number) {
  const before = text.lastIndexOf(part, index)
  const after = text.indexOf(part, index)
  return after < 0 || (before >= 0 && index - before < after - index) ? before : after
}
