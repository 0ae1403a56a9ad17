import { readMarkdown } from './read-markdown'
import { schema } from './schema'

const DEFINITION = /^ {0,3}\[([^\]\n]+)\]:.*$/gm
const LABEL = /\[([^\][]+)\]/g

const toIdentifier = (label: string) => label.trim().replace(/\s+/g, ' ').toLowerCase()

/** The lines that define the targets of links and footnotes, by identifier. They apply to the whole document. */
export type Definitions = ReadonlyMap<string, string>

/** Of several definitions with the same label, the first one counts. */
export function findDefinitions(markdown: string): Definitions {
  const found = new Map<string, string>()
  let lastEnd = 0
  for (const { index, 0: line, 1: label } of markdown.matchAll(DEFINITION)) {
    const isBelowAnother = lastEnd && !markdown.slice(lastEnd, index).trim()
    const end = index + line.length
    if (!isBelowAnother && !isDefinition(markdown, index, end)) continue
    lastEnd = end
    const identifier = toIdentifier(label)
    if (!found.has(identifier)) found.set(identifier, line.trim())
  }
  return found
}

/** Below a line of text, a definition would be part of the paragraph. */
function isDefinition(markdown: string, start: number, end: number) {
  if (!start || /\n[ \t]*\r?\n$/.test(markdown.slice(Math.max(0, start - 20), start))) return true
  const blankLine = Math.max(...['\n\n', '\n\r\n'].map(line => markdown.lastIndexOf(line, start)))
  return readMarkdown(markdown.slice(blankLine + 1, end)).at(-1)?.node.type === schema.nodes.sourceBlock
}

/** Returns the definitions that a part of the document needs in order to be read like the whole. */
export function selectDefinitions(definitions: Definitions, part: string) {
  if (!definitions.size) return ''
  const labels = new Set([...part.matchAll(LABEL)].map(([, label]) => toIdentifier(label)))
  return [...labels].flatMap(label => definitions.get(label) ?? []).join('\n\n')
}
