import type { ChatMessage } from '../message'

interface Block {
  type: string
  text?: string
  reasoning?: string
  id?: string
  name?: string
  args?: unknown
}

/** The data of a "messages" event. */
export type MessageEvent =
  | { event: 'message-start'; id: string; role: string; tool_call_id?: string }
  | { event: 'content-block-start' | 'content-block-finish'; content: Block }
  | { event: 'content-block-delta'; delta: Block }
  | { event: 'message-finish' | 'error' }

const typesByRole: Record<string, ChatMessage['type']> = { user: 'human', system: 'system', tool: 'tool' }

export const startMessage = (
  { id, role, tool_call_id }: MessageEvent & { event: 'message-start' },
  timestamp: number,
): ChatMessage => ({
  id,
  type: typesByRole[role] ?? 'ai',
  content: '',
  additional_kwargs: { timestamp },
  tool_call_id,
})

/** Returns the message with the event's piece added, or the same message when the event adds nothing. */
export function extendMessage(message: ChatMessage, event: MessageEvent): ChatMessage {
  if (event.event === 'content-block-delta') {
    const { type, text = '', reasoning = '' } = event.delta
    if (type === 'text-delta') return { ...message, content: message.content + text }
    if (type === 'reasoning-delta') {
      const reasoning_content = (message.additional_kwargs?.reasoning_content ?? '') + reasoning
      return { ...message, additional_kwargs: { ...message.additional_kwargs, reasoning_content } }
    }
  }
  // The worker repeats each call, with all arguments known so far, as a finished block.
  if (event.event === 'content-block-finish' && event.content.type === 'tool_call') {
    const calls = [...(message.tool_calls ?? [])] as Block[]
    const known = calls.findIndex(call => call.id === event.content.id)
    calls[known < 0 ? calls.length : known] = event.content
    return { ...message, tool_calls: calls }
  }
  return message
}
