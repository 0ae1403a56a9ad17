import { parseJson } from '../../../common/parse-json'
import { asText, isRecord } from '../../../common/unknown-values'
import type { ChatMessage } from '../message'
import type { SubagentEntry } from '../stream/thread-state'
import { extractTaskTitle } from '../titles'
import { argumentOf, type ToolCall } from './tool-calls'

export interface SubagentSection {
  id: string
  name: string
  /** "stopped" is a task whose run ended before the task did. */
  status: SubagentEntry['status'] | 'stopped'
  /** A short title of the task. */
  taskInput: string
  output: unknown
  error?: string
}

interface ContentBlock {
  type: string
  text: string
  reasoning: string
}

export const GENERAL_PURPOSE = 'general-purpose'

/** Describes the sub-agent of a "task" call. Returns nothing while nothing is known about it. */
export function buildSubagentSection(
  call: ToolCall,
  known: {
    entry?: SubagentEntry
    result?: ChatMessage
    /** The last output that was shown, for when the stream has lost it. */
    cachedOutput?: unknown
    isRunInFlight: boolean
  },
): SubagentSection | undefined {
  const { entry, result, cachedOutput, isRunInFlight } = known
  const resultOutput = displayableOutput(result?.content)
  const output = displayableOutput(entry?.output) ?? resultOutput ?? cachedOutput
  const description = asText(argumentOf(call, 'description'))
  if (!entry && output === undefined && !description) return

  const section = {
    id: call.id,
    name: entry?.name ?? (asText(argumentOf(call, 'subagent_type')) || GENERAL_PURPOSE),
    taskInput: extractTaskTitle(description) || extractTaskTitle(entry?.taskInput),
    output,
    // The result of a failed task holds the same words.
    error: output !== undefined && output === resultOutput ? undefined : entry?.error,
  }
  if (result?.status === 'error') return { ...section, status: 'error' }
  const inferred = result ? 'complete' : isRunInFlight ? 'running' : 'stopped'
  return { ...section, status: entry?.status ?? inferred }
}

/** Returns the content inside a message, also a serialised one. Other values pass unchanged. */
function unwrapMessage(value: unknown): unknown {
  if (!isRecord(value)) return value
  if (value.lc === 1 && value.type === 'constructor' && isRecord(value.kwargs))
    return unwrapMessage(value.kwargs.content ?? value.content)
  return 'content' in value && !('text' in value) ? unwrapMessage(value.content) : value
}

/** Returns undefined for an output that has nothing to show. */
export function displayableOutput(value: unknown): unknown {
  const output = unwrapMessage(value) ?? ''
  const isEmpty =
    typeof output === 'string' ? !output.trim() : isRecord(output) && !Object.keys(output).length
  return isEmpty ? undefined : output
}

export function parseContentBlocks(value: unknown): ContentBlock[] {
  const output = unwrapMessage(value) ?? []
  const list = typeof output === 'string' ? parseJson(output) : output
  return (Array.isArray(list) ? list : [output]).map(normalizeBlock)
}

const normalizeBlock = (block: unknown): ContentBlock =>
  isRecord(block)
    ? {
        type: asText(block.type) || 'text',
        text: valueToString(block.text),
        reasoning: valueToString(block.reasoning),
      }
    : { type: 'text', text: valueToString(block), reasoning: '' }

const valueToString = (value: unknown) =>
  isRecord(value) ? JSON.stringify(value, null, 2) : String(value ?? '')
