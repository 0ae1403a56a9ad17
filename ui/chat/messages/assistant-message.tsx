import { memo } from 'react'
import { BROKEN_OFF, CUT_OFF, FILTERED } from '../../../common/finish-reasons'
import { cn } from '../../kit/cn'
import { text } from '../../texts'
import { useChatActions } from '../chat-context'
import { type ChatMessage, extractReasoningContent, extractTextContent } from '../message'
import { MessageTools } from '../tools/message-tools'
import { extractToolCalls } from '../tools/tool-calls'
import { AgentLoading } from './agent-loading'
import { ChatMarkdown } from './chat-markdown'
import { MessageActions } from './message-actions'
import { revealOnHover, useMessageTime } from './row-footer'
import { ThinkingBlock } from './thinking-block'

const t = text('workspace')

/** Tells the user why the answer is incomplete. */
function describeCut({ finish_reason = '' }: ChatMessage): string | undefined {
  if (CUT_OFF.includes(finish_reason))
    return '回答达到了长度上限，没有写完。发送「继续」可以让 Agent 接着写。'
  if (FILTERED.includes(finish_reason)) return '回答被模型的内容审核中断，没有写完。'
  if (finish_reason === BROKEN_OFF) return '回答中途断开了，没有写完。'
}

/** A message of the agent: its thinking, its text, its tool calls and what the user can do with it. */
export const AssistantMessage = memo(function AssistantMessage({
  message,
  isLoading,
  isStep = false,
  showsActions = false,
  isLastAnswer = false,
  isSending = false,
}: {
  message: ChatMessage
  /** The message is being written. */
  isLoading: boolean
  /** The message stands inside an activity row. */
  isStep?: boolean
  showsActions?: boolean
  isLastAnswer?: boolean
  /** A run of the conversation is in flight. */
  isSending?: boolean
}) {
  const { activeChatId } = useChatActions()
  const [time, refreshTime] = useMessageTime(message)
  const thinking = extractReasoningContent(message)
  const answer = extractTextContent(message.content)
  const hasAnswer = /\S/.test(answer)
  const hasTools = extractToolCalls(message).length > 0
  const cut = hasAnswer && !hasTools && describeCut(message)
  if (!thinking && !hasAnswer && !hasTools) return isLoading && <AgentLoading />

  return (
    <div
      data-row={isStep ? 'step' : 'answer'}
      className="group/row flex min-w-0 flex-col gap-1"
      onPointerEnter={refreshTime}
    >
      {thinking && <ThinkingBlock text={thinking} done={!isLoading} messageId={message.id} />}
      {hasAnswer && (
        <ChatMarkdown
          text={answer}
          messageId={message.id}
          activeChatId={activeChatId}
          className={cn(isStep && 'py-0.5 text-body-sm')}
        />
      )}
      {cut && <p className="text-body-sm text-warning">{cut}</p>}
      {hasTools && <MessageTools message={message} />}
      {showsActions && activeChatId && (
        <div className="mb-2 flex flex-wrap items-center gap-x-2 text-caption text-muted-foreground select-none">
          <MessageActions message={message} isSending={isSending} />
          <span className={`${revealOnHover} hidden @xs:inline`}>{time}</span>
          {isLastAnswer && <span className="ml-auto">{t('messageActions.aiGenerated')}</span>}
        </div>
      )}
    </div>
  )
})
