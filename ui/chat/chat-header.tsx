import { PanelLeftOpen, Pencil, X } from 'lucide-react'
import { type KeyboardEvent, memo, useRef, useState } from 'react'
import { Input } from '../kit/field'
import { hasLeft } from '../kit/has-left'
import { IconButton } from '../kit/icon-button'
import { PanelHeader } from '../kit/panel-header'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { useWorkspaceStore } from '../workspace-store'

const t = text('workspace', 'common')

/** The conversation's title, which a click turns into a text field. */
export const ChatHeader = memo(function ChatHeader({
  activeChatId,
  title,
  onUpdateTitle,
  onExpandLeftNav,
}: {
  activeChatId?: string | null
  title: string
  onUpdateTitle?(title: string): void
  onExpandLeftNav?(): void
}) {
  const [isEditing, setIsEditing] = useState(false)

  function rename(edited: string) {
    const newTitle = edited.trim()
    if (!newTitle || newTitle === title) return
    tracker.track('workspace_chat_rename', { thread_id: activeChatId, title_length: newTitle.length })
    onUpdateTitle?.(newTitle)
  }

  function endEditing({ restoreFocus }: { restoreFocus: boolean }) {
    setIsEditing(false)
    // The user goes on writing. On the title, the next space would open the field again.
    if (restoreFocus) useWorkspaceStore.getState().focusComposer?.({ afterKey: true })
  }

  return (
    <PanelHeader
      leading={
        onExpandLeftNav && (
          <IconButton label={t('expandLeftNav')} side="bottom" className="-ml-2" onClick={onExpandLeftNav}>
            <PanelLeftOpen className="size-4" />
          </IconButton>
        )
      }
    >
      {isEditing ? (
        <TitleField title={title} onCommit={rename} onEnd={endEditing} />
      ) : (
        <h2 className="flex min-w-0">
          <button
            type="button"
            title={t('renameChatTitle')}
            disabled={!activeChatId || !onUpdateTitle}
            className="group flex min-w-0 items-center gap-1.5 rounded-chip font-semibold enabled:cursor-pointer"
            onClick={() => setIsEditing(true)}
          >
            <span className="truncate">{title}</span>
            <Pencil className="size-3 shrink-0 text-muted-foreground opacity-0 transition-opacity group-focus-visible:opacity-100 group-enabled:group-hover:opacity-100" />
          </button>
        </h2>
      )}
    </PanelHeader>
  )
})

function TitleField({
  title,
  onCommit,
  onEnd,
}: {
  title: string
  onCommit(title: string): void
  onEnd(options: { restoreFocus: boolean }): void
}) {
  // An edit that changes nothing must not undo a generated title that arrives during it.
  const [initialTitle] = useState(title)
  // Removing the field also makes it lose the focus, which must not commit again.
  const hasEnded = useRef(false)
  function end(edited: string | null, restoreFocus = true) {
    if (hasEnded.current) return
    hasEnded.current = true
    if (edited !== null && edited !== initialTitle) onCommit(edited)
    onEnd({ restoreFocus })
  }
  function handleKey(event: KeyboardEvent<HTMLInputElement>) {
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault()
    end(event.key === 'Enter' ? event.currentTarget.value : null)
  }
  return (
    <>
      <Input
        autoFocus
        aria-label={t('renameChatTitle')}
        defaultValue={initialTitle}
        className="h-7 max-w-90 min-w-0 px-2 font-semibold"
        // When the user comes back from another window, the next letter must not replace the edited title.
        onFocus={({ currentTarget: field }) => field.value === initialTitle && field.select()}
        onKeyDown={handleKey}
        onBlur={event => hasLeft(event) && end(event.currentTarget.value, false)}
      />
      <IconButton
        label={t('common:cancel')}
        size="icon-xs"
        onMouseDown={event => event.preventDefault()}
        onClick={() => end(null)}
      >
        <X />
      </IconButton>
    </>
  )
}
