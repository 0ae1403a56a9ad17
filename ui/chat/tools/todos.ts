import { asList, asText, isRecord } from '../../../common/unknown-values'
import type { ChatMessage } from '../message'
import { argumentOf, type ToolCall } from './tool-calls'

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
