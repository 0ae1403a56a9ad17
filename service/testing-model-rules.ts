// What strict OpenAI-compatible servers refuse, as enforced by the scripted model.

export interface ModelMessage {
  role: string
  content?: string | { type: string; text?: string; image_url?: { url: string } }[] | null
  reasoning_content?: string
  tool_calls?: { id: string; type: string; function: { name: string; arguments: string } }[]
  tool_call_id?: string
}

export interface ModelRequestBody {
  model: string
  messages: ModelMessage[]
  tools?: { type: string; function: { name: string; description?: string; parameters?: unknown } }[]
  stream?: boolean
  [field: string]: unknown
}

/** Demands that only some servers make. */
export interface ModelDemands {
  refusesTemperature?: boolean
  /** Wants `reasoning_content` back on every assistant message that called tools. */
  needsReasoning?: boolean
  /** Accepts images in user messages. Without this, every image is refused. */
  seesImages?: boolean
}

const KNOWN_FIELDS = new Set(
  `model messages stream stream_options tools tool_choice parallel_tool_calls temperature top_p n stop
  max_tokens max_completion_tokens frequency_penalty presence_penalty response_format thinking
  enable_thinking`.split(/\s+/),
)

/** Returns the reason why a strict server would refuse the request, if there is one. */
export function strictRefusal(body: ModelRequestBody, demands: ModelDemands): string | undefined {
  const unknownField = Object.keys(body).find(field => !KNOWN_FIELDS.has(field))
  if (unknownField) return `Unknown field: ${unknownField}`
  if (demands.refusesTemperature && 'temperature' in body) return 'This model does not accept a temperature'

  const openCalls = new Set<string | undefined>()
  for (const [index, message] of body.messages.entries()) {
    const { role, content, tool_calls: calls = [] } = message
    if (role === 'system' && index > 0) return 'A system message must be the first message'
    if (role === 'tool' && !openCalls.delete(message.tool_call_id)) return 'A tool message has no tool call'
    if (role !== 'tool' && openCalls.size) return 'A tool call has no tool message'
    if (role === 'tool' && !content?.length) return 'A tool message is empty'
    const hasImage = Array.isArray(content) && content.some(part => part.type !== 'text')
    if (hasImage && !(demands.seesImages && role === 'user')) return `A ${role} message can only hold text`
    if (demands.needsReasoning && calls.length && message.reasoning_content === undefined)
      return 'The reasoning_content of a tool call must be sent back'
    for (const { id } of calls) openCalls.add(id)
  }
  if (openCalls.size) return 'A tool call has no tool message'
}
