import { AIMessage, type BaseMessage, HumanMessage, ToolMessage } from '@langchain/core/messages'
import { Command } from '@langchain/langgraph'
import { createMiddleware } from 'langchain'
import { FORBIDDEN_CONTENT } from '../../common/finish-reasons'
import { fieldsOf } from '../../common/unknown-values'
import { isContentRefused } from '../runs/run-error'
import { REFUSED_RESULT } from './library-texts'

/** Leaves out the questions that the provider's moderation has refused, because it would refuse every later one with them. */
export const withoutRefusedQuestions = (messages: BaseMessage[]) =>
  messages.filter((message, index) => !(HumanMessage.isInstance(message) && isRefusal(messages[index + 1])))

const isRefusal = (answer?: BaseMessage) =>
  FORBIDDEN_CONTENT.test(fieldsOf(answer?.response_metadata).failure)

/**
 * Moderation often refuses the text of a web page or a search result. The run then goes on without the results that the
 * model has not seen yet.
 */
export const createRefusedResultMiddleware = () =>
  createMiddleware({
    name: 'RefusedResultMiddleware',
    wrapModelCall: async (request, handler) => {
      try {
        return await handler(request)
      } catch (error) {
        const lastAnswer = request.messages.findLastIndex(AIMessage.isInstance)
        const isNewResult = (message: BaseMessage, index: number): message is ToolMessage =>
          index > lastAnswer && ToolMessage.isInstance(message)
        if (!isContentRefused(error) || !request.messages.some(isNewResult)) throw error
        const messages = request.messages.map((message, index) =>
          isNewResult(message, index) ? withoutContent(message) : message,
        )
        await handler({ ...request, messages })
        return new Command({ update: { messages: messages.filter(isNewResult) } })
      }
    },
  })

const withoutContent = ({ id, name, tool_call_id, status }: ToolMessage) =>
  new ToolMessage({ id, name, tool_call_id, status, content: REFUSED_RESULT })
