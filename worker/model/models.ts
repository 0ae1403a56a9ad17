import { ContextOverflowError } from '@langchain/core/errors'
import { AIMessage, type AIMessageChunk, type BaseMessage, HumanMessage } from '@langchain/core/messages'
import { ChatOpenAI, ChatOpenAICompletions } from '@langchain/openai'
import { LLM_CONFIG } from '../../common/agent/llm-config'
import type { SendMessage } from '../../common/agent/messages'
import { FORBIDDEN_CONTENT } from '../../common/finish-reasons'
import { fieldsOf } from '../../common/unknown-values'
import { log } from '../log'
import { type AccessTokens, getFreshToken, requireToken } from './access-key'
import type { Acquire } from './limiter'
import { createModelFetch } from './model-fetch'
import { injectUsageContext, wrapErrorResponse } from './proxy-format'

interface Dependencies extends AccessTokens {
  acquireToken: Acquire
  sendMessage: SendMessage
}

/** In characters of JSON, which also count the pictures. */
const LONG_HISTORY = 50_000

/**
 * Each provider words its refusal of a history that is too long differently, and the client recognises only a few.
 * Any other refusal of a long history therefore counts as one: the agent repeats the request with a summary, since the
 * conversation could otherwise never continue.
 */
function isTooLong(messages: BaseMessage[], error: unknown) {
  const { status, code, message } = fieldsOf(error)
  if (['LLM_NOT_CONFIGURED', 'LLM_SETTINGS_INVALID'].includes(code) || FORBIDDEN_CONTENT.test(message))
    return false
  const isRefused = [400, 413, 422].includes(status)
  return isRefused && JSON.stringify(messages).length > LONG_HISTORY
}

const GO_ON =
  '（连接中断，上面的回答没有写完。请从断开的地方直接接着写，不要重复已经写出的内容，也不要解释。）'

/**
 * The model's client never removes its listener from the signal of a call, and Node.js keeps a combined signal in
 * memory for as long as it has a listener. Each call therefore gets a signal that is aborted when the call ends.
 * The client also leaves out of a streamed answer why the model stopped.
 */
class Completions extends ChatOpenAICompletions {
  /** When the connection is lost in the middle of the text, the model is asked to go on, and the answer grows. */
  override async *_streamResponseChunks(
    ...[messages, options, runManager]: Parameters<ChatOpenAICompletions['_streamResponseChunks']>
  ) {
    const ended = new AbortController()
    const signal = options.signal && AbortSignal.any([options.signal, ended.signal])
    let answer: AIMessage | undefined
    let hasCalls = false
    let isReasonKnown = false
    try {
      for (let attempt = 1; ; attempt++) {
        let hasBegun = false
        try {
          const sentMessages = answer?.text.trim() ? [...messages, answer, new HumanMessage(GO_ON)] : messages
          const callOptions = { ...options, signal, sentMessages }
          for await (const chunk of super._streamResponseChunks(sentMessages, callOptions, runManager)) {
            const message = chunk.message as AIMessageChunk
            const { finish_reason } = fieldsOf(chunk.generationInfo)
            // The client would join a repeated reason to the first one.
            if (finish_reason && !isReasonKnown) {
              message.response_metadata = { ...message.response_metadata, finish_reason }
              isReasonKnown = true
            }
            answer ??= new AIMessage({ id: message.id, content: '' })
            message.id = answer.id
            answer.content += message.text
            const { reasoning_content } = message.additional_kwargs
            if (typeof reasoning_content === 'string')
              answer.additional_kwargs.reasoning_content =
                (answer.additional_kwargs.reasoning_content ?? '') + reasoning_content
            hasCalls ||= Boolean(message.tool_call_chunks?.length)
            hasBegun = true
            yield chunk
          }
          return
        } catch (error) {
          if (!answer && isTooLong(messages, error)) throw ContextOverflowError.fromError(error as Error)
          options.signal?.throwIfAborted()
          // Only the end of the transmission is missing.
          if (isReasonKnown) return
          const mayGoOn = hasBegun && !hasCalls && !FORBIDDEN_CONTENT.test(fieldsOf(error).message)
          if (!mayGoOn || attempt >= LLM_CONFIG.MAX_RETRY_ATTEMPTS) throw error
          log.warn('[Agent Runtime] The answer broke off, asking the model to go on:', error)
        }
      }
    } finally {
      ended.abort()
    }
  }

  /** Adds the reasoning of earlier answers. The client receives it but doesn't send it back, as thinking models demand. */
  override completionWithRetry(request: any, { sentMessages = [], ...options }: any = {}): Promise<any> {
    const messages = request.messages.map((message: object, position: number) => {
      const { reasoning_content } = fieldsOf(sentMessages[position]?.additional_kwargs)
      return typeof reasoning_content === 'string' ? { ...message, reasoning_content } : message
    })
    return super.completionWithRetry({ ...request, messages }, options)
  }
}

/**
 * Creates the clients for the agent and for titles. Neither sets `streaming`: a streamed run streams anyway, and
 * with that option the client downloads a tokenizer from the internet to estimate its usage.
 */
export function createModels(dependencies: Dependencies) {
  const { acquireToken, requestTokenRefresh, getAccessToken, sendMessage } = dependencies
  const { MODEL_NAME, TITLE_MODEL_NAME, PROXY_URL, ENABLE_CODE_INTERPRETER } = LLM_CONFIG
  const modelFetch = createModelFetch({
    acquireToken,
    requestTokenRefresh,
    reportMetrics: payload => sendMessage({ type: 'RuntimeMetrics', payload }),
  })
  const settings = {
    model: MODEL_NAME,
    temperature: 0,
    maxRetries: 0,
    // The client's own limit of ten minutes would end the repetitions of `modelFetch`.
    timeout: 60 * 60_000,
    useResponsesApi: Boolean(ENABLE_CODE_INTERPRETER),
    apiKey: () => getFreshToken(dependencies),
    configuration: { baseURL: PROXY_URL, fetch: modelFetch },
  }
  const model = new ChatOpenAI({ ...settings, completions: new Completions(settings) })
  // The library calls this very object only to summarise a long history, which must not appear in the chat.
  // Answers come from copies that have the tools bound, and those are made from the settings above.
  model.tags = ['nostream']
  if (!TITLE_MODEL_NAME) return { model, titleModel: model }

  const titleModel = new ChatOpenAI({
    model: TITLE_MODEL_NAME,
    temperature: 0,
    apiKey: async () => requireToken(getAccessToken()),
    configuration: {
      baseURL: PROXY_URL,
      fetch: (url, options) => fetch(url, injectUsageContext(options)).then(wrapErrorResponse),
    },
  })
  return { model, titleModel }
}
