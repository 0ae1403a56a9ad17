import type { ChatMessage } from '../message'

/** What the stream has reported about one tool call. */
export interface ToolCallRecord {
  id: string
  status: 'running' | 'finished' | 'error'
  args?: unknown
}

/** A sub-agent that a "task" call started. */
export interface SubagentEntry {
  name?: string
  status: 'running' | 'complete' | 'error'
  taskInput?: string
  /** What it is writing at the moment, and in the end its result. */
  output?: unknown
  error?: string
}

/** A question to the user at which a run has stopped. */
export interface Interrupt {
  id: string
  value: unknown
  namespace: string[]
}

/** What the window knows of a thread. A field gets a new identity only when it changes. */
export interface ThreadState {
  messages: ChatMessage[]
  toolCalls: ToolCallRecord[]
  values: Record<string, unknown>
  interrupt: Interrupt | undefined
  interrupts: Interrupt[]
  /** By the id of the "task" call. */
  subagents: ReadonlyMap<string, SubagentEntry>
  /** A run that this page started is in flight, and no interrupt is pending. */
  isLoading: boolean
  /** A run is sending events, wherever it was started; also one that began before the page was loaded. */
  isStreaming: boolean
  /** The saved messages could not be read. */
  isUnreadable: boolean
  /** The thread has not loaded, or the agent has not confirmed the last message yet. */
  isAwaitingReply: boolean
  isThreadLoading: boolean
  streamThreadId: string
  error: Error | undefined
}
