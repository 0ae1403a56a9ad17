import { createContext, useContext } from 'react'
import type { ChatMessage } from './message'

/** What a row can do in its conversation. The value does not change while an answer streams. */
interface ChatActions {
  activeChatId?: string | null
  /** Returns the whole conversation as it is at the moment. */
  getMessages(): ChatMessage[]
  onSend(text: string, replacedId?: string): void
  onScrollToBottom(): void
  onDeleteHumanMessage?(messageId: string): unknown
}

export const ChatActionsContext = createContext<ChatActions>({
  getMessages: () => [],
  onSend() {},
  onScrollToBottom() {},
})

export const useChatActions = () => useContext(ChatActionsContext)
