import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'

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

const wholeChange = 'whole-change'

/** Tells whether the change brings blocks that were read or undone together and need no correction. */
export const isWholeChange = (tr: Transaction) => !!(tr.getMeta('history$') || tr.getMeta(wholeChange))

/** Turns the document into another one. What both have in common keeps its place, its selection and its drawing. */
export function changeInto(tr: Transaction, doc: Node) {
  tr.setMeta(wholeChange, true).setMeta('addToHistory', false)
  const start = tr.doc.content.findDiffStart(doc.content)
  const end = tr.doc.content.findDiffEnd(doc.content)
  if (start === null || !end) return tr
  // Repeated text can count as equal on both sides.
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  return tr.step(new ReplaceStep(start, end.a + overlap, doc.slice(start, end.b + overlap)))
}
