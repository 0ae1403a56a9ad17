import type { Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { Extension } from '@tiptap/react'
import { toast } from 'sonner'
import { text } from '../../texts'
import { countCharacters, toInlineContent } from './editor-document'

const t = text('workspace')

const MAX_PLAIN_TEXT_LENGTH = 6000

function refusesAdding(doc: Node, length: number, replaced = { from: 0, to: 0 }) {
  const replacedLength = doc.textBetween(replaced.from, replaced.to).length
  const isTooLong = countCharacters(doc) - replacedLength + length > MAX_PLAIN_TEXT_LENGTH
  if (isTooLong) toast.error(t('characterLimitExceeded', { max: MAX_PLAIN_TEXT_LENGTH }))
  return isTooLong
}

/** Holds typed and pasted text to the length limit, and pastes several lines as lines of one paragraph. */
export const PlainTextInput = Extension.create({
  name: 'plainTextInput',

  addProseMirrorPlugins() {
    const { editor } = this
    let beforeComposition: Node

    /** An input method cannot be interrupted, so its word is checked once it is complete. */
    function checkComposition(view: EditorView, before: Node) {
      const added = countCharacters(view.state.doc) - countCharacters(before)
      if (added > 0 && refusesAdding(before, added)) editor.commands.setContent(before)
    }

    return [
      new Plugin({
        props: {
          handleTextInput: (view, from, to, typed) =>
            !view.composing && refusesAdding(view.state.doc, typed.length, { from, to }),

          handlePaste(view, { clipboardData }) {
            const pasted = clipboardData?.getData('text/plain') ?? ''
            if (refusesAdding(view.state.doc, pasted.length, view.state.selection)) return true
            // The editor itself pastes content that was copied from the composer, which keeps its chips.
            const hasChips = clipboardData?.getData('text/html').includes('data-mention-chip')
            if (!pasted.includes('\n') || hasChips) return false
            return editor.chain().insertContent(toInlineContent(pasted)).scrollIntoView().run()
          },

          handleDOMEvents: {
            compositionstart: view => void (beforeComposition = view.state.doc),
            compositionend(view) {
              const before = beforeComposition
              // The editor reads the composed text from the page after this event.
              if (before) setTimeout(() => view.isDestroyed || checkComposition(view, before))
            },
          },
        },
      }),
    ]
  },
})
