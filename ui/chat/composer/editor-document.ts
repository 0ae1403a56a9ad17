import type { Node } from '@tiptap/pm/model'
import type { JSONContent } from '@tiptap/react'
import { formatAttachmentTag } from '../attachments'
import { CHIP_NODE } from './mention-chip'

/** Returns the text to send, with an attachment tag in the place of each chip. */
export const toMessage = (doc: Node) =>
  doc
    .textBetween(0, doc.content.size, '\n', ({ type, attrs }) =>
      type.name === CHIP_NODE ? formatAttachmentTag(attrs.path, attrs.content) : '\n',
    )
    .trim()

/** Returns the length for the input limit. Chips and line breaks do not count; a new paragraph counts as one. */
export const countCharacters = (doc: Node) => doc.textContent.length + doc.childCount - 1

/** Turns plain text into editor content. Nothing in it is read as HTML. */
export const toInlineContent = (text: string): JSONContent[] =>
  text
    .split(/\r?\n/)
    .flatMap((line, index) => [
      ...(index > 0 ? [{ type: 'hardBreak' }] : []),
      ...(line ? [{ type: 'text', text: line }] : []),
    ])
