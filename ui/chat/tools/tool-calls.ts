import { OUTWARD_TOOLS } from '../../../common/agent/outward-tools'
import { asList, asText, isRecord } from '../../../common/unknown-values'
import type { ChatMessage } from '../message'
import type { ToolCallRecord } from '../stream/thread-state'
import { parseArguments } from '../stream/tool-activity'

export interface ToolCall {
  id: string
  name: string
  /** A record, or the partial JSON text of a call that is still arriving. */
  args: unknown
}

/** "stopped" is a call whose run ended before it had a result. */
export type ToolState = 'stopped' | 'running' | 'completed' | 'error'

export interface ResolvedToolCall extends ToolCall {
  state: ToolState
}

export const isOutward = ({ name }: ToolCall) => OUTWARD_TOOLS.includes(name)

const callsByMessage = new WeakMap<ChatMessage, ToolCall[]>()

/** Returns the calls of a message from the most complete of the three forms in which it may hold them. */
export function extractToolCalls(message: ChatMessage): ToolCall[] {
  let calls = callsByMessage.get(message)
  if (!calls) {
    calls = chooseSource(message).flatMap((element, index) =>
      isRecord(element) ? toCall(element, index) : [],
    )
    callsByMessage.set(message, calls)
  }
  return calls
}

function chooseSource({ tool_calls, additional_kwargs, tool_call_chunks }: ChatMessage): unknown[] {
  const chunks = asList(tool_call_chunks)
    .filter(isRecord)
    .filter(
      ({ index }, position, all) =>
        typeof index !== 'number' || index < 0 || all.findIndex(chunk => chunk.index === index) === position,
    )
  const complete = [asList(tool_calls), asList(additional_kwargs?.tool_calls)]
  return complete.find(list => list.length > 0 && list.length >= chunks.length) ?? chunks
}

function toCall(element: Record<string, unknown>, position: number): ToolCall {
  const id = asText(element.id) || `tc-${position}`
  return isRecord(element.function)
    ? { id, name: asText(element.function.name), args: parseArguments(element.function.arguments) }
    : { id, name: asText(element.name), args: element.args ?? {} }
}

const statesByStatus: Record<ToolCallRecord['status'], ToolState> = {
  running: 'running',
  finished: 'completed',
  error: 'error',
}

/** Gives a call its state from what the stream reported, or else from its result in the conversation. */
export function resolveToolCall(
  call: ToolCall,
  {
    record,
    result,
    isRunInFlight,
  }: { record?: ToolCallRecord; result?: ChatMessage; isRunInFlight: boolean },
): ResolvedToolCall {
  const args = Object.keys(Object(call.args)).length > 0 ? call.args : (record?.args ?? call.args)
  if (result?.status === 'error') return { ...call, args, state: 'error' }
  if (record) return { ...call, args, state: statesByStatus[record.status] }
  return { ...call, args, state: result ? 'completed' : isRunInFlight ? 'running' : 'stopped' }
}

export const argumentOf = ({ args }: ToolCall, name: string): unknown =>
  isRecord(args) ? args[name] : undefined

export const getFilePath = (call: ToolCall) =>
  ['path', 'file_path', 'target_file', 'TargetFile']
    .map(name => argumentOf(call, name))
    .find(value => typeof value === 'string')

export const extractSkillName = (path: string) =>
  /\/skills\/([^/]+)\/SKILL\.md$/i.exec(path.replaceAll('\\', '/'))?.[1]
