import type { BaseChatModel } from '@langchain/core/language_models/chat_models'
import { HumanMessage, SystemMessage } from '@langchain/core/messages'
import { extractTitle, MAX_TITLE_LENGTH } from '../../common/conversation-title'
import { decodePath } from '../../common/decode-path'
import { errorMessage } from '../../common/error-message'
import { sliceText } from '../../common/slice-text'
import { untilAborted } from '../../common/until-aborted'
import { log } from '../log'

const TIMEOUT_MS = 10_000
const MAX_CONTENT_LENGTH = 200

const TITLE_SYSTEM_PROMPT =
  '你是一位擅长概括对话标题的助手，请用简短、准确的中文标题点明用户第一条消息的意图。'

const titleRequest = (content: string) => `请为下面的消息拟一个中文对话标题。要求：
- 不超过 10 个字
- 只输出标题本身，不要解释，不要引号，不要换行
- 消息提到附件时，结合附件名称和正文来理解

用户消息：
${content}`

const preprocessContent = (content: string) => {
  const text = content.replace(
    /<attachment\s+path="([^"]*)"[^>]*>[\s\S]*?<\/attachment>/gi,
    (_, path) => `（附件：${decodePath(path)}）`,
  )
  return sliceText(text, 0, MAX_CONTENT_LENGTH)
}

/** Names a conversation after its first message. Falls back to the message's own words when the model fails. */
export async function generateTitleByLLM(content: string, model: BaseChatModel): Promise<string> {
  try {
    const signal = AbortSignal.timeout(TIMEOUT_MS)
    const messages = [
      new SystemMessage(TITLE_SYSTEM_PROMPT),
      new HumanMessage(titleRequest(preprocessContent(content))),
    ]
    const reply = await untilAborted(model.invoke(messages, { signal }), signal)
    const [firstLine] = reply.text.trim().split(/[\r\n]/)
    return sliceText(firstLine.replace(/^["']+|["']+$/g, ''), 0, MAX_TITLE_LENGTH) || extractTitle(content)
  } catch (error) {
    log.warn('[TitleGenerator] LLM 标题生成失败，降级到 extractTitle:', errorMessage(error))
    return extractTitle(content)
  }
}
