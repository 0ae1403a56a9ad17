import type { Processor } from 'unified'
import { type MarkdownNode, remarkChineseBold, wrapMatches } from '../../common/markdown-tree'

/** Opens at least 50 nested quotes, lists or footnotes on one line, as a model does that repeats itself endlessly. */
const deepNesting = /^(?:[ \t]*(?:>|(?:[*+-]|\d{1,9}[.)]|\[\^[^\]\s]+\]:)(?=\s))){50,}/gm

/**
 * Splits long Markdown between top-level blocks into chunks that can be parsed one at a time. Text with link or
 * footnote definitions stays whole, because those apply to the entire document.
 */
export function splitMarkdown(markdown: string, minLength = 400): string[] {
  // An invisible character in front turns such a line into plain text. Its nesting would overflow the stack.
  const text = markdown.replace(deepNesting, '\u200b$&')
  return /^ {0,3}\[[^\]\n]+\]:/m.test(text) ? [text] : splitBetweenBlocks(text, minLength)
}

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

function convertLineBreaks(node: MarkdownNode) {
  if (node.type === 'html' && /^<br\s*\/?>$/i.test(node.value!)) node.type = 'break'
  node.children?.forEach(convertLineBreaks)
}

/** A remark plugin that marks the brand's names and repairs two things that AI answers often contain. */
export function remarkAnswer(this: Processor, brandNames?: RegExp) {
  remarkChineseBold.call(this)
  return (tree: MarkdownNode) => {
    // A <br> is the only way to break a line inside a table cell.
    convertLineBreaks(tree)
    if (brandNames) wrapMatches(tree, brandNames, 'mark')
  }
}
