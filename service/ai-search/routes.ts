import { z } from 'zod'
import { describeFetchFailure, NEVER_CONNECTED } from '../../common/fetch-failure'
import type { Authenticate } from '../accounts/api'
import { jsonBody, ok, type Routes, ServiceError } from '../http/call'
import { searchAccess } from '../providers/access'
import { ModelError } from '../providers/model-request'
import { findProvider } from '../providers/providers'
import type { RequestQueues } from '../providers/request-queue'
import type { Settings } from '../settings'
import { askProvider } from './ask-provider'

const searchSchema = z.object({ query: z.string().trim().min(1) })

/** Asks a platform through its own interface, with the user's key. */
export const aiSearchRoutes = (
  authenticate: Authenticate,
  settings: Settings,
  queues: RequestQueues,
  timeoutMs: number,
): Routes => ({
  'POST /api/v1/ai-search/:code/chat': authenticate(async call => {
    const { query } = jsonBody(call, searchSchema)
    const provider = findProvider(call.params.code)
    const { endpoint, problem = '还没有设置密钥' } = provider ? searchAccess(settings.read(), provider) : {}
    if (!provider || !endpoint) {
      const message = `${provider?.name ?? call.params.code} ${problem}`
      throw new ServiceError(501, 'PLATFORM_ADAPTER_NOT_IMPLEMENTED', message)
    }
    try {
      const sender = queues.openSender({ signal: call.signal, limitMs: timeoutMs })
      return ok({ ...(await askProvider(provider, endpoint, query, sender)), title: null })
    } catch (error) {
      throw error instanceof ModelError ? refusal(provider.name, error) : error
    }
  }),
})

/**
 * The status decides whether the application asks again: it does after 429 and after 5xx other than 503, which would
 * tell it that the platform is closed.
 */
export function refusal(platform: string, error: ModelError) {
  const { reason, status = 0, message, isKeyRefused } = error
  const refuse = (as: number, code: string, text: string) => new ServiceError(as, code, `${platform} ${text}`)
  if (reason === 'time_out') return refuse(504, 'UPSTREAM_AI_SEARCH_ERROR', `请求超时：${message}`)
  if (reason === 'filtered') return refuse(422, 'PLATFORM_ANSWER_FILTERED', message)
  if (reason === 'unfinished') return refuse(502, 'UPSTREAM_AI_SEARCH_ERROR', message)
  // The application waits for the connection only if the question cannot have been asked, and paid, already.
  if (NEVER_CONNECTED.test(describeFetchFailure(error).code))
    return refuse(502, 'UPSTREAM_AI_SEARCH_ERROR', `暂时连接不上：${message}`)
  if (reason !== 'refused') return refuse(502, 'UPSTREAM_AI_SEARCH_ERROR', `暂时无法提问：${message}`)
  if (status === 429) return refuse(429, 'RATE_LIMITED', `请求过于频繁或额度不足：${message}`)
  if (status >= 500) return refuse(502, 'UPSTREAM_AI_SEARCH_ERROR', `上游服务异常：${message}`)
  // A 401 would tell the application that the user is signed out of this service.
  if (isKeyRefused) return refuse(400, 'PLATFORM_KEY_REFUSED', `拒绝了设置里的密钥：${message}`)
  if (status === 402) return refuse(400, 'PLATFORM_REQUEST_REFUSED', `账户余额不足，请先充值：${message}`)
  return refuse(400, 'PLATFORM_REQUEST_REFUSED', `拒绝了请求：${message}`)
}
