const MIN_SECTION_LENGTH = 1000
const FENCE = /^\s*(`{3,}|~{3,})(.*)$/s
const DEFINITION = /^ {0,3}\[[^\]\n]+\]:/m
/** An indented line or a list item may belong to the block before the blank line. */
const MAY_CONTINUE_BLOCK = /^(\s|$|[-*+]\s|\d+[.)]\s)/

/**
 * Splits Markdown into sections that render the same apart as together. While an answer streams, only its last
 * section changes and has to be parsed again.
 */
export function splitIntoSections(markdown: string): string[] {
  // Footnotes and reference links need the whole text.
  if (DEFINITION.test(markdown)) return [markdown]
  const sections: string[] = []
  let start = 0
  let offset = 0
  let openFence = ''
  let followsBlankLine = false
  for (const line of markdown.split('\n')) {
    if (
      followsBlankLine &&
      !openFence &&
      offset - start >= MIN_SECTION_LENGTH &&
      !MAY_CONTINUE_BLOCK.test(line)
    ) {
      sections.push(markdown.slice(start, offset))
      start = offset
    }
    const [, fence, rest] = FENCE.exec(line) ?? []
    if (fence && !openFence) openFence = fence
    else if (fence?.startsWith(openFence) && !rest.trim()) openFence = ''
    followsBlankLine = !line.trim()
    offset += line.length + 1
  }
  return [...sections, markdown.slice(start)]
}
