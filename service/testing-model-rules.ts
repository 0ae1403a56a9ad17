// What the providers refuse, as enforced by the scripted model. The rules come from their documentation and from
// reports of live calls, and are kept apart from the service's own table so that each checks the other.

import type { AiPlatformCode } from '../common/ai-platforms'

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
  temperature?: number
  thinking?: { type: string }
  enable_thinking?: boolean
  response_format?: { type: string }
  [field: string]: unknown
}

export interface ModelDemands {
  /** Applies this provider's own rules. Without one, the rules are as strict as those of all providers together. */
  provider?: AiPlatformCode
  /** Accepts images in user messages. Without this, every image is refused. */
  seesImages?: boolean
}

interface ProviderRules {
  /** The field that switches thinking on and off. */
  thinkingSwitch?: 'thinking' | 'enable_thinking'
  thinksByDefault?: boolean
  /** What becomes of the reasoning of earlier answers once tools are offered. */
  reasoning: 'required' | 'optional' | 'unknown'
  /** An empty reasoning counts as a missing one. */
  needsWords?: boolean
  acceptsTemperature?(temperature: number): boolean
}

const RULES: Record<AiPlatformCode, ProviderRules> = {
  deepseek: { thinkingSwitch: 'thinking', thinksByDefault: true, reasoning: 'required' },
  wenxin: { reasoning: 'unknown', acceptsTemperature: temperature => temperature > 0 && temperature <= 1 },
  qwen: { thinkingSwitch: 'enable_thinking', reasoning: 'unknown' },
  doubao: { thinkingSwitch: 'thinking', thinksByDefault: true, reasoning: 'optional' },
  kimi: {
    thinkingSwitch: 'thinking',
    thinksByDefault: true,
    reasoning: 'required',
    needsWords: true,
    acceptsTemperature: () => false,
  },
  yuanbao: { thinkingSwitch: 'thinking', thinksByDefault: true, reasoning: 'required' },
}
const STRICTEST: ProviderRules = { thinksByDefault: true, reasoning: 'required' }

const KNOWN_FIELDS = new Set(
  `model messages stream stream_options tools tool_choice parallel_tool_calls temperature top_p n stop
  max_tokens max_completion_tokens frequency_penalty presence_penalty response_format`.split(/\s+/),
)

export function isThinking({ thinking, enable_thinking }: ModelRequestBody, { provider }: ModelDemands) {
  const { thinksByDefault = false } = provider ? RULES[provider] : STRICTEST
  return enable_thinking ?? (thinking ? thinking.type !== 'disabled' : thinksByDefault)
}

/** Returns the reason why a strict server would refuse the request, if there is one. */
export function strictRefusal(body: ModelRequestBody, demands: ModelDemands): string | undefined {
  const rules = demands.provider ? RULES[demands.provider] : STRICTEST
  const switches = demands.provider ? [rules.thinkingSwitch] : ['thinking', 'enable_thinking']
  const unknownField = Object.keys(body).find(
    field => !KNOWN_FIELDS.has(field) && !switches.includes(field as never),
  )
  if (unknownField) return `Unknown field: ${unknownField}`
  if (body.temperature !== undefined && rules.acceptsTemperature?.(body.temperature) === false)
    return `invalid temperature: ${body.temperature}`
  if (body.response_format?.type === 'json_object' && !/json/i.test(JSON.stringify(body.messages)))
    return "'messages' must contain the word 'json' in some form, to use 'response_format'"
  return messageFault(body.messages, demands) ?? toolFault(body) ?? reasoningFault(body, demands)
}

function messageFault(messages: ModelMessage[], { seesImages }: ModelDemands): string | undefined {
  const openCalls = new Set<string | undefined>()
  for (const [index, message] of messages.entries()) {
    const { role, content, tool_calls: calls = [] } = message
    if (role === 'system' && index > 0) return 'A system message must be the first message'
    if (role === 'tool' && !openCalls.delete(message.tool_call_id)) return 'A tool message has no tool call'
    if (role !== 'tool' && openCalls.size) return 'A tool call has no tool message'
    if (role !== 'tool' && role === messages[index - 1]?.role) return `Successive ${role} messages`
    if (!content?.length && !(calls.length && content !== '')) return `A ${role} message is empty`
    const hasImage = Array.isArray(content) && content.some(part => part.type !== 'text')
    if (hasImage && !(seesImages && role === 'user')) return `A ${role} message can only hold text`
    for (const { id } of calls) openCalls.add(id)
  }
  if (openCalls.size) return 'A tool call has no tool message'
}

/** Once a request offers tools, a thinking model wants the reasoning of every earlier answer back. */
export function reasoningFault(body: ModelRequestBody, demands: ModelDemands): string | undefined {
  const { reasoning, needsWords } = demands.provider ? RULES[demands.provider] : STRICTEST
  const answers = body.messages.filter(
    ({ role, content, tool_calls }) => role === 'assistant' && (content?.length || tool_calls?.length),
  )
  if (reasoning === 'unknown' && answers.some(answer => 'reasoning_content' in answer))
    return 'Unknown field: reasoning_content'
  if (reasoning !== 'required' || !body.tools?.length || !isThinking(body, demands)) return
  if (answers.some(({ reasoning_content: given }) => typeof given !== 'string' || (needsWords && !given)))
    return 'The `reasoning_content` in the thinking mode must be passed back to the API.'
}

function toolFault({ tools }: ModelRequestBody): string | undefined {
  if (tools?.length === 0) return 'The list of tools is empty'
  for (const { function: tool } of tools ?? []) {
    if (!/^[a-z][\w-]{0,63}$/i.test(tool.name)) return `Invalid function name: ${tool.name}`
    const parameters = tool.parameters as Schema | undefined
    const fault =
      parameters?.type === 'object' ? schemaFault(parameters, tool.name) : `${tool.name} takes no object`
    if (fault) return `tools.function.parameters is not a valid schema: ${fault}`
  }
}

type Schema = Record<string, any>

const SCHEMA_KEYWORDS = new Set(
  `type description enum properties required items additionalProperties anyOf default pattern
  minimum maximum minLength maxLength minItems maxItems`.split(/\s+/),
)
const TYPES = ['null', 'boolean', 'object', 'array', 'number', 'integer', 'string']

/** The rules that Kimi publishes for its validator at the strict level, in docs/walle.md of MoonshotAI/walle. */
function schemaFault(schema: Schema, path: string): string | undefined {
  const { type, anyOf, properties = {}, required = [], items, additionalProperties } = schema
  const keywords = Object.keys(schema)
  const unknown = keywords.find(keyword => !SCHEMA_KEYWORDS.has(keyword))
  if (unknown) return `${path}: unknown keyword ${unknown}`
  if (anyOf && keywords.some(keyword => !['anyOf', 'description'].includes(keyword)))
    return `${path}: when using anyOf, type should be defined in anyOf items instead of the parent schema`
  if (!anyOf && !TYPES.includes(type)) return `${path}: type must be one type`
  if ('default' in schema && typeof schema.default !== (type === 'integer' ? 'number' : type))
    return `${path}: default must match the type`
  if (required.some((name: string) => !(name in properties))) return `${path}: required names no property`
  const children = Object.entries<Schema>({ ...properties, ...(items && { '[]': items }), ...anyOf })
  if (typeof additionalProperties === 'object' && Object.keys(additionalProperties).length)
    children.push(['{}', additionalProperties])
  for (const [name, child] of children) {
    const fault = schemaFault(child, `${path}.${name}`)
    if (fault) return fault
  }
}
