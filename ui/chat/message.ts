import { STOPPED } from '../../common/finish-reasons'
import { asList, asText, isRecord } from '../../common/unknown-values'

/** A message of a conversation. Its content comes from a model, so readers check what they find in it. */
export interface ChatMessage {
  id?: string
  type: 'human' | 'ai' | 'tool' | 'system'
  /** A string or a list of content blocks. */
  content: unknown
  additional_kwargs?: {
    /** Milliseconds since the epoch. */
    timestamp?: number
    reasoning_content?: unknown
    /** Tool calls in the function-call form. */
    tool_calls?: unknown[]
  }
  tool_calls?: unknown[]
  tool_call_chunks?: unknown[]
  /** On a tool message, the call whose result it holds. */
  tool_call_id?: string
  /** On a tool message, "error" when the call failed. */
  status?: string
  /** On an answer, why the model stopped, in the words of its server. */
  finish_reason?: string
  /** On an answer that a failure has cut short, the structured error. */
  failure?: string
}

const joinBlocks = (content: unknown, type: 'text' | 'reasoning') =>
  asList(content)
    .map(block => (isRecord(block) && block.type === type ? asText(block[type]) : ''))
    .join('')

export const extractTextContent = (content: unknown): string =>
  typeof content === 'string' ? content : joinBlocks(content, 'text')

export const extractReasoningFromContent = (content: unknown): string => joinBlocks(content, 'reasoning')

/** Returns the model's thinking, or the empty string. */
export function extractReasoningContent({ additional_kwargs }: ChatMessage): string {
  const reasoning = additional_kwargs?.reasoning_content
  if (!reasoning) return ''
  return typeof reasoning === 'string' ? reasoning : JSON.stringify(reasoning)
}

/** An answer without text says nothing. Its tool calls don't count: the agent forgets them if their results never came. */
export const saysNothing = ({ type, content }: ChatMessage) =>
  type === 'ai' && !extractTextContent(content).trim()

/** Whether the question has no answer but one that the user stopped, so that asking again may replace both. */
export const isReplaceable = (question: ChatMessage, messages: ChatMessage[]) =>
  messages
    .slice(messages.indexOf(question) + 1)
    .every(message => saysNothing(message) || message.finish_reason === STOPPED)

/** Returns the user's message with this id and everything that follows it up to the user's next message. */
export function deletionRange(messageId: string | undefined, messages: ChatMessage[]): ChatMessage[] {
  const start = messages.findIndex(message => message.id === messageId)
  if (start < 0) return []
  const end = messages.findIndex((message, index) => index > start && message.type === 'human')
  return messages.slice(start, end < 0 ? undefined : end)
}
