import type { Node } from '@tiptap/pm/model'
import type { JSONContent } from '@tiptap/react'
import { formatAttachmentTag, parseInlineAttachments } from '../attachments'
import { CHIP_NODE, createChip } from './mention-chip'

/** Returns the text to send, with an attachment tag in the place of each chip. */
export const toMessage = (doc: Node) =>
  doc
    .textBetween(0, doc.content.size, '\n', ({ type, attrs }) =>
      type.name === CHIP_NODE ? formatAttachmentTag(attrs.path, attrs.content) : '\n',
    )
    .trim()

/** Turns a message back into editor content, with a chip in the place of each attachment tag. */
export const fromMessage = (message: string): JSONContent[] =>
  parseInlineAttachments(message).flatMap(segment => {
    if (segment.type === 'text') return toInlineContent(segment.content)
    const { name, path, isDirectory, content } = segment
    return createChip({ name, path, kind: isDirectory ? 'dir' : 'text', content })
  })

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
