import type { Node } from '@tiptap/pm/model'

/**
 * Finds the top-level blocks that differ between two versions of a document. ProseMirror keeps the object of a block
 * that nobody touched, so comparing the objects is enough.
 */
export function findChangedBlocks({ children: before }: Node, { children: after }: Node) {
  const most = Math.min(before.length, after.length)
  let start = 0
  while (start < most && before[start] === after[start]) start++
  let end = 0
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end++
  return {
    start,
    before: before.slice(start, before.length - end),
    after: after.slice(start, after.length - end),
  }
}
