import { AIMessage, ToolMessage } from '@langchain/core/messages'
import { createMiddleware, ToolInvocationError } from 'langchain'
import { BROKEN_OFF, CUT_OFF } from '../../common/finish-reasons'
import { withoutNulls } from '../../common/unknown-values'

const ARGUMENTS_CUT_OFF =
  '输出达到了长度上限，这次调用的参数不完整，因此没有执行。请把内容分成几次较短的调用。'
const CONNECTION_LOST = '连接中断了，这次调用可能不完整，因此没有执行。请重新调用。'
const NOT_JSON = '这次调用的参数不是有效的 JSON 对象，因此没有执行。请按工具的参数格式重新调用。'

/**
 * The client sets aside calls whose arguments it cannot parse, and an answer without calls ends the run. The library
 * also ends it after two to-do lists in one answer. Each list replaces the one before, so only the last is kept.
 */
function withUsableCalls(answer: AIMessage): AIMessage {
  const { id, name, content, additional_kwargs, response_metadata, usage_metadata } = answer
  const { tool_calls = [], invalid_tool_calls = [] } = answer
  const unparsed = invalid_tool_calls.flatMap(({ id, name }) => (id && name ? { id, name, args: {} } : []))
  const calls = [...tool_calls, ...unparsed]
  const lastList = calls.findLast(isTodoList)
  const usable = calls.filter(call => !isTodoList(call) || call === lastList)
  if (!unparsed.length && usable.length === calls.length) return answer
  // A streamed message would derive its calls from the raw pieces again, so a plain one takes its place.
  return new AIMessage({
    id,
    name,
    content,
    additional_kwargs,
    response_metadata,
    usage_metadata,
    invalid_tool_calls,
    tool_calls: usable,
  })
}

const saysNothing = ({ text, tool_calls = [], invalid_tool_calls = [] }: AIMessage) =>
  !text.trim() && tool_calls.length + invalid_tool_calls.length === 0

const isTodoList = ({ name }: { name: string }) => name === 'write_todos'

function findFault(answer: AIMessage | undefined, callId: string): string | undefined {
  const finishReason = String(answer?.response_metadata.finish_reason)
  if (finishReason === BROKEN_OFF) return CONNECTION_LOST
  const isUnparsed = answer?.invalid_tool_calls?.some(({ id }) => id === callId)
  // The client completes arguments that end too early, so half an article would be saved as a whole one.
  const json = answer?.additional_kwargs.tool_calls
    ?.find(({ id }) => id === callId)
    ?.function.arguments?.trim()
  if (!isUnparsed && (!json || json.endsWith('}'))) return
  return CUT_OFF.includes(finishReason) ? ARGUMENTS_CUT_OFF : NOT_JSON
}

/** Tells the model what is wrong with a tool call, so that it can correct the call. */
export const createFaultyToolCallMiddleware = () =>
  createMiddleware({
    name: 'FaultyToolCallMiddleware',
    wrapModelCall: async (request, handler) => {
      let answer = await handler(request)
      // Models sometimes only think, or send nothing at all, which would end the run in the middle of its work.
      if (AIMessage.isInstance(answer) && saysNothing(answer)) answer = await handler(request)
      return AIMessage.isInstance(answer) ? withUsableCalls(answer) : answer
    },
    wrapToolCall: async (request, handler) => {
      const { id = '', name, args } = request.toolCall
      const refuse = (reason: string) =>
        new ToolMessage({ tool_call_id: id, name, status: 'error', content: `Error: ${reason}` })

      const fault = findFault(request.state.messages.findLast(AIMessage.isInstance), id)
      if (fault) return refuse(fault)
      try {
        return await handler({ ...request, toolCall: { ...request.toolCall, args: withoutNulls(args) } })
      } catch (error) {
        if (ToolInvocationError.isInstance(error)) return refuse(error.toolError.message)
        throw error
      }
    },
  })
