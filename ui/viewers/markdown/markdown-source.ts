import { splitBetweenBlocks } from '../../kit/markdown-parsing'
import type { LineRange } from '../selection/line-range'
import { buildMarkdownLineMap } from './line-map'
import { PREVIEW, parseSafely } from './sanitize'

interface Converter {
  toHtml(markdown: string): string
  toMarkdown(html: string): string
}

const SLICE_MS = 40
/** One block of this length, such as a long table, takes longer than a slice and cannot be divided. */
const SLOW_CHUNK_LENGTH = 20_000

/** A piece of the loaded text, and the blocks that it was rendered to. */
interface Chunk {
  text: string
  signatures: string[]
  isLast: boolean
}

/** Text that must not be split at a blank line, because front matter, a formula or a comment is still open. */
const isUnfinished = (text: string, isFirst: boolean) =>
  !text.trim() ||
  (isFirst && /^---\s*\n[\w-]+:/.test(text) && !/\n---\s*\n/.test(text)) ||
  (text.match(/^\$\$\s*$/gm)?.length ?? 0) % 2 === 1 ||
  (text.startsWith('<!--') && !text.includes('-->'))

/** Splits the text into pieces that render the same on their own. Joined, they are the text again. */
function splitIntoChunks(markdown: string) {
  const chunks: string[] = []
  let offset = 0
  for (const { length } of splitBetweenBlocks(markdown, 0)) {
    const text = markdown.slice(offset, offset + length)
    offset += length
    const previous = chunks.at(-1)
    // On its own, a piece that begins with a rule would be read as front matter.
    if (previous !== undefined && (text.startsWith('---') || isUnfinished(previous, chunks.length === 1)))
      chunks[chunks.length - 1] += text
    else chunks.push(text)
  }
  return chunks
}

