import Document from '@tiptap/extension-document'
import HardBreak from '@tiptap/extension-hard-break'
import Paragraph from '@tiptap/extension-paragraph'
import Text from '@tiptap/extension-text'
import { UndoRedo } from '@tiptap/extensions'
import { type Editor, useEditor, useEditorState } from '@tiptap/react'
import { useEffect, useRef, useState } from 'react'
import { getSystemFileDisplayName } from '../../../common/knowledge'
import { readKnowledgePath } from '../../../common/knowledge-path'
import { tracker } from '../../usage/tracker'
import { type ComposerChip, useWorkspaceStore } from '../../workspace-store'
import { currentBrandId } from '../chat-usage'
import { toReadableReference } from '../files/file-paths'
import { fromMessage, toMessage } from './editor-document'
import { createChip, MentionChipExtension } from './mention-chip'
import { PlainTextInput } from './plain-text-input'
import { detectQuery, type TriggerQuery } from './trigger-query'

const extensions = [Document, Paragraph, Text, HardBreak, UndoRedo, MentionChipExtension, PlainTextInput]

const editorProps = {
  attributes: {
    role: 'textbox',
    'aria-label': '消息输入框',
    'aria-multiline': 'true',
    spellcheck: 'false',
    class: 'h-full outline-none wrap-anywhere',
  },
}

const DOUBLE_PRESS_MS = 500

/** Creates the composer's editor, follows the query at its cursor, and lets other screens put things into it. */
export function useMentionEditor({
  disabled,
  initialMessage,
  askedAgain,
}: {
  disabled: boolean
  initialMessage?: string | null
  askedAgain?: { text: string }
}) {
  const [query, setQuery] = useState<TriggerQuery | null>(null)
  const checkTriggers = ({ editor }: { editor: Editor }) => setQuery(detectQuery(editor.state))
  /** When a key press elsewhere gave the focus to the input, until something is written. */
  const focusedAt = useRef(Number.NEGATIVE_INFINITY)
  const editor = useEditor({
    extensions,
    editorProps,
    onUpdate: update => {
      focusedAt.current = Number.NEGATIVE_INFINITY
      checkTriggers(update)
    },
    onSelectionUpdate: checkTriggers,
    onFocus: checkTriggers,
    onBlur: () => setQuery(null),
  })
  const content = useEditorState({
    editor,
    selector: ({ editor: { state } }) => ({
      draft: toMessage(state.doc),
      showsPlaceholder: state.doc.childCount === 1 && state.doc.child(0).childCount === 0,
    }),
  })

  // Nothing has the focus after the start, and a read-only editor loses it. The user can write as soon as it is editable.
  useEffect(() => {
    if (editor.isDestroyed) return
    editor.setEditable(!disabled, false)
    if (!disabled && document.activeElement === document.body) editor.commands.focus()
  }, [editor, disabled])

  useEffect(() => {
    if (editor.isDestroyed || !initialMessage?.trim()) return
    // Taken out of the store, so that the next brand's composer does not start with it.
    useWorkspaceStore.getState().setComposerInitialMessage(null)
    const draft = toMessage(editor.state.doc)
    if (draft.includes(initialMessage)) return
    // What the user has typed since stays, below the text that came back.
    const returned = { type: 'paragraph', content: fromMessage(initialMessage) }
    editor.commands.setContent({
      type: 'doc',
      content: [returned, ...(draft ? editor.getJSON().content : [])],
    })
    setQuery(null)
  }, [editor, initialMessage])

  useEffect(() => {
    if (!askedAgain || editor.isDestroyed) return
    if (toMessage(editor.state.doc) === askedAgain.text) editor.commands.clearContent()
  }, [editor, askedAgain])

  useEffect(() => {
    useWorkspaceStore.setState({
      insertChipToComposer: chip => insertExternalChip(editor, chip),
      focusComposer: options => {
        if (options?.afterKey) focusedAt.current = performance.now()
        editor.view.focus()
      },
    })
    return () => useWorkspaceStore.setState({ insertChipToComposer: null, focusComposer: null })
  }, [editor])

  /** True if an Enter key pressed now is the second press of one that ended something else, such as a new title. */
  const isSecondPress = () => performance.now() - focusedAt.current < DOUBLE_PRESS_MS

  return { editor, query, closeQuery: () => setQuery(null), isSecondPress, ...content }
}

/** The editor keeps its selection while it has no focus, so the chip lands where the cursor last was. */
function insertExternalChip(editor: Editor, chip: ComposerChip) {
  if (!currentBrandId() && chip.kind !== 'text') return
  // A maximised panel covers the chat, in which the user now goes on writing.
  useWorkspaceStore.getState().setIsRightPanelMaximized(false)
  const name = (chip.kind === 'file' && getSystemFileDisplayName(readKnowledgePath(chip.path))) || chip.name
  editor
    .chain()
    .focus()
    .insertContent(createChip({ ...chip, name, path: toReadableReference(chip.path) }))
    .run()
  trackMention(chip, 'external')
}

export const trackMention = ({ kind }: Pick<ComposerChip, 'kind'>, source: 'external' | 'at_popover') =>
  tracker.track('workspace_composer_mention_select', {
    brand_id: currentBrandId(),
    mention_type: kind,
    source,
  })
