// Fake provider servers. Each uses its provider's request format and requires its search option.

import { json as readJson } from 'node:stream/consumers'
import type { AiPlatformCode } from '../../common/ai-platforms'
import { startPlatform } from '../testing'
import { findProvider } from './providers'

export const PROVIDER_KEY = 'sk-provider-secret-key'
export const CITED = [
  { url: 'https://b.example/2', title: '台灯横评' },
  { url: 'https://a.example/1', title: '护眼标准' },
]

interface StandInAnswer {
  text?: string
  ending?: 'finished' | 'cut_off' | 'filtered' | 'searching'
  /** Refuses with this status instead. */
  status?: number
  message?: string
}

interface Form {
  searchPath: string
  isSearching(body: any): unknown
  question(body: any): string
  reply(answer: Required<Pick<StandInAnswer, 'text' | 'ending'>>, body: any): object
}

const PREAMBLE = '我来搜索一下。'
const finishReasons = {
  finished: 'stop',
  cut_off: 'length',
  filtered: 'content_filter',
  searching: 'tool_calls',
}
const stopReasons = {
  finished: 'end_turn',
  cut_off: 'max_tokens',
  filtered: 'refusal',
  searching: 'pause_turn',
}
const kimiSearch = { id: 'search:0', function: { name: '$web_search', arguments: '{"search_id":"7"}' } }

const firstMessage = (body: any) => body.messages[0].content
const completion = (content: string, finish_reason: string, fields = {}) => ({
  choices: [{ message: { role: 'assistant', content, ...fields }, finish_reason }],
})

const forms: Record<AiPlatformCode, Form> = {
  deepseek: {
    searchPath: '/anthropic/v1/messages',
    isSearching: body => body.max_tokens && body.tools?.[0].type === 'web_search_20250305',
    question: firstMessage,
    reply: ({ text, ending }, { thinking }) => ({
      content: [
        { type: 'text', text: PREAMBLE },
        { type: 'server_tool_use', name: 'web_search', input: {} },
        { type: 'web_search_tool_result', content: CITED },
        { type: 'text', text: text.slice(0, 2) },
        { type: 'text', text: text.slice(2) },
      ],
      // The model thinks by default, which uses up the tokens that are allowed.
      stop_reason: stopReasons[thinking?.type === 'disabled' ? ending : 'cut_off'],
    }),
  },
  wenxin: {
    searchPath: '/v2/chat/completions',
    isSearching: body => body.web_search?.enable,
    question: firstMessage,
    reply: ({ text, ending }, body) => ({
      ...completion(text, ending === 'finished' ? 'normal' : finishReasons[ending]),
      search_results: body.web_search.enable_trace ? CITED : undefined,
    }),
  },
  qwen: {
    searchPath: '/api/v1/services/aigc/text-generation/generation',
    isSearching: body => body.parameters?.enable_search && body.parameters.result_format === 'message',
    question: body => firstMessage(body.input),
    reply: ({ text, ending }, { parameters }) => ({
      output: {
        ...completion(text, finishReasons[ending]),
        search_info: { search_results: parameters.search_options?.enable_source ? CITED : [] },
      },
    }),
  },
  doubao: {
    searchPath: '/api/v3/responses',
    isSearching: body => body.tools?.[0].type === 'web_search',
    question: body => body.input[0].content,
    reply: ({ text, ending }) => {
      const annotations = CITED.map(source => ({ type: 'url_citation', ...source }))
      const reason = ending === 'filtered' ? 'content_filter' : 'max_output_tokens'
      const output = [
        { type: 'reasoning', summary: [] },
        { type: 'message', content: [{ type: 'output_text', text: PREAMBLE }] },
        { type: 'web_search_call', status: 'completed' },
        { type: 'message', content: [{ type: 'output_text', text, annotations }] },
      ]
      if (ending === 'searching') return { status: 'completed', output: output.slice(0, -1) }
      if (ending === 'finished') return { status: 'completed', output }
      return { status: 'incomplete', incomplete_details: { reason }, output }
    },
  },
  kimi: {
    searchPath: '/v1/chat/completions',
    isSearching: body =>
      body.tools?.[0].function.name === '$web_search' && body.thinking?.type === 'disabled',
    question: firstMessage,
    reply: ({ text, ending }, { messages }) => {
      const { role, tool_call_id, content } = messages.at(-1)
      const isResult = role === 'tool' && tool_call_id === kimiSearch.id
      const hasSearched = isResult && content === kimiSearch.function.arguments
      return hasSearched && messages.at(-2).tool_calls && ending !== 'searching'
        ? completion(text, finishReasons[ending])
        : completion(PREAMBLE, 'tool_calls', { tool_calls: [kimiSearch] })
    },
  },
  yuanbao: {
    searchPath: '/v1/chat/completions',
    // This provider has no documented search switch.
    isSearching: () => true,
    question: firstMessage,
    reply: ({ text, ending }) => completion(text, finishReasons[ending]),
  },
}

/** Starts a provider's stand-in for one test. Without search it serves only the short request that checks a key. */
export async function startProvider(
  code: AiPlatformCode,
  answer: (question: string) => StandInAnswer | Promise<StandInAnswer> = () => ({}),
) {
  const form = forms[code]
  const basePath = new URL(findProvider(code)!.url).pathname.replace(/\/$/, '')
  const bodies: any[] = []
  const address = await startPlatform(async (request, response) => {
    const body: any = await readJson(request)
    bodies.push(body)
    const send = (status: number, reply: object) =>
      void response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(reply))
    const refuse = (status: number, message: string) => send(status, { error: { message } })

    const key = request.url?.startsWith('/anthropic')
      ? request.headers['x-api-key']
      : request.headers.authorization?.replace('Bearer ', '')
    if (key !== PROVIDER_KEY) return refuse(401, `Invalid key ${key}`)
    if (findProvider(code)!.retired?.includes(body.model)) return refuse(400, 'This model is retired')
    if (request.url === `${basePath}/chat/completions` && body.max_tokens < 100)
      return send(200, completion('你好', 'length'))
    if (request.url !== form.searchPath || !form.isSearching(body)) return refuse(400, 'Search is not on')

    const question = form.question(body)
    const { status, message, text = `答：${question}`, ending = 'finished' } = await answer(question)
    if (status) return refuse(status, message ?? `No entry for ${key}`)
    send(200, form.reply({ text, ending }, body))
  })
  const url = new URL(address).origin + basePath
  const name = code.toUpperCase()
  return { url, bodies, settings: { [`${name}_URL`]: url, [`${name}_KEY`]: PROVIDER_KEY } }
}
