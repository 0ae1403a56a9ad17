/** Opens at least 50 nested quotes, lists or footnotes on one line, as a model does that repeats itself endlessly. */
export const DEEP_NESTING = /^(?:[ \t]*(?:>|(?:[*+-]|\d{1,9}[.)]|\[\^[^\]\s]+\]:)(?=\s))){50,}/gm

/** Splits Markdown between top-level blocks into chunks that are longer than a length. Each ends with a line feed. */
export function splitBetweenBlocks(markdown: string, minLength: number): string[] {
  const chunks = ['']
  let openFence: string | undefined
  let followsBlankLine = false
  let isInList = false
  for (const line of markdown.split('\n')) {
    const isListItem = /^\s*([-*+]|\d+[.)])(\s|$)/.test(line)
    const startsBlock: boolean =
      followsBlankLine && !openFence && /^\S/.test(line) && !(isListItem && isInList)
    isInList = isListItem || (isInList && !startsBlock)
    if (startsBlock && chunks.at(-1)!.length > minLength) chunks.push('')
    chunks[chunks.length - 1] += `${line}\n`

    if (!openFence) openFence = /^\s*(?:(?:[-*+>]|\d+[.)])\s+)*(`{3,}(?!.*`)|~{3,})/.exec(line)?.[1]
    else if (line.trim().startsWith(openFence) && /^[`~]+$/.test(line.trim())) openFence = undefined
    followsBlankLine = !line.trim()
  }
  return chunks
}
