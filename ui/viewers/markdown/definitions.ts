import type { Node } from '@tiptap/pm/model'
import { readMarkdown } from './read-markdown'
import { schema } from './schema'

const DEFINITION = /^ {0,3}\[([^\]\n]+)\]:.*$/gm
const LABEL = /\[([^\][]+)\]/g

/** Other white space belongs to the text. */
const trim = (text: string) => text.replace(/^[ \t\r\n]+|[ \t\r\n]+$/g, '')
const toIdentifier = (label: string) => label.trim().replace(/\s+/g, ' ').toLowerCase()

/** The lines that define the targets of links and footnotes, by identifier. They apply to the whole document. */
export type Definitions = ReadonlyMap<string, string>

const NONE: Definitions = new Map()

/** Finds everything that looks like a definition, also in code. Of several with the same label, the first one counts. */
export const guessDefinitions = (markdown: string): Definitions =>
  new Map(
    [...markdown.matchAll(DEFINITION)].reverse().map(([line, label]) => [toIdentifier(label), trim(line)]),
  )

const found = new WeakMap<Node, Definitions>()

/** Returns the definitions in a block. A source may hold several, or none yet, while the user writes it. */
function findInBlock(node: Node): Definitions {
  const isSource = node.type === schema.nodes.sourceBlock
  if (!isSource && (node.isTextblock || node.type === schema.nodes.table)) return NONE
  const known = found.get(node)
  if (known) return known
  const definitions = isSource ? readDefinitions(node.textContent) : findDefinitions(node.children)
  found.set(node, definitions)
  return definitions
}

function readDefinitions(source: string): Definitions {
  if (!source.includes(']:')) return NONE
  return collect(
    readMarkdown(source).map(({ node }) => {
      const text = node.type === schema.nodes.sourceBlock ? trim(node.textContent) : ''
      const [, label] = /^\[([^\]]+)\]:/.exec(text) ?? []
      return label ? new Map([[toIdentifier(label), text]]) : NONE
    }),
  )
}

function collect(parts: Definitions[]): Definitions {
  const all = parts.filter(({ size }) => size)
  return all.length > 1 ? new Map(all.reverse().flatMap(part => [...part])) : (all[0] ?? NONE)
}

/** Returns the definitions among the blocks of a document, also those in lists and quotes. */
export const findDefinitions = (blocks: readonly Node[]) => collect(blocks.map(findInBlock))

/** Tells whether the guess was good enough. Only footnotes may go on below their first line. */
export const isRightGuess = (guessed: Definitions, definitions: Definitions) =>
  guessed.size === definitions.size &&
  [...definitions].every(([identifier, text]) => {
    const line = guessed.get(identifier)
    return text === line || (line && identifier.startsWith('^') && text.startsWith(line))
  })

/** Returns the definitions that a part of the document needs in order to be read like the whole. */
export function selectDefinitions(definitions: Definitions, part: string) {
  if (!definitions.size) return ''
  const labels = new Set([...part.matchAll(LABEL)].map(([, label]) => toIdentifier(label)))
  return [...labels].flatMap(label => definitions.get(label) ?? []).join('\n\n')
}
