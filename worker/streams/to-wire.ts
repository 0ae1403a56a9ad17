import { BaseMessage } from '@langchain/core/messages'
import { REMOVE_ALL_MESSAGES } from '@langchain/langgraph'
import { fieldsOf, isRecord } from '../../common/unknown-values'

/** No screen shows the images of tool results, and every step of a run would send them again. */
const withoutMedia = (content: unknown) =>
  Array.isArray(content) ? content.filter(block => fieldsOf(block).type === 'text') : content

function flattenMessage(message: BaseMessage) {
  const { id, type, content, name, status, tool_call_id, tool_calls, invalid_tool_calls, response_metadata } =
    fieldsOf(message)
  // The client keeps a second, unparsed copy of the tool calls, which would double their size.
  const { tool_calls: _unparsed, ...additional_kwargs } = message.additional_kwargs
  const { finish_reason, failure } = fieldsOf(response_metadata)
  return {
    // The agent library may give this one to a message without an id, and deleting that message would delete all.
    id: id === REMOVE_ALL_MESSAGES ? undefined : id,
    type,
    content: type === 'tool' ? withoutMedia(content) : content,
    name,
    status,
    tool_call_id,
    tool_calls,
    invalid_tool_calls,
    additional_kwargs,
    finish_reason,
    failure,
  }
}

/**
 * Returns the value in the form that the window reads. Left to itself, a message would be written as the
 * library's constructor record and an error as an empty record.
 */
export function toWire(value: unknown): unknown {
  if (!isRecord(value)) return value
  if (BaseMessage.isInstance(value)) return flattenMessage(value)
  if (Array.isArray(value)) return value.map(toWire)
  if (value instanceof Error) return { name: value.name, message: value.message }
  if (value instanceof Date) return value.toISOString()
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, toWire(field)]))
}
