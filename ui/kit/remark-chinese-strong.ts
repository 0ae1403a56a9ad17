interface MarkdownNode {
  type: string
  value?: string
  children?: MarkdownNode[]
}

/**
 * A remark plugin that makes "**注意：**正文" bold. CommonMark leaves the asterisks as text when punctuation stands
 * inside them and no space outside, which is how models write Chinese.
 */
export const remarkChineseStrong = () => emphasize

function emphasize(node: MarkdownNode) {
  if (!node.children) return
  node.children.forEach(emphasize)
  node.children = node.children.flatMap((child): MarkdownNode | MarkdownNode[] => {
    if (child.type !== 'text' || !child.value?.includes('**')) return child
    return child.value
      .split(/\*\*([^\s*](?:[^*\n]*[^\s*])?)\*\*/)
      .map((value, index) =>
        index % 2 ? { type: 'strong', children: [{ type: 'text', value }] } : { type: 'text', value },
      )
  })
}
