import { memo } from 'react'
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

/** A message of the agent: its thinking, its text, its tool calls and what the user can do with it. */
export const AssistantMessage = memo(function AssistantMessage({
  message,
  isLoading,
  isStep = false,
  showsActions = false,
  isLastAnswer = false,
}: {
  message: ChatMessage
  /** The message is being written. */
  isLoading: boolean
  /** The message stands inside an activity row. */
  isStep?: boolean
  showsActions?: boolean
  isLastAnswer?: boolean
}) {
  const { activeChatId } = useChatActions()
  const [time, refreshTime] = useMessageTime(message)
  const thinking = extractReasoningContent(message)
  const answer = extractTextContent(message.content)
  const hasAnswer = /\S/.test(answer)
  const hasTools = extractToolCalls(message).length > 0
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
      {hasTools && <MessageTools message={message} isLoading={isLoading} />}
      {showsActions && activeChatId && (
        <div className="mb-2 flex flex-wrap items-center gap-x-2 text-caption text-muted-foreground">
          <MessageActions message={message} />
          <span className={`${revealOnHover} hidden @xs:inline`}>{time}</span>
          {isLastAnswer && <span className="ml-auto">{t('messageActions.aiGenerated')}</span>}
        </div>
      )}
    </div>
  )
})
