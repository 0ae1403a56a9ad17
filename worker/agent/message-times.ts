import { AIMessage } from '@langchain/core/messages'
import { createMiddleware } from 'langchain'

/** Stores with each answer the time at which it began, so that the window can show it after a restart. */
export const createMessageTimeMiddleware = () =>
  createMiddleware({
    name: 'MessageTimeMiddleware',
    wrapModelCall: async (request, handler) => {
      const timestamp = Date.now()
      const answer = await handler(request)
      if (AIMessage.isInstance(answer)) answer.additional_kwargs.timestamp ??= timestamp
      return answer
    },
  })
