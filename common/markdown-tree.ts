import type { Processor } from 'unified'
import { guardBold, removeBoldGuards } from './chinese-bold'

export interface MarkdownNode {
  type: string
  value?: string
  children?: MarkdownNode[]
  data?: { hName?: string }
}

/** Replaces each match in the tree's text nodes with an element that holds the pattern's single capture group. */
export function wrapMatches(node: MarkdownNode, pattern: RegExp, tag: string) {
  node.children &&= node.children.flatMap((child): MarkdownNode[] => {
    wrapMatches(child, pattern, tag)
    if (child.type !== 'text') return [child]
    return child.value!.split(pattern).map((value, index) => {
      const text = { type: 'text', value }
      return index % 2 ? { type: 'emphasis', data: { hName: tag }, children: [text] } : text
    })
  })
}

/** A remark plugin that keeps the lines of a paragraph apart, as the document editor shows them. */
export const remarkLineBreaks = () => keepLines

function keepLines(node: MarkdownNode) {
  node.children &&= node.children.flatMap((child): MarkdownNode[] => {
    keepLines(child)
    if (child.type !== 'text') return [child]
    const [first, ...others] = child.value!.split('\n').map(value => ({ type: 'text', value }))
    return [first, ...others.flatMap(line => [{ type: 'break' }, line])]
  })
}

/** Finds web addresses in text. In Markdown, they need no markup and no escapes. */
export const ADDRESS = /(\b(?:https?:\/\/|www\.)[\w.~:/?#@!$&'()*+,;=%-]*[\w/])/gi

/** A rare space. Without one, a web address would go on in the Chinese text that follows it. */
const ADDRESS_END = '\u1680'
const PUNCTUATION = '，。；：！？、（）【】《》「」“”‘’…'
const BEFORE_PUNCTUATION = new RegExp(
  `(?=[${PUNCTUATION}])(?<=(?:https?://|www\\.)[^\\s${PUNCTUATION}]+)`,
  'gi',
)
/** Chinese names in an address begin after one of its marks, as in "/item/咖啡". */
const BEFORE_CHINESE_TEXT = /(?=\p{sc=Han})(?<=(?:https?:\/\/|www\.)[\w.~:/?#@!$&'()*+,;=%-]*[a-z\d])/giu

/** Prepares Markdown for the parser, so that bold text and web addresses end next to Chinese text. */
export const guardMarkdown = (markdown: string) =>
  guardBold(markdown).replace(BEFORE_PUNCTUATION, ADDRESS_END).replace(BEFORE_CHINESE_TEXT, ADDRESS_END)

export const removeMarkdownGuards = (text: string) => removeBoldGuards(text).replaceAll(ADDRESS_END, '')

function removeGuards(node: MarkdownNode) {
  for (const [key, value] of Object.entries(node))
    if (typeof value === 'string') Object.assign(node, { [key]: removeMarkdownGuards(value) })
  node.children?.forEach(removeGuards)
}

/**
 * A remark plugin for bold text and web addresses next to Chinese text, as in "**优点：**光线". It must come after the
 * parser.
 */
export function remarkChineseBold(this: Processor) {
  const parse = this.parser!
  this.parser = (markdown, file) => {
    const guarded = guardMarkdown(markdown)
    const tree = parse(guarded, file)
    if (guarded !== markdown) removeGuards(tree)
    // Models also leave a space before the closing marker.
    wrapMatches(tree, /\*\*([^*\s][^*\n]* )\*\*/, 'strong')
    return tree
  }
}
