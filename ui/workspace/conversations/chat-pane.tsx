import { memo, useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { toast } from 'sonner'
import { useStore } from 'zustand'
import { isRecord } from '../../../common/unknown-values'
import { decodeStructuredError, getFriendlyAgentError, isNoAccessTokenError } from '../../chat/agent-errors'
import { ChatArea } from '../../chat/chat-area'
import type { ChatMessage } from '../../chat/message'
import {
  AgentStreamProvider,
  useAgentStreamActions,
  useAgentStreamState,
} from '../../chat/stream/agent-stream-provider'
import { useIsOverdue } from '../../chat/use-is-overdue'
import { ConfirmDialog } from '../../kit/confirm-dialog'
import { AppError } from '../../requests/errors'
import { handleSessionInvalid } from '../../requests/session'
import { text } from '../../texts'
import { useWorkspaceStore } from '../../workspace-store'
import type { Conversations } from './conversations'
import { useAppCloseGuard } from './use-app-close-guard'

const t = text('workspace', 'common')

const STREAM_SWITCH_TIMEOUT_MS = 10_000

interface Props {
  conversations: Conversations
  title: string | undefined
  /** A scheduled task created the active conversation. */
  isScheduled: boolean
  runError: string | undefined
  /** The active conversation has a run that this page did not start, such as a scheduled one. */
  isRunningElsewhere: boolean
  /** It is not known yet which conversation will show. */
  isRestoring: boolean
  isLeftNavOpen: boolean
  onExpandLeftNav(): void
}

/** Binds the agent's stream to the active conversation and shows it. Only this pane renders while an answer streams. */
export const ChatPane = memo(function ChatPane(props: Props) {
  const { agent, store } = props.conversations
  const activeChatId = useStore(store, state => state.activeChatId)
  // The empty conversation has a thread of its own, on which no run is ever started.
  const [temporaryThreadId] = useState(() => crypto.randomUUID())
  return (
    <AgentStreamProvider {...agent} threadId={activeChatId ?? temporaryThreadId}>
      <Chat {...props} />
    </AgentStreamProvider>
  )
})

function Chat({
  conversations,
  title,
  isScheduled,
  runError,
  isRunningElsewhere,
  isRestoring,
  isLeftNavOpen,
  onExpandLeftNav,
}: Props) {
  const { activeChatId, isInitializing, isCreatingChat, pendingMessage } = useStore(conversations.store)
  const { messages, toolCalls, subagents, interrupt, isLoading, isStreaming, error, ...thread } =
    useAgentStreamState()
  const { rawStream, deleteMessagesFrom, retry } = useAgentStreamActions()
  const initialMessage = useWorkspaceStore(store => store.composerInitialMessage)
  const isReady = useStreamBinding(conversations)
  const isUnresponsive = useIsOverdue(!!activeChatId && thread.isAwaitingReply, rawStream)
  const shownError = useShownError(error, messages)
  const closeDialog = useAppCloseGuard(conversations, isLoading)

  async function send(content: string, replacedId?: string) {
    const isFirst = !messages.some(({ type, id }) => type === 'human' && id !== replacedId)
    await conversations.send({ content, isTyped: true, replacedId }, isFirst)
  }

  async function deleteFrom(messageId: string) {
    try {
      if (await deleteMessagesFrom(messageId, messages))
        toast.success(t('workspaceToast.deleteMessageSuccess'))
      else toast.error(t('workspaceToast.deleteMessageFailed'))
    } catch (error) {
      console.error('Failed to delete the message:', error)
      toast.error(t('workspaceToast.deleteMessageFailed'), { description: getFriendlyAgentError(error) })
    }
  }

  return (
    <>
      <ChatArea
        activeChatId={activeChatId}
        title={title ?? t('newChat')}
        onUpdateTitle={activeChatId ? title => conversations.chats.rename(activeChatId, title) : undefined}
        messages={messages}
        toolCalls={toolCalls}
        subagents={subagents}
        interrupt={interrupt}
        stream={rawStream}
        error={shownError}
        onSend={send}
        onBeginMessage={conversations.wakeAgent}
        onDraftChange={conversations.keepDraft}
        onStop={() => conversations.stop()}
        onDeleteHumanMessage={deleteFrom}
        initialMessage={initialMessage}
        // A waiting message counts too, so that a second one cannot overtake it.
        isSending={isLoading || isStreaming || isRunningElsewhere || !!pendingMessage}
        isSwitchingChat={activeChatId ? !isReady || !!pendingMessage : isRestoring}
        isUnreadable={!!activeChatId && thread.isUnreadable}
        isUnresponsive={isUnresponsive}
        onReload={retry}
        isScheduled={isScheduled}
        runError={runError}
        isCreatingChat={isCreatingChat}
        isInitializing={isInitializing}
        isLeftNavOpen={isLeftNavOpen}
        onToggleLeftNav={onExpandLeftNav}
      />
      <ConfirmDialog {...closeDialog} />
    </>
  )
}

/** Keeps `conversations` in step with the stream. Returns whether the active conversation has loaded. */
function useStreamBinding(conversations: Conversations) {
  const { activeChatId, pendingMessage } = useStore(conversations.store)
  const { messages, isLoading, isThreadLoading, streamThreadId } = useAgentStreamState()
  const { send, stop, rawStream } = useAgentStreamActions()
  const isBound = streamThreadId === activeChatId
  const isReady = isBound && !isThreadLoading
  const isEmpty = messages.length === 0
  const lastTimestamp = messages.at(-1)?.additional_kwargs?.timestamp

  useLayoutEffect(
    () =>
      conversations.attachStream({
        send,
        stop,
        isLoading: () => rawStream.store.getSnapshot().isThreadLoading,
        wakeWorker: () => rawStream.wakeWorker(),
      }),
    [conversations, send, stop, rawStream],
  )
  useLayoutEffect(() => conversations.store.setState({ isSending: isLoading }), [conversations, isLoading])

  useEffect(() => {
    if (!pendingMessage) return
    if (isReady) return conversations.sendPendingMessage(isEmpty)
    if (isBound) return
    const timer = setTimeout(() => {
      toast.error(t('workspaceToast.streamSwitchFailed'))
      conversations.dropPendingMessage()
    }, STREAM_SWITCH_TIMEOUT_MS)
    return () => clearTimeout(timer)
  }, [conversations, pendingMessage, isBound, isReady, isEmpty])

  useEffect(() => {
    if (isReady && typeof lastTimestamp === 'number')
      void conversations.chats.noteActivity(streamThreadId, lastTimestamp)
  }, [conversations, isReady, streamThreadId, lastTimestamp])

  return isReady
}

/**
 * Returns why the last run failed. The reason is saved with the answer, so that it is still there after a restart.
 * A missing access token ends the sign-in only if it cannot be renewed; otherwise the service was out of reach.
 */
function useShownError(error: Error | undefined, messages: ChatMessage[]) {
  const failure = messages.at(-1)?.failure
  const { shown, lacksToken } = useMemo(() => {
    const decoded = decodeStructuredError(error ?? (failure && new Error(failure)))
    const lacksToken =
      isNoAccessTokenError(decoded) || (isRecord(decoded) && decoded.code === 'no_access_token')
    return {
      lacksToken,
      shown: lacksToken ? new AppError('network_error', t('ipcError.network_error')) : decoded,
    }
  }, [error, failure])

  useEffect(() => {
    if (lacksToken) void handleSessionInvalid()
  }, [lacksToken])

  return shown
}
