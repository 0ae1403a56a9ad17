const DEFINITION = /^ {0,3}\[([^\]\n]+)\]:.*$/gm
const LABEL = /\[([^\][]+)\]/g

const toIdentifier = (label: string) => label.trim().replace(/\s+/g, ' ').toLowerCase()

/** The lines that define the targets of links and footnotes, by identifier. They apply to the whole document. */
export type Definitions = ReadonlyMap<string, string>

/** Of several definitions with the same label, the first one counts. */
export const findDefinitions = (markdown: string): Definitions =>
  new Map(
    [...markdown.matchAll(DEFINITION)].reverse().map(([line, label]) => [toIdentifier(label), line.trim()]),
  )

/** Returns the definitions that a part of the document needs in order to be read like the whole. */
export function selectDefinitions(definitions: Definitions, part: string) {
  if (!definitions.size) return ''
  const own = findDefinitions(part)
  const labels = new Set([...part.matchAll(LABEL)].map(([, label]) => toIdentifier(label)))
  return [...labels].flatMap(label => (own.has(label) ? [] : (definitions.get(label) ?? []))).join('\n\n')
}
