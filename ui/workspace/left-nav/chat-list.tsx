import { Clock, type LucideIcon, MessageSquare, Pencil, Trash2 } from 'lucide-react'
import { memo, useEffect, useMemo, useReducer, useRef, useState } from 'react'
import type { ChatIndexEntry } from '../../../common/chat-index'
import { formatMessageTime } from '../../chat/message-time'
import { cn } from '../../kit/cn'
import { Input } from '../../kit/field'
import { hasLeft } from '../../kit/has-left'
import { ErrorState, SkeletonRows } from '../../kit/placeholders'
import { Spinner } from '../../kit/spinner'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useWorkspaceStore } from '../../workspace-store'
import type { WorkspaceActions } from '../workspace-actions'
import type { NavContent } from './left-nav'
import { OPPORTUNITY_ICONS } from './opportunity-section'
import { RowAction, RowActions, rowStyles } from './row'

const t = text('common')

const REDRAW_INTERVAL_MS = 60_000
/** Rows are added in batches as the list is scrolled, so a brand with thousands of conversations opens as fast. */
const BATCH_SIZE = 80

export function ChatList(content: NavContent) {
  const { chats, opportunities, activeChatId, runningChatIds, isLoading, isInitializing, isCreatingChat } =
    content
  const [shownCount, setShownCount] = useState(BATCH_SIZE)
  const [, redraw] = useReducer(minutes => minutes + 1, 0)
  useEffect(() => {
    const timer = setInterval(redraw, REDRAW_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [])

  // Reversed, so that the oldest record decides when several link to one conversation.
  const linkedIcons = useMemo(
    () => new Map(opportunities.toReversed().map(({ chat_id, type }) => [chat_id, OPPORTUNITY_ICONS[type]])),
    [opportunities],
  )

  return (
    <section className="mt-2 flex min-h-24 flex-1 flex-col">
      <h2 className="px-2.5 py-1 text-caption text-muted-foreground">{t('chatsSection')}</h2>
      {chats.length === 0 &&
        (isLoading ? (
          <SkeletonRows rows={2} className="p-2.5 [&_.late]:bg-border" />
        ) : content.onRetryChats ? (
          <ErrorState title="对话列表加载失败" onRetry={content.onRetryChats} />
        ) : (
          <p className="px-2.5 py-1.5 text-body-sm text-muted-foreground">{t('noChats')}</p>
        ))}
      <ul
        aria-label={t('chatsSection')}
        className="min-h-0 flex-1 overflow-y-auto"
        onPointerEnter={content.actions.wakeAgent}
        onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
          if (scrollHeight - scrollTop < 2 * clientHeight && shownCount < chats.length)
            setShownCount(shownCount + BATCH_SIZE)
        }}
      >
        {chats.slice(0, shownCount).map(({ threadId, title, source, updatedAt }) => (
          <ChatRow
            key={threadId}
            threadId={threadId}
            title={title}
            source={source}
            icon={linkedIcons.get(threadId) ?? (source === 'cron' ? Clock : MessageSquare)}
            time={formatMessageTime(updatedAt)}
            isActive={threadId === activeChatId}
            isRunning={runningChatIds.has(threadId)}
            isDisabled={isInitializing || isCreatingChat}
            hasActions={!isInitializing}
            actions={content.actions}
          />
        ))}
      </ul>
    </section>
  )
}

interface RowProps extends Pick<ChatIndexEntry, 'threadId' | 'title' | 'source'> {
  icon: LucideIcon
  time: string
  isActive: boolean
  isRunning: boolean
  isDisabled: boolean
  hasActions: boolean
  actions: WorkspaceActions
}

const ChatRow = memo(function ChatRow({ threadId, title, source, icon: Icon, actions, ...row }: RowProps) {
  const [isEditing, setIsEditing] = useState(false)

  function endEdit(newTitle: string) {
    setIsEditing(false)
    if (!newTitle) return
    tracker.track('workspace_chat_rename', { thread_id: threadId, title_length: newTitle.length })
    void actions.renameChat(threadId, newTitle)
  }

  if (isEditing)
    return (
      <li className="mb-0.5 flex h-8 items-center gap-1 pr-1 pl-2.5">
        <Icon aria-hidden className="size-3.5 shrink-0 text-secondary-foreground" />
        <TitleField title={title} onEnd={endEdit} />
      </li>
    )
  return (
    <li className="group relative mb-0.5">
      <button
        type="button"
        aria-current={row.isActive}
        disabled={row.isDisabled}
        onClick={() => {
          tracker.track('workspace_chat_select', { thread_id: threadId, source })
          void actions.selectChat(threadId)
        }}
        className={cn(rowStyles, row.hasActions && 'group-hover:pr-14 group-has-focus-visible:pr-14')}
      >
        <Icon aria-hidden />
        <span title={title} className="min-w-0 flex-1 truncate">
          {title}
        </span>
        <span className="shrink-0 text-caption font-normal text-muted-foreground group-hover:hidden group-has-focus-visible:hidden">
          {row.isRunning ? (
            <Spinner className="size-3.5 text-primary" />
          ) : (
            // The runs of a scheduled task share its name, so only the time tells them apart.
            <span className={cn(source !== 'cron' && '@max-[13.5rem]:hidden')}>{row.time}</span>
          )}
        </span>
      </button>
      {row.hasActions && (
        <RowActions>
          <RowAction icon={Pencil} label={t('rename')} onClick={() => setIsEditing(true)} />
          <RowAction
            icon={Trash2}
            label={t('delete')}
            destructive
            onClick={() => {
              tracker.track('workspace_chat_delete', { thread_id: threadId })
              void actions.deleteChat(threadId)
            }}
          />
        </RowActions>
      )}
    </li>
  )
})

/** Calls `onEnd` once, with the trimmed text, or with the empty text when the edit is cancelled. */
function TitleField({ title, onEnd }: { title: string; onEnd(title: string): void }) {
  const [initialTitle] = useState(title)
  const isCancelled = useRef(false)
  function end(text: string) {
    // An edit that changes nothing must not undo a generated title that arrives during it.
    const edited = text === initialTitle ? title : text.trim()
    onEnd(isCancelled.current ? '' : edited)
  }
  return (
    <Input
      autoFocus
      aria-label={t('rename')}
      defaultValue={initialTitle}
      // When the user comes back from another window, the next letter must not replace the edited title.
      onFocus={({ target }) => target.value === initialTitle && target.select()}
      onBlur={event => hasLeft(event) && end(event.target.value)}
      onKeyDown={event => {
        if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
        event.preventDefault()
        isCancelled.current = event.key === 'Escape'
        event.currentTarget.blur()
        useWorkspaceStore.getState().focusComposer?.({ afterKey: true })
      }}
      className="h-7 rounded-chip px-1 text-body-sm focus-visible:ring-0"
    />
  )
}
