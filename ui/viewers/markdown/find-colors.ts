import type { Nodes } from 'hast'
import { all, createLowlight } from 'lowlight'

const lowlight = createLowlight(all)

/** Each colour, and the parts of a program that have it. */
const COLORS = {
  keyword: 'keyword doctag template-tag template-variable type',
  title: 'title section',
  value: 'attr attribute literal meta number operator variable selector-attr selector-class selector-id',
  string: 'string regexp',
  comment: 'comment quote code formula',
  name: 'name built_in selector-tag selector-pseudo symbol bullet',
}

const colorOf = new Map(
  Object.entries(COLORS).flatMap(([color, parts]) => parts.split(' ').map(part => [`hljs-${part}`, color])),
)

/** Returns the coloured parts of a program, or none if its language is unknown. */
export function findColors(language: string, code: string) {
  const parts: { color: string; start: number; end: number }[] = []
  let offset = 0
  function visit(node: Nodes, outer?: string) {
    if (node.type === 'text') {
      const start = offset
      offset += node.value.length
      if (outer) parts.push({ color: outer, start, end: offset })
    } else if ('children' in node) {
      const names = node.type === 'element' ? (node.properties.className as string[]) : []
      const color = names.map(name => colorOf.get(name)).find(Boolean) ?? outer
      for (const child of node.children) visit(child, color)
    }
  }
  if (lowlight.registered(language)) visit(lowlight.highlight(language, code))
  return parts
}
