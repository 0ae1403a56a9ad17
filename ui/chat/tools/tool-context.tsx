import { createContext, type ReactNode, useContext, useMemo } from 'react'
import type { ChatMessage } from '../message'
import type { SubagentEntry, ToolCallRecord } from '../stream/thread-state'
import { isTodoCall } from './todos'
import { extractToolCalls } from './tool-calls'

export interface ToolSources {
  messages: ChatMessage[]
  toolCalls: ToolCallRecord[]
  subagents: ReadonlyMap<string, SubagentEntry>
  isSending: boolean
}

/** Indexes what the conversation and its stream know about tool calls. */
function indexTools({ messages, toolCalls, subagents, isSending }: ToolSources) {
  const results = new Map<string | undefined, ChatMessage>()
  for (const message of messages)
    if (message.type === 'tool' && !results.has(message.tool_call_id))
      results.set(message.tool_call_id, message)
  const lastTurn = messages.slice(messages.findLastIndex(message => message.type === 'human') + 1)
  return {
    results,
    records: new Map(toolCalls.map(record => [record.id, record])),
    subagents,
    latestTodoMessage: messages.findLast(message => extractToolCalls(message).some(isTodoCall)),
    /** The messages of the run in flight. Only their steps can still change. */
    runningTurn: new Set(isSending ? lastTurn : []),
  }
}

const ToolContext = createContext(
  indexTools({ messages: [], toolCalls: [], subagents: new Map(), isSending: false }),
)

/** Only open tool sections read this context, so the other rows are not redrawn when a tool reports. */
export function ToolContextProvider({
  messages,
  toolCalls,
  subagents,
  isSending,
  children,
}: ToolSources & { children: ReactNode }) {
  const index = useMemo(
    () => indexTools({ messages, toolCalls, subagents, isSending }),
    [messages, toolCalls, subagents, isSending],
  )
  return <ToolContext value={index}>{children}</ToolContext>
}

export const useToolContext = () => useContext(ToolContext)
