import { randomUUID } from 'node:crypto'
import type { Message } from './plain-request'

/** Returns the id under which the tool call at a position of one reply is passed on. */
export type ToolCallIds = (id: string, position?: number) => string

/**
 * Some servers number their tool calls from zero in every reply, but the agent and the chat find a call's result by
 * its id. An id that is empty or that the conversation has used before is therefore replaced. All others stay as they
 * are.
 */
export function uniqueToolCallIds(conversation: Message[]): ToolCallIds {
  const used = new Set(conversation.flatMap(({ tool_calls }) => tool_calls ?? []).map(({ id }) => id)).add('')
  // A server may repeat the id in every streamed piece of a call.
  const given = new Map<string, string>()
  return (id, position) => {
    const call = `${position} ${id}`
    if (!given.has(call)) given.set(call, used.has(id) ? newId() : id)
    used.add(id)
    return given.get(call)!
  }
}

const newId = () => `call_${randomUUID().replaceAll('-', '')}`
