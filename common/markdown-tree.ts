export interface MarkdownNode {
  type: string
  value?: string
  children?: MarkdownNode[]
  data?: { hName: string }
}

/** Replaces what the pattern's one group captures in every text of the tree with an element of the given tag. */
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

/** Repairs bold text that CommonMark does not end between punctuation and a letter, as in "**优点：**光线柔和". */
export const repairChineseBold = (tree: MarkdownNode) =>
  wrapMatches(tree, /\*\*([^*\s][^*\n]*)\*\*/, 'strong')
