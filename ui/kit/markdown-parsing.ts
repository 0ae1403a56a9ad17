import type { Processor } from 'unified'
import { type MarkdownNode, remarkChineseBold, wrapMatches } from '../../common/markdown-tree'
import { DEEP_NESTING, splitBetweenBlocks } from '../../common/split-markdown'

/**
 * Splits long Markdown between top-level blocks into chunks that can be parsed one at a time. Text with link or
 * footnote definitions stays whole, because those apply to the entire document.
 */
export function splitMarkdown(markdown: string, minLength = 400): string[] {
  // An invisible character in front turns such a line into plain text. Its nesting would overflow the stack.
  const text = markdown.replace(DEEP_NESTING, '\u200b$&')
  return /^ {0,3}\[[^\]\n]+\]:/m.test(text) ? [text] : splitBetweenBlocks(text, minLength)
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
