import type { Node } from '@tiptap/pm/model'
import { schema } from './schema'

const DEFINITION = /^ {0,3}\[([^\]\n]+)\]:.*$/gm
const LABEL = /\[([^\][]+)\]/g

const toIdentifier = (label: string) => label.trim().replace(/\s+/g, ' ').toLowerCase()

/** The lines that define the targets of links and footnotes, by identifier. They apply to the whole document. */
export type Definitions = ReadonlyMap<string, string>

/** Finds everything that looks like a definition, also in code. Of several with the same label, the first one counts. */
export const guessDefinitions = (markdown: string): Definitions =>
  new Map(
    [...markdown.matchAll(DEFINITION)].reverse().map(([line, label]) => [toIdentifier(label), line.trim()]),
  )

/** Returns the definitions among the blocks of a document, also those in lists and quotes. */
export function findDefinitions(blocks: readonly Node[], found = new Map<string, string>()): Definitions {
  for (const node of blocks) {
    if (!node.isTextblock && node.type !== schema.nodes.table) findDefinitions(node.children, found)
    if (node.type !== schema.nodes.sourceBlock) continue
    const text = node.textContent.trim()
    const [, label] = /^\[([^\]]+)\]:/.exec(text) ?? []
    if (label && !found.has(toIdentifier(label))) found.set(toIdentifier(label), text)
  }
  return found
}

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
