// Each provider switches web search on in its own way and reports sources in its own place.

import { z } from 'zod'
import { type Completion, complete } from './chat-completion'
import { citedSources, type Source, sourcesOfCompletion } from './cited-sources'
import { type Endpoint, postAndRead } from './model-request'
import type { Sender } from './request-queue'

export interface SearchReply {
  text: string
  sources: Source[]
  /** Why the model stopped, in the provider's own term. */
  finishReason?: string | null
}

export type SearchAdapter = (endpoint: Endpoint, query: string, sender: Sender) => Promise<SearchReply>

const question = (content: unknown) => [{ role: 'user', content }]

/** Merges nested records, so that the user's options add to a search switch instead of replacing it. */
function merge(base: Record<string, unknown>, options: Record<string, unknown>): Record<string, unknown> {
  const isRecord = (value: unknown): value is Record<string, unknown> => value?.constructor === Object
  const merged = { ...base, ...options }
  for (const [name, value] of Object.entries(base))
    if (isRecord(value) && isRecord(options[name])) merged[name] = merge(value, options[name])
  return merged
}

const withDefaults = (endpoint: Endpoint, defaults: Record<string, unknown>): Endpoint => ({
  ...endpoint,
  options: merge(defaults, endpoint.options),
})

/** Text that comes before the last search only announces the search. */
const afterLastSearch = <T extends { type: string }>(items: T[]) =>
  items.slice(items.findLastIndex(({ type }) => /web_search|tool_use/.test(type)) + 1)

function readCompletion(completion: Completion): SearchReply {
  const [{ message, finish_reason, flag }] = completion.choices
  // ERNIE marks a withheld answer with a flag of 2 or more.
  const isFiltered = message.refusal || Number(flag) >= 2
  return {
    text: message.content ?? '',
    sources: sourcesOfCompletion(completion),
    finishReason: isFiltered ? 'content_filter' : message.tool_calls?.length ? 'tool_calls' : finish_reason,
  }
}

export const askPlainChat: SearchAdapter = async (endpoint, query, sender) =>
  readCompletion(await complete(endpoint, question(query), sender))

export const searchErnie: SearchAdapter = (endpoint, query, sender) =>
  askPlainChat(withDefaults(endpoint, { web_search: { enable: true, enable_trace: true } }), query, sender)

const KIMI_MAX_ROUNDS = 5

/** Kimi runs the search itself, but only after its tool call has been sent back as the call's result. */
export const searchKimi: SearchAdapter = async (endpoint, query, sender) => {
  const searching = withDefaults(endpoint, {
    tools: [{ type: 'builtin_function', function: { name: '$web_search' } }],
    ...(endpoint.model.startsWith('kimi-k2') && { thinking: { type: 'disabled' } }),
  })
  const messages: object[] = question(query)
  for (let round = 1; ; round++) {
    const completion = await complete(searching, messages, sender)
    const [{ message }] = completion.choices
    if (!message.tool_calls?.length || round === KIMI_MAX_ROUNDS) return readCompletion(completion)
    messages.push(message)
    for (const { id, function: call } of message.tool_calls)
      messages.push({ role: 'tool', tool_call_id: id, name: call.name, content: call.arguments })
  }
}

const deepSeekSchema = z.object({
  content: z.array(
    z.object({ type: z.string(), text: z.string().nullish(), content: z.unknown().optional() }),
  ),
  stop_reason: z.string().nullish(),
})

/** DeepSeek searches only through its Anthropic-compatible interface. */
export const searchDeepSeek: SearchAdapter = async ({ url, model, key, options }, query, sender) => {
  const defaults = {
    max_tokens: 8192,
    // Thinking counts towards the limit, which would cut the answer off.
    thinking: { type: 'disabled' },
    tools: [{ type: 'web_search_20250305', name: 'web_search' }],
  }
  const { content, stop_reason } = await postAndRead(
    {
      address: `${url.replace(/\/v1$/, '')}/anthropic/v1/messages`,
      key,
      headers: { 'x-api-key': key, 'anthropic-version': '2023-06-01' },
      body: { ...merge(defaults, options), model, messages: question(query), stream: false },
      sender,
    },
    deepSeekSchema,
  )
  const texts = afterLastSearch(content).filter(({ type }) => type === 'text')
  const results = content.filter(({ type }) => type === 'web_search_tool_result')
  return {
    text: texts.map(({ text }) => text).join(''),
    sources: citedSources(results.flatMap(result => result.content)),
    finishReason: stop_reason,
  }
}

const textPartsSchema = z
  .array(z.object({ text: z.string().nullish() }))
  .transform(parts => parts.map(({ text }) => text).join(''))

const qwenSchema = z.object({
  output: z.object({
    choices: z
      .array(
        z.object({
          message: z.object({ content: z.union([z.string(), textPartsSchema]).nullish() }),
          finish_reason: z.string().nullish(),
        }),
      )
      .min(1),
    search_info: z.object({ search_results: z.array(z.unknown()).nullish() }).nullish(),
  }),
})

/** Qwen's OpenAI-compatible interface returns no sources, so the search uses its native one. */
export const searchQwen: SearchAdapter = async ({ url, model, key, options }, query, sender) => {
  const origin = url.replace(/(\/compatible-mode|\/api)?\/v1$/, '')
  const defaults = {
    result_format: 'message',
    enable_search: true,
    search_options: { enable_source: true, forced_search: true },
  }
  const ask = (kind: 'text' | 'multimodal', content: unknown) =>
    postAndRead(
      {
        address: `${origin}/api/v1/services/aigc/${kind}-generation/generation`,
        key,
        body: { model, input: { messages: question(content) }, parameters: merge(defaults, options) },
        sender,
      },
      qwenSchema,
    )
  const { output } = await ask('text', query).catch(refusal => {
    // Models that also see images, such as qwen3.6-plus, have an address of their own.
    if (!/url error/i.test(refusal.message)) throw refusal
    return ask('multimodal', [{ text: query }])
  })
  const [{ message, finish_reason }] = output.choices
  return {
    text: message.content ?? '',
    sources: citedSources(output.search_info?.search_results ?? []),
    finishReason: finish_reason,
  }
}

const doubaoPartSchema = z.object({
  type: z.string(),
  text: z.string().nullish(),
  annotations: z.array(z.unknown()).nullish(),
})
const doubaoSchema = z.object({
  output: z.array(z.object({ type: z.string(), content: z.array(doubaoPartSchema).nullish() })),
  status: z.string().nullish(),
  incomplete_details: z.object({ reason: z.string().nullish() }).nullish(),
})

/** Doubao searches through its Responses interface. A bot searches by its own plug-in, through plain chat. */
export const searchDoubao: SearchAdapter = async (endpoint, query, sender) => {
  const { url, model, key, options } = endpoint
  if (url.endsWith('/bots')) return askPlainChat(endpoint, query, sender)
  const { output, status, incomplete_details } = await postAndRead(
    {
      address: `${url}/responses`,
      key,
      headers: { Authorization: `Bearer ${key}`, 'ark-beta-web-search': 'true' },
      body: { tools: [{ type: 'web_search' }], ...options, model, input: question(query), stream: false },
      sender,
    },
    doubaoSchema,
  )
  const parts = afterLastSearch(output).flatMap(({ type, content }) => (type === 'message' && content) || [])
  const isRefusal = parts.some(({ type }) => type === 'refusal')
  return {
    text: parts.map(({ text }) => text).join(''),
    sources: citedSources(parts.flatMap(({ annotations }) => annotations ?? [])),
    finishReason: isRefusal ? 'refusal' : (incomplete_details?.reason ?? status),
  }
}
