import { EditorContent } from '@tiptap/react'
import { ArrowUp, AtSign, Command, Square } from 'lucide-react'
import { type KeyboardEvent, memo, useEffect, useId, useState } from 'react'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { IconButton } from '../../kit/icon-button'
import { Hint } from '../../kit/tooltip'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { currentBrandId } from '../chat-usage'
import { toMessage } from './editor-document'
import { OptionList } from './option-list'
import { detectQuery } from './trigger-query'
import { useMentionEditor } from './use-mention-editor'
import { useOptions } from './use-options'

const t = text('workspace')

const triggers = {
  '@': {
    Icon: AtSign,
    label: t('composer.mention'),
    hint: t('mentionKnowledgeFile'),
    event: 'workspace_composer_at_click',
  },
  '/': {
    Icon: Command,
    label: t('composer.command'),
    hint: t('slashCommandTitle', '指令'),
    event: 'workspace_composer_slash_click',
  },
} as const

/** The message input, with mentions of knowledge files and quick commands. */
export const Composer = memo(function Composer({
  onSend,
  onBegin,
  onDraftChange,
  onStop,
  isSending,
  disabled = false,
  initialMessage,
  askedAgain,
  placeholder,
}: {
  onSend(text: string): void
  /** The user has begun to write a message. */
  onBegin?(): void
  onDraftChange?(text: string): void
  onStop?(): void
  isSending: boolean
  disabled?: boolean
  /** Put into the input, in front of any draft. */
  initialMessage?: string | null
  /** A question that was repeated from the conversation. It leaves the input, into which a failure had put it back. */
  askedAgain?: { text: string }
  placeholder?: string
}) {
  const { editor, query, closeQuery, isSecondPress, draft, showsPlaceholder } = useMentionEditor({
    disabled,
    initialMessage,
    askedAgain,
  })
  const options = useOptions(editor, query)
  const [selectedIndex, setSelectedIndex] = useSelectedIndex(
    query && query.trigger + query.filter + query.searchText,
  )
  const isBlank = !draft
  const canSend = !isBlank && !isSending && !disabled
  useEffect(() => {
    if (!isBlank) onBegin?.()
  }, [isBlank, onBegin])
  useEffect(() => onDraftChange?.(draft), [draft, onDraftChange])

  // Tells screen readers which row is highlighted, since the focus never leaves the editor.
  const listId = useId()
  const activeOptionId = options[selectedIndex] ? `${listId}-${selectedIndex}` : ''
  useEffect(() => {
    if (!editor.isDestroyed) editor.view.dom.setAttribute('aria-activedescendant', activeOptionId)
  }, [editor, activeOptionId])

  function send() {
    const message = toMessage(editor.state.doc)
    if (!message || isSending || disabled) return
    onSend(message)
    editor.chain().clearContent().focus().run()
  }

  function handleKey(event: KeyboardEvent) {
    // While an input method is composing, the keys choose a word.
    if (event.nativeEvent.isComposing || event.shiftKey || event.ctrlKey || event.metaKey || event.altKey)
      return
    const move = (step: number) => () =>
      setSelectedIndex((selectedIndex + step + options.length) % (options.length || 1))
    const actions: Record<string, (() => void) | undefined> = query
      ? {
          Enter: options[selectedIndex]?.choose ?? send,
          ArrowUp: move(-1),
          ArrowDown: move(1),
          Escape: closeQuery,
        }
      : { Enter: send }
    const action = actions[event.key]
    if (!action) return
    event.preventDefault()
    // An Enter key that has completed a word, a mention or a new title must not also send the message.
    if (event.key !== 'Enter' || !(event.repeat || isSecondPress())) action()
  }

  function typeTrigger(character: keyof typeof triggers) {
    if (currentBrandId()) tracker.track(triggers[character].event, { brand_id: currentBrandId() })
    editor.chain().focus().insertContent(character).run()
    // Directly after a word the character opens no list, so a space goes between them.
    const { state } = editor
    if (!detectQuery(state))
      editor.commands.insertContentAt(state.selection.from - 1, ' ', { updateSelection: false })
  }

  return (
    <div>
      <div
        data-tour="composer"
        className={cn(
          'relative rounded-dialog border border-border bg-card shadow-button transition-[border-color,box-shadow]',
          'has-[.ProseMirror-focused]:border-primary has-[.ProseMirror-focused]:ring-3 has-[.ProseMirror-focused]:ring-primary/18',
          disabled && 'cursor-not-allowed opacity-60',
        )}
      >
        {query && (
          <OptionList
            id={listId}
            label={triggers[query.trigger].label}
            options={options}
            selectedIndex={selectedIndex}
            onSelect={setSelectedIndex}
          />
        )}
        <div className="mt-3 grid max-h-40 min-h-11 grid-cols-1 overflow-y-auto px-3.5 *:col-start-1 *:row-start-1">
          {showsPlaceholder && (
            <p aria-hidden className="line-clamp-3 text-muted-foreground select-none">
              {placeholder || t('composer.placeholder')}
            </p>
          )}
          <EditorContent editor={editor} className="relative" onKeyDownCapture={handleKey} />
        </div>
        <div className="flex items-center gap-0.5 p-2 pt-0.5">
          {(['@', '/'] as const).map(character => {
            const { Icon, label, hint } = triggers[character]
            return (
              <Hint key={character} text={!disabled && hint}>
                <Button
                  variant="ghost"
                  size="sm"
                  aria-label={label}
                  disabled={disabled}
                  className="px-2 font-normal @3xs:px-2.5"
                  onClick={() => typeTrigger(character)}
                >
                  <Icon />
                  <span className="hidden @3xs:inline">{label}</span>
                </Button>
              </Hint>
            )
          })}
          {isSending && onStop ? (
            <IconButton
              label="停止生成"
              className="ml-auto bg-foreground text-card hover:bg-secondary-foreground hover:text-card"
              onClick={() => {
                onStop()
                editor.commands.focus()
              }}
            >
              <Square className="size-3 fill-current" />
            </IconButton>
          ) : (
            <Button size="icon-sm" aria-label="发送" disabled={!canSend} className="ml-auto" onClick={send}>
              <ArrowUp className="size-4" />
            </Button>
          )}
        </div>
      </div>
      <p className="py-2 text-center text-balance text-caption text-muted-foreground">
        {isSending && !isBlank ? '回答结束后才能发送，您的文字会保留' : t('composer.hint')}
      </p>
    </div>
  )
})

/** The highlighted row, which starts at the top for each new query text. */
function useSelectedIndex(queryText: string | null) {
  const [selection, setSelection] = useState({ index: 0, queryText })
  if (selection.queryText !== queryText) setSelection({ index: 0, queryText })
  return [selection.index, (index: number) => setSelection({ index, queryText })] as const
}
