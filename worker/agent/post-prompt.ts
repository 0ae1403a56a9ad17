import { SystemMessage } from '@langchain/core/messages'
import { format } from 'date-fns/format'
import { createMiddleware } from 'langchain'

const postPrompt = () => `你必须始终用中文回复用户。\n\n当前系统日期：${format(new Date(), 'yyyy-MM-dd')}。`

const appendPostPrompt = ({ content }: SystemMessage, text: string) =>
  new SystemMessage({
    content: typeof content === 'string' ? `${content}\n\n${text}` : [...content, { type: 'text', text }],
  })

/** Ends the system message with the language and the date. A run that passes midnight sees the new date. */
export const createPostPromptMiddleware = () =>
  createMiddleware({
    name: 'PostPromptMiddleware',
    wrapModelCall: (request, handler) =>
      handler({ ...request, systemMessage: appendPostPrompt(request.systemMessage, postPrompt()) }),
  })
