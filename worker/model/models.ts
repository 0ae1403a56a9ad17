import { ChatOpenAI } from '@langchain/openai'
import { LLM_CONFIG } from '../../common/agent/llm-config'
import type { SendMessage } from '../../common/agent/messages'
import { type AccessTokens, getFreshToken, requireToken } from './access-key'
import type { Acquire } from './limiter'
import { createModelFetch } from './model-fetch'
import { injectUsageContext, wrapErrorResponse } from './proxy-format'

interface Dependencies extends AccessTokens {
  acquireToken: Acquire
  sendMessage: SendMessage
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
  const model = new ChatOpenAI({
    model: MODEL_NAME,
    temperature: 0,
    maxRetries: 0,
    useResponsesApi: Boolean(ENABLE_CODE_INTERPRETER),
    apiKey: () => getFreshToken(dependencies),
    configuration: { baseURL: PROXY_URL, fetch: modelFetch },
  })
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
