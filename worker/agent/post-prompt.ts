import { format } from 'date-fns/format'
import { zhCN } from 'date-fns/locale/zh-CN'
import { createMiddleware } from 'langchain'

const postPrompt = () =>
  `\n\n你必须始终用中文回复用户。\n\n当前系统日期：${format(new Date(), 'yyyy-MM-dd（EEEE）', { locale: zhCN })}。`

/** Ends the system message with the language and the date. A run that passes midnight sees the new date. */
export const createPostPromptMiddleware = () =>
  createMiddleware({
    name: 'PostPromptMiddleware',
    wrapModelCall: (request, handler) =>
      handler({ ...request, systemMessage: request.systemMessage.concat(postPrompt()) }),
  })
