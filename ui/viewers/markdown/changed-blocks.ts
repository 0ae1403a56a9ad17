import type { Node } from '@tiptap/pm/model'

/** Counts the equal characters or objects at the beginning and at the end. */
export function findCommonEnds<T>(before: ArrayLike<T>, after: ArrayLike<T>) {
  const most = Math.min(before.length, after.length)
  let start = 0
  while (start < most && before[start] === after[start]) start++
  let end = 0
  while (end < most - start && before[before.length - 1 - end] === after[after.length - 1 - end]) end++
  return { start, end }
}

/**
 * Finds the top-level blocks that differ between two versions of a document. ProseMirror keeps the object of a block
 * that nobody touched, so comparing the objects is enough.
 */
export function findChangedBlocks({ children: before }: Node, { children: after }: Node) {
  const { start, end } = findCommonEnds(before, after)
  return {
    start,
    before: before.slice(start, before.length - end),
    after: after.slice(start, after.length - end),
  }
}
