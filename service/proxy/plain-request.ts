// Rewrites the agent's requests into the plain form that strict servers accept.

import { z } from 'zod'
import type { ChatEndpoint } from '../providers/access'
import { toolCallSchema } from '../providers/chat-completion'
import { lacksReasoning, withoutReasoning } from '../providers/optional-fields'
import { plainTemperature } from '../providers/providers'
import { plainTool } from './plain-tools'

const partSchema = z.looseObject({ type: z.string(), text: z.string().optional() })
type Part = z.infer<typeof partSchema>

const messageSchema = z.object({
  role: z.string().transform(role => (role === 'developer' ? 'system' : role)),
  content: z.union([z.string(), z.array(partSchema)]).nullish(),
  reasoning_content: z.string().nullish(),
  tool_calls: z.array(toolCallSchema).nullish(),
  tool_call_id: z.string().optional(),
})
export type Message = z.infer<typeof messageSchema>

export const chatRequestSchema = z.looseObject({
  messages: z.array(messageSchema).min(1),
  tools: z.array(z.record(z.string(), z.unknown())).nullish(),
  temperature: z.number().nullish(),
  stream: z.boolean().nullish(),
  max_tokens: z.number().nullish(),
  max_completion_tokens: z.number().nullish(),
  velmora_run_id: z.string().nullish(),
  velmora_usage_source: z.string().nullish(),
  velmora_brand_id: z.string().nullish(),
})
export type ChatRequest = z.infer<typeof chatRequestSchema>

export interface PlainRequest {
  messages: Message[]
  [field: string]: unknown
}

/** Thinking would use up a limit of this size before the reply begins. */
const SMALL_MAX_TOKENS = 1024
const IMAGE_LEFT_OUT = '（这里有一张图片，当前模型无法查看图片）'
const IMAGE_MOVED = '（图片见随后的消息）'
const FILE_LEFT_OUT = '（这里有一个文件，当前模型无法读取）'

export function plainRequest(request: ChatRequest, endpoint: ChatEndpoint): PlainRequest {
  const { velmora_run_id, velmora_usage_source, velmora_brand_id, temperature, tools, ...fields } = request
  const { thinkingOff, reasoning } = endpoint.traits
  const maxTokens = request.max_tokens ?? request.max_completion_tokens ?? Infinity
  const isShort = maxTokens <= SMALL_MAX_TOKENS || velmora_usage_source === 'title_generation'
  const messages = withTakingTurns(
    withPlainContent(withResultsInOrder(withOneSystemMessage(request.messages)), endpoint),
  )
  // Answers of other models have no reasoning, and made-up reasoning leads to empty answers.
  const mustNotThink = reasoning === 'required' && Boolean(tools?.length) && lacksReasoning(messages)
  return {
    ...fields,
    ...(tools?.length && { tools: tools.map(plainTool) }),
    ...plainTemperature(temperature, endpoint.traits),
    ...endpoint.options,
    ...((isShort || mustNotThink) && thinkingOff),
    model: endpoint.model,
    stream: request.stream ?? false,
    messages: mustNotThink || reasoning === 'unwanted' ? messages.map(withoutReasoning) : messages,
  }
}

const partsOf = ({ content }: Message): Part[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? [])

const isImage = ({ type }: Part) => type === 'image_url'

export const textOf = (message: Message, imageText = IMAGE_LEFT_OUT) =>
  partsOf(message)
    .map(part => (isImage(part) ? imageText : (part.text ?? FILE_LEFT_OUT)))
    .join('\n')

/** The first system message keeps its text at the end, because its closing instructions must come last. */
function withOneSystemMessage(messages: Message[]): Message[] {
  const [first, ...later] = messages.filter(({ role }) => role === 'system').map(message => textOf(message))
  if (first === undefined) return messages
  const texts = [...new Set(later.filter(text => text !== first)), first]
  return [
    { role: 'system', content: texts.join('\n\n') },
    ...messages.filter(({ role }) => role !== 'system'),
  ]
}

/** Tools that ran side by side finish in any order, but some models see no ids and match results by their place. */
function withResultsInOrder(messages: Message[]): Message[] {
  let calls: string[] = []
  const ordered: Message[] = []
  for (const message of messages) {
    if (message.role !== 'tool') calls = message.tool_calls?.map(({ id }) => id) ?? []
    const place = calls.indexOf(message.tool_call_id ?? '')
    const isLater = ({ tool_call_id }: Message) => calls.indexOf(tool_call_id ?? '') > place
    const at = place < 0 ? -1 : ordered.findIndex(isLater)
    ordered.splice(at < 0 ? ordered.length : at, 0, message)
  }
  return ordered
}

/** Only user messages may hold images, and nothing may come between the tool messages of one turn. */
function withPlainContent(messages: Message[], { seesImages, traits }: ChatEndpoint): Message[] {
  const plain: Message[] = []
  const toolImages: Part[] = []
  for (const [index, message] of messages.entries()) {
    const { role, tool_calls, tool_call_id, reasoning_content } = message
    const reasoning = typeof reasoning_content === 'string' && {
      reasoning_content: reasoning_content || (traits.emptyReasoning ?? ''),
    }
    const images = seesImages ? partsOf(message).filter(isImage) : []
    if (role === 'tool') {
      const content = textOf(message, seesImages ? IMAGE_MOVED : IMAGE_LEFT_OUT) || '（没有输出）'
      plain.push({ role, tool_call_id, content })
      toolImages.push(...images)
      if (toolImages.length && messages[index + 1]?.role !== 'tool')
        plain.push({
          role: 'user',
          content: [{ type: 'text', text: '工具返回的图片：' }, ...toolImages.splice(0)],
        })
    } else if (role === 'user' && images.length) {
      plain.push({ role, content: [{ type: 'text', text: textOf(message, '（图片）') }, ...images] })
    } else if (tool_calls?.length) {
      plain.push({ role, content: textOf(message) || null, tool_calls, ...reasoning })
    } else {
      // A run that was stopped while the model was thinking leaves an empty message behind.
      const content = textOf(message)
      if (content) plain.push({ role, content, ...reasoning })
    }
  }
  return plain
}

/** Some servers refuse two questions in a row, which an answer that failed leaves behind, and two answers as well. */
function withTakingTurns(messages: Message[]): Message[] {
  const turns: Message[] = []
  for (const message of messages) {
    const last = turns.at(-1)
    if (!last || last.role !== message.role || last.role === 'tool' || last.tool_calls) {
      turns.push(message)
      continue
    }
    const parts = [last, message].flatMap(partsOf)
    const content = parts.some(isImage) ? parts : parts.map(({ text }) => text).join('\n\n')
    turns[turns.length - 1] = { ...last, ...message, content }
  }
  return turns
}
