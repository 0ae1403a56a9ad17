import { asList, asText, isRecord } from '../../../common/unknown-values'
import type { ChatMessage } from '../message'
import { argumentOf, extractToolCalls, type ToolCall } from './tool-calls'

type TodoState = 'pending' | 'running' | 'completed' | 'error'

export interface Todo {
  content: string
  state: TodoState
}

export const isTodoCall = ({ name }: ToolCall) => name === 'write_todos' || name === 'TodoWrite'

/** Returns the items of a to-do call from its arguments, or else from its result. */
export function getTodosFromToolCall(call: ToolCall, result?: ChatMessage): Todo[] {
  const given = asList(argumentOf(call, 'todos'))
  return (given.length > 0 ? given : extractTodosFromToolMessage(asText(result?.content))).map(item => {
    const { content, status } = isRecord(item) ? item : ({} as Record<string, unknown>)
    return { content: String(content ?? ''), state: mapTodoStatus(asText(status)) }
  })
}

/** Returns where the agent stands in the plan of its present answer, such as "第 2/6 步：品牌画像". */
export function describeProgress(messages: ChatMessage[]): string | undefined {
  const answer = messages.slice(messages.findLastIndex(({ type }) => type === 'human') + 1)
  // The arguments of the newest call may still be streaming.
  const plan = answer
    .flatMap(extractToolCalls)
    .filter(isTodoCall)
    .map(call => getTodosFromToolCall(call))
    .findLast(todos => todos.length > 0)
  const index = plan?.findIndex(({ state }) => state === 'running') ?? -1
  if (plan && index >= 0) return `第 ${index + 1}/${plan.length} 步：${plan[index].content}`
}

/** The list may be written with single quotes, so it is not read as JSON. */
const TODO_RECORD = /\{\s*(["'])content\1\s*:\s*(["'])(.*?)\2\s*,\s*(["'])status\4\s*:\s*(["'])(.*?)\5\s*\}/g

function extractTodosFromToolMessage(result: string) {
  const list = /Updated todo list to\s+(\[.*\])/is.exec(result)?.[1] ?? ''
  return [...list.matchAll(TODO_RECORD)].map(match => ({ content: match[3], status: match[6] }))
}

const statesByStatus = new Map<string, TodoState>([
  ['in_progress', 'running'],
  ['in progress', 'running'],
  ['completed', 'completed'],
  ['complete', 'completed'],
  ['done', 'completed'],
  ['error', 'error'],
  ['failed', 'error'],
])

const mapTodoStatus = (status: string) => statesByStatus.get(status.toLowerCase()) ?? 'pending'
