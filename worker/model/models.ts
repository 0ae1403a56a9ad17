import { ContextOverflowError } from '@langchain/core/errors'
import type { BaseMessage } from '@langchain/core/messages'
import { ChatOpenAI, ChatOpenAICompletions } from '@langchain/openai'
import { countTokensApproximately } from 'langchain'
import { LLM_CONFIG } from '../../common/agent/llm-config'
import type { SendMessage } from '../../common/agent/messages'
import { fieldsOf } from '../../common/unknown-values'
import { type AccessTokens, getFreshToken, requireToken } from './access-key'
import type { Acquire } from './limiter'
import { createModelFetch } from './model-fetch'
import { injectUsageContext, wrapErrorResponse } from './proxy-format'

interface Dependencies extends AccessTokens {
  acquireToken: Acquire
  sendMessage: SendMessage
}

const LONG_HISTORY_TOKENS = 10_000
/** What the providers say of forbidden content, such as "Content Exists Risk". A request for a summary would hold it, too. */
const FORBIDDEN_CONTENT = /\brisk|inappropriate|sensitive|敏感|违规|不合规/i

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
  return isRefused && countTokensApproximately(messages) > LONG_HISTORY_TOKENS
}

/**
 * The model's client never removes its listener from the signal of a call, and Node.js keeps a combined signal in
 * memory for as long as it has a listener. Each call therefore gets a signal that is aborted when the call ends.
 * The client also leaves out of a streamed answer why the model stopped.
 */
class Completions extends ChatOpenAICompletions {
  override async *_streamResponseChunks(
    ...[messages, options, runManager]: Parameters<ChatOpenAICompletions['_streamResponseChunks']>
  ) {
    const ended = new AbortController()
    const signal = options.signal && AbortSignal.any([options.signal, ended.signal])
    try {
      let isReasonKnown = false
      const callOptions = { ...options, signal, sentMessages: messages }
      for await (const chunk of super._streamResponseChunks(messages, callOptions, runManager)) {
        const { finish_reason } = fieldsOf(chunk.generationInfo)
        // The client would join a repeated reason to the first one.
        if (finish_reason && !isReasonKnown) {
          chunk.message.response_metadata = { ...chunk.message.response_metadata, finish_reason }
          isReasonKnown = true
        }
        yield chunk
      }
    } catch (error) {
      throw isTooLong(messages, error) ? ContextOverflowError.fromError(error as Error) : error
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
    reportMetrics: payload => LLM_CONFIG.METRICS_ENABLED && sendMessage({ type: 'RuntimeMetrics', payload }),
  })
  const settings = {
    model: MODEL_NAME,
    temperature: 0,
    maxRetries: 0,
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
