import { AIMessage, ToolMessage } from '@langchain/core/messages'
import { createMiddleware, ToolInvocationError } from 'langchain'

const CUT_OFF = '输出达到了长度上限，这次调用的参数不完整，因此没有执行。请把内容分成几次较短的调用。'

/** The client completes arguments that end too early, so half an article would be saved as a whole one. */
function isCutOff(reply: AIMessage | undefined, callId: string): boolean {
  const json = reply?.additional_kwargs.tool_calls
    ?.find(({ id }) => id === callId)
    ?.function.arguments?.trim()
  return !!json && !json.endsWith('}')
}

/** Tells the model what is wrong with a tool call, so that it can correct the call. */
export const createFaultyToolCallMiddleware = () =>
  createMiddleware({
    name: 'FaultyToolCallMiddleware',
    wrapToolCall: async (request, handler) => {
      const { id = '', name } = request.toolCall
      const refuse = (reason: string) =>
        new ToolMessage({ tool_call_id: id, name, status: 'error', content: `Error: ${reason}` })

      if (isCutOff(request.state.messages.findLast(AIMessage.isInstance), id)) return refuse(CUT_OFF)
      try {
        return await handler(request)
      } catch (error) {
        if (ToolInvocationError.isInstance(error)) return refuse(error.toolError.message)
        throw error
      }
    },
  })
