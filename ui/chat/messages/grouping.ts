import { asList, asText, isRecord } from '../../../common/unknown-values'
import { text } from '../../texts'
import { type ChatMessage, extractReasoningContent } from '../message'
import { extractToolCalls, isOutward } from '../tools/tool-calls'

const t = text('workspace')

export interface ActivityCounts {
  thinkingCount: number
  toolCallCount: number
}

/** Consecutive steps of the agent that have no answer text. */
export interface ActivityGroup extends ActivityCounts {
  type: 'activity'
  firstId: string
  messages: ChatMessage[]
}

export type GroupedItem = ActivityGroup | { type: 'single'; message: ChatMessage }

const invisibleBlocks: unknown[] = ['reasoning', 'tool_call', 'tool_call_chunk']

/** Text that still stands beside a tool call is a remark on the step. `separateAnswers` has taken the answers out. */
function hasVisibleContent(content: unknown, hasToolCalls: boolean): boolean {
  const isAnswer = (text: unknown) => !hasToolCalls && /\S/.test(asText(text))
  if (typeof content === 'string') return isAnswer(content)
  return asList(content).some(block => {
    if (!isRecord(block)) return isAnswer(block)
    return block.type === 'text' ? isAnswer(block.text) : !invisibleBlocks.includes(block.type)
  })
}

function analyzeInternalExecution(message: ChatMessage, isStreamingLast: boolean) {
  if (message.type !== 'ai') return { isInternal: false, thinkingCount: 0, toolCallCount: 0 }
  const calls = extractToolCalls(message)
  const toolCallCount = calls.length
  const thinkingCount = /\S/.test(extractReasoningContent(message)) ? 1 : 0
  const isInternal =
    !calls.some(isOutward) &&
    !hasVisibleContent(message.content, toolCallCount > 0) &&
    (thinkingCount > 0 || toolCallCount > 0 || isStreamingLast)
  return { isInternal, thinkingCount, toolCallCount }
}

export function groupMessagesIntoActivities(messages: ChatMessage[], { isStreaming = false } = {}) {
  const items: GroupedItem[] = []
  messages.forEach((message, index) => {
    if (message.type === 'tool' || message.type === 'system') return
    const { isInternal, ...counts } = analyzeInternalExecution(
      message,
      isStreaming && index === messages.length - 1,
    )
    const open = items.at(-1)
    if (!isInternal) items.push({ type: 'single', message })
    else if (open?.type === 'activity') {
      open.messages.push(message)
      open.thinkingCount += counts.thinkingCount
      open.toolCallCount += counts.toolCallCount
    } else
      items.push({ type: 'activity', firstId: message.id ?? `msg-${index}`, messages: [message], ...counts })
  })
  return items
}

export function buildSummary(
  { thinkingCount: thinking, toolCallCount: tools }: ActivityCounts,
  isLoading: boolean,
) {
  if (isLoading && thinking === 0 && tools === 0) return t('agentActivity.thinking')
  if (thinking > 1 && tools > 0) return t('agentActivity.thinkingAndTools', { thinking, tools })
  if (thinking > 0 && tools === 0) return t('agentActivity.thinkingOnly', { count: thinking })
  return t('agentActivity.toolsOnly', { count: tools })
}

/** Returns the assistant messages that end a turn. They get the action bar. */
export function findTurnEnds(allMessages: ChatMessage[], isSending: boolean): Set<ChatMessage> {
  const messages = allMessages.filter(message => message.type !== 'system')
  const lastAnswer = messages.findLast(message => message.type === 'ai')
  const endsTurn = (message: ChatMessage, index: number) => {
    if (message !== lastAnswer) return messages[index + 1]?.type === 'human'
    const isFollowedByResult = messages.slice(index + 1).some(later => later.type === 'tool')
    if (isFollowedByResult && extractToolCalls(message).length > 0) return false
    return !(isSending && message === allMessages.at(-1))
  }
  return new Set(messages.filter((message, index) => message.type === 'ai' && endsTurn(message, index)))
}
