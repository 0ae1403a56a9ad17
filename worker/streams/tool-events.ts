import { BaseMessage } from '@langchain/core/messages'
import { isCommand } from '@langchain/langgraph'
import { fieldsOf, textOrUndefined } from '../../common/unknown-values'
import { unwrapRunError } from '../runs/run-error'
import { toWire } from './to-wire'

/** The names by which the window's stream layer knows the runtime's events. */
const EVENT_NAMES: Record<string, string> = {
  on_tool_start: 'tool-started',
  on_tool_end: 'tool-finished',
  on_tool_error: 'tool-error',
}

/** A tool that also changes the state, such as "task", returns a command that contains its reply. */
function resultOf(output: unknown) {
  if (!isCommand(output)) return toWire(output)
  const messages: unknown[] = fieldsOf(output.update).messages ?? []
  const reply = messages.findLast(message => BaseMessage.isInstance(message) && message.type === 'tool')
  return fieldsOf(toWire(reply)).content
}

export function toToolEvent(runtimeEvent: unknown, namespace: string[]) {
  const { event, name, toolCallId, tool_call_id, input, inputs, output, outputs, data, error } =
    fieldsOf(runtimeEvent)
  const scope = namespace.find(segment => segment.startsWith('tools:'))?.slice('tools:'.length)
  const callId = (textOrUndefined(toolCallId) ?? textOrUndefined(tool_call_id) ?? scope) || undefined
  return {
    event: EVENT_NAMES[event] ?? event,
    name,
    tool_name: name,
    toolCallId: callId,
    tool_call_id: callId,
    input: toWire(input ?? inputs),
    output: resultOf(output ?? outputs),
    data: toWire(data),
    ...(error !== undefined && { error: toWire(error), message: unwrapRunError(error).message }),
  }
}
