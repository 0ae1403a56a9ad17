import { memo, Suspense, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { STOPPED } from '../../common/finish-reasons'
import { loadedAhead } from '../kit/load-ahead'
import { Waiting } from '../kit/placeholders'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { useTrackScreen } from '../usage/use-track-screen'
import { useWorkspaceStore } from '../workspace-store'
import { isMissingKeyError } from './agent-errors'
import { ChatActionsContext } from './chat-context'
import { ChatHeader } from './chat-header'
import {
  ErrorBar,
  InitializingNotice,
  NoAnswerNotice,
  QueuingBar,
  ScheduledRunNotice,
  UnreadableNotice,
  UnresponsiveNotice,
} from './chat-notices'
import { threadProperties } from './chat-usage'
import { Composer } from './composer/composer'
import { HumanApprovalDialog } from './human-approval-dialog'
import { type ChatMessage, extractTextContent, isReplaceable, saysNothing } from './message'
import { separateAnswers } from './messages/answers'
import { MissingKeyNotice } from './missing-key-notice'
import type { Interrupt, SubagentEntry, ToolCallRecord } from './stream/thread-state'
import type { ThreadStream } from './stream/thread-stream'
import { describeProgress } from './tools/todos'
import { extractToolCalls } from './tools/tool-calls'
import { useAutoScroll } from './use-auto-scroll'
import { WaitNotice } from './wait-notice'
import { WelcomeGreeting } from './welcome-greeting'

const t = text('workspace')

/** The messages arrive later than the page, and the code that draws their Markdown is large. */
const MessageList = loadedAhead(async () => (await import('./messages/message-list')).MessageList)

export interface ChatAreaProps {
  activeChatId?: string | null
  messages: ChatMessage[]
  title: string
  /** Absent when the conversation cannot be renamed. */
  onUpdateTitle?(title: string): void
  /** Sends a message. A question without an answer is replaced, so that it does not stand there twice. */
  onSend(text: string, replacedId?: string): void
  /** The user has begun to write a message. */
  onBeginMessage?(): void
  /** The message that the user is writing has changed. */
  onDraftChange?(text: string): void
  onStop?(): void
  /** A run of this conversation is in flight, wherever it was started. */
  isSending: boolean
  isCreatingChat?: boolean
  isSwitchingChat?: boolean
  /** Its messages could not be read. */
  isUnreadable?: boolean
  /** The agent has not replied for unusually long. */
  isUnresponsive?: boolean
  onReload?(): unknown
  /** The brand is being set up. */
  isInitializing?: boolean
  /** A scheduled task created this conversation. */
  isScheduled?: boolean
  /** Why its scheduled run did not complete. */
  runError?: string
  toolCalls?: ToolCallRecord[]
  subagents?: ReadonlyMap<string, SubagentEntry>
  interrupt?: Interrupt
  stream?: Pick<ThreadStream, 'respond'>
  error?: unknown
  isLeftNavOpen?: boolean
  onToggleLeftNav?(): void
  /** Text to put into the composer. */
  initialMessage?: string | null
  onDeleteHumanMessage?(messageId: string): unknown
}

const noToolCalls: ToolCallRecord[] = []
const noSubagents = new Map<string, SubagentEntry>()
/** Messages and composer share this column. */
const column = 'mx-auto w-full max-w-208'

/** Returns how the last run ended if it did not complete its answer. A failure leaves an empty answer behind. */
function findBreak(messages: ChatMessage[]): 'stopped' | 'unanswered' | undefined {
  const last = messages.findLast(message => message.type !== 'system')
  if (!last) return
  if (last.type !== 'ai' || last.finish_reason === STOPPED || extractToolCalls(last).length > 0)
    return 'stopped'
  if (saysNothing(last)) return 'unanswered'
}

/** The middle pane of the workspace: the conversation with the brand's agent. Each brand needs its own key. */
export const ChatArea = memo(function ChatArea(props: ChatAreaProps) {
  const { activeChatId, isSending, isCreatingChat, isSwitchingChat, isInitializing } = props
  const {
    toolCalls = noToolCalls,
    subagents = noSubagents,
    interrupt,
    stream,
    error,
    isLeftNavOpen = true,
  } = props
  const messages = useMemo(() => separateAnswers(props.messages, isSending), [props.messages, isSending])
  useTrackScreen('workspace_chat')
  useEffect(() => void requestIdleCallback(() => MessageList.loadAhead().catch(() => {})), [])
  const [dismissedError, setDismissedError] = useState<unknown>()
  const shownError = error === dismissedError ? undefined : error
  const [askedAgain, setAskedAgain] = useState<{ text: string }>()
  const { scroller, scrollToBottom, scrollHandlers } = useAutoScroll({
    activeChatId,
    messages,
    isSending,
    notice: error ?? interrupt ?? props.isUnresponsive,
  })

  // The rows get functions that stay the same, even when the page passes new ones for every streamed word.
  const latest = useRef(props)
  useLayoutEffect(() => {
    latest.current = props
  })
  const canDelete = !!props.onDeleteHumanMessage
  const actions = useMemo(
    () => ({
      activeChatId,
      getMessages: () => latest.current.messages,
      onSend(...message: Parameters<ChatAreaProps['onSend']>) {
        const [text, replacedId] = message
        setDismissedError(undefined)
        if (replacedId) setAskedAgain({ text })
        // The pressed button disappears or is disabled, and the user goes on writing. A question that is repeated
        // automatically must not take the focus from another field.
        if (scroller.current!.contains(document.activeElement)) useWorkspaceStore.getState().focusComposer?.()
        latest.current.onSend(...message)
      },
      onBegin: () => latest.current.onBeginMessage?.(),
      onStop: () => latest.current.onStop?.(),
      onScrollToBottom: scrollToBottom,
      onDeleteHumanMessage: canDelete ? (id: string) => latest.current.onDeleteHumanMessage?.(id) : undefined,
    }),
    [activeChatId, canDelete, scroller, scrollToBottom],
  )

  // A question with a time is the user's, who has gone on or repeated the run. The run's own question has none, and a run
  // that never began has no question, so there is nothing to repeat.
  const lastQuestion = messages.findLast(({ type }) => type === 'human')
  const runError = lastQuestion && !lastQuestion.additional_kwargs?.timestamp ? props.runError : undefined
  const lastBreak = findBreak(messages)
  const wasStopped = lastBreak === 'stopped' && !error && !runError

  const hasAnswerBar = messages.at(-1)?.finish_reason === STOPPED

  function retry() {
    if (activeChatId)
      tracker.track('workspace_chat_retry_click', { ...threadProperties(activeChatId), reason: 'error' })
    const question = messages.findLast(message => message.type === 'human')
    const text = question && extractTextContent(question.content)
    // Results and text that a failed run has left behind stay, and the agent goes on from there.
    if (text && isReplaceable(question, messages)) actions.onSend(text, question.id)
    else actions.onSend((wasStopped && text) || '继续')
  }

  function renderBody() {
    if (isInitializing) return <InitializingNotice />
    if (messages.length > 0)
      return (
        <Suspense fallback={<Waiting className="flex-1" />}>
          {props.isUnreadable && !isSending && <UnreadableNotice onReload={props.onReload} />}
          <MessageList
            key={activeChatId}
            scroller={scroller}
            messages={messages}
            toolCalls={toolCalls}
            subagents={subagents}
            isSending={isSending}
          />
        </Suspense>
      )
    if (props.isUnreadable) return <UnreadableNotice onReload={props.onReload} />
    if (isSwitchingChat || isSending) return <Waiting className="flex-1" />
    if (props.isScheduled) return <ScheduledRunNotice threadId={activeChatId} runError={props.runError} />
    return <WelcomeGreeting onSend={isCreatingChat ? undefined : actions.onSend} />
  }

  const placeholder = activeChatId ? t('composer.placeholderActive') : t('composer.placeholder')
  return (
    <section aria-label="对话" className="@container flex h-full min-w-0 flex-1 flex-col">
      <ChatHeader
        key={activeChatId}
        activeChatId={activeChatId}
        title={props.title}
        onUpdateTitle={props.onUpdateTitle}
        onExpandLeftNav={isLeftNavOpen ? undefined : props.onToggleLeftNav}
      />
      <QueuingBar threadId={activeChatId} />
      <div
        ref={scroller}
        data-slot="conversation"
        className="relative min-h-0 flex-1 overflow-x-hidden overflow-y-auto -outline-offset-2 [scrollbar-gutter:stable_both-edges]"
        {...scrollHandlers}
      >
        <div className={`${column} flex min-h-full flex-col gap-1.5 px-0.5 pt-5 pb-4 @sm:px-3.5`}>
          <ChatActionsContext value={actions}>{renderBody()}</ChatActionsContext>
          {props.isUnresponsive && <UnresponsiveNotice onReload={props.onReload} />}
          {!isSending && !shownError && !interrupt && (runError || lastBreak) && (
            <NoAnswerNotice
              runError={runError}
              isStopped={wasStopped}
              onRetry={wasStopped && hasAnswerBar ? undefined : retry}
            />
          )}
          {isMissingKeyError(error) && <MissingKeyNotice onContinue={retry} />}
          {!!shownError && !isMissingKeyError(error) && (
            <ErrorBar error={error} onRetry={retry} onDismiss={() => setDismissedError(error)} />
          )}
          {interrupt && stream && (
            <HumanApprovalDialog key={interrupt.id} interrupt={interrupt} stream={stream} />
          )}
        </div>
      </div>
      <div className={`${column} shrink-0 px-3 @sm:px-5 @4xl:px-2.5`}>
        {isSending && <WaitNotice step={describeProgress(messages)} />}
        <Composer
          onSend={actions.onSend}
          onBegin={actions.onBegin}
          onDraftChange={props.onDraftChange}
          onStop={props.onStop && actions.onStop}
          isSending={isSending}
          disabled={isCreatingChat || isInitializing}
          initialMessage={props.initialMessage}
          askedAgain={askedAgain}
          placeholder={isInitializing ? t('composer.placeholderInitializing') : placeholder}
        />
      </div>
    </section>
  )
})