/** Returns a block's HTML without what the editor changes while the text stays the same. */
function signatureOf(block: Node) {
  if (!(block instanceof Element)) return block.textContent ?? ''
  const copy = block.querySelector(PREVIEW) ? (block.cloneNode(true) as Element) : block
  for (const preview of copy.querySelectorAll(PREVIEW)) preview.remove()
  return copy.outerHTML.replace(/<[^>]+>/g, tag =>
    tag === '<wbr>' ? '' : tag.replace(/ (id|style|srcset|class(?!="language-))="[^"]*"/g, ''),
  )
}

/**
 * Reads the Markdown text out of the editing surface. Blocks that the user has not changed keep their original
 * text. So a save does not reformat the file, line numbers are those of the file, and a key press converts one
 * block instead of the whole document.
 */
export class MarkdownSource {
  readonly #surface: HTMLElement
  readonly #converter: Converter
  readonly #observer: MutationObserver
  readonly #blocks = new WeakMap<Node, { signature: string; markdown?: string }>()
  /** By the signature of their first block. */
  #chunks = new Map<string, Chunk[]>()
  #byteOrderMark = ''

  constructor(surface: HTMLElement, converter: Converter, onMutation: () => void) {
    this.#surface = surface
    this.#converter = converter
    this.#observer = new MutationObserver(records => {
      this.#forget(records)
      onMutation()
    })
    this.#observer.observe(surface, { subtree: true, childList: true, characterData: true, attributes: true })
  }

  stop() {
    this.#observer.disconnect()
  }

  /**
   * Converts a new text, and remembers which part of the text each block came from. `pause` runs between slices of
   * the work. If it rejects, the old text stays in force.
   */
  async load(markdown: string, pause: (progress: number) => Promise<void>, show: (html: string) => void) {
    // After a byte order mark, the converter would not recognize a heading.
    const byteOrderMark = markdown.startsWith('\ufeff') ? '\ufeff' : ''
    const texts = splitIntoChunks(markdown.slice(byteOrderMark.length))
    const chunks = new Map<string, Chunk[]>()
    let html = ''
    let sliceStart = performance.now()
    for (const [index, text] of texts.entries()) {
      if (performance.now() - sliceStart > SLICE_MS || text.length > SLOW_CHUNK_LENGTH) {
        await pause(index / texts.length)
        sliceStart = performance.now()
      }
      const template = parseSafely(this.#converter.toHtml(text))
      const signatures = [...template.content.childNodes].map(signatureOf)
      const alike = chunks.get(signatures[0]) ?? []
      alike.push({ text, signatures, isLast: index === texts.length - 1 })
      chunks.set(signatures[0], alike)
      html += template.innerHTML
    }
    this.#chunks = chunks
    this.#byteOrderMark = byteOrderMark
    show(html)
  }

  read() {
    const texts = this.#readPieces().map(({ text }) => text)
    return this.#byteOrderMark + texts.join('')
  }

  /** Returns the blocks whose source overlaps the lines. */
  findBlocks({ startLine, endLine }: LineRange) {
    const found: Node[] = []
    let firstLine = 1
    for (const { text, blocks } of this.#readPieces()) {
      const lineCount = text.replace(/\n$/, '').split('\n').length
      if (firstLine <= endLine && firstLine + lineCount > startLine) {
        const starts = buildMarkdownLineMap(text).map(line => firstLine + line - 1)
        const overlaps = (index: number) =>
          (starts[index] ?? starts.at(-1)) <= endLine &&
          (index === blocks.length - 1 || (starts[index + 1] ?? Infinity) > startLine)
        found.push(...blocks.filter((_, index) => overlaps(index)))
      }
      firstLine += lineCount
    }
    return found.filter(block => block instanceof HTMLElement)
  }

  #readPieces() {
    this.#forget(this.#observer.takeRecords())
    const blocks = [...this.#surface.childNodes].filter(block => !isEmptyParagraph(block))
    const pieces: { text: string; blocks: Node[] }[] = []
    const uses = new Map<Chunk[], number>()
    for (let index = 0; index < blocks.length; ) {
      const chunk = this.#findChunk(blocks, index, uses)
      const end = index + (chunk?.signatures.length ?? 1)
      const text = chunk?.text ?? this.#convert(blocks[index]) + (end < blocks.length ? '\n\n' : '\n')
      pieces.push({ text, blocks: blocks.slice(index, end) })
      index = end
    }
    return pieces
  }

  /** Finds the unchanged chunk that begins at a block. Chunks that look alike are used in their original order. */
  #findChunk(blocks: Node[], start: number, uses: Map<Chunk[], number>) {
    const alike = this.#chunks.get(this.#describe(blocks[start]).signature)
    if (!alike) return undefined
    const fits = ({ signatures, isLast }: Chunk) =>
      // The last chunk may end without a blank line, or inside a code block.
      isLast === (start + signatures.length === blocks.length) &&
      signatures.every((signature, step) => {
        const block = blocks[start + step]
        return block && this.#describe(block).signature === signature
      })
    const next = uses.get(alike) ?? 0
    const index = alike[next] && fits(alike[next]) ? next : alike.findIndex(fits)
    if (index >= 0) uses.set(alike, index + 1)
    return alike[index] as Chunk | undefined
  }

  #convert(block: Node) {
    const description = this.#describe(block)
    description.markdown ??= (
      block instanceof Element ? this.#converter.toMarkdown(block.outerHTML) : description.signature
    )
      .replaceAll('\u00a0', ' ')
      .replace(/^\n+/, '')
      .trimEnd()
    return description.markdown
  }

  #describe(block: Node) {
    if (!this.#blocks.has(block)) this.#blocks.set(block, { signature: signatureOf(block) })
    return this.#blocks.get(block)!
  }

  #forget(records: MutationRecord[]) {
    for (const { target, addedNodes } of records) {
      for (const node of addedNodes) this.#blocks.delete(node)
      for (let node: Node | null = target; node; node = node.parentNode) this.#blocks.delete(node)
    }
  }
}

/** The editor adds such a paragraph for the caret, for example after a click below the text. */
const isEmptyParagraph = (block: Node) =>
  (!(block instanceof Element) || (block.localName === 'p' && !block.querySelector('img'))) &&
  /^[\s\u200b]*$/.test(block.textContent ?? '')
