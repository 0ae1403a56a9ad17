import { z } from 'zod'
import { AI_PLATFORMS } from '../../common/ai-platforms'
import type { Authenticate } from '../accounts/api'
import { jsonBody, ok, type Routes, ServiceError } from '../http/call'
import type { Settings } from '../settings'
import { complete, ModelError } from './chat-completion'
import { citedSources } from './cited-sources'

const searchSchema = z.object({ query: z.string().trim().min(1) })

/** Asks the platform's own interface with the user's key. Without one there is no answer. */
export const aiSearchRoutes = (
  authenticate: Authenticate,
  settings: Settings,
  timeoutMs: number,
): Routes => ({
  'POST /api/v1/ai-search/:code/chat': authenticate(async call => {
    const { query } = jsonBody(call, searchSchema)
    const platform = AI_PLATFORMS.find(({ code }) => code === call.params.code)
    const access = platform && settings.model(platform.code)
    if (!access) {
      const message = `${platform?.name ?? call.params.code} 还没有设置接口地址、模型和密钥`
      throw new ServiceError(501, 'PLATFORM_ADAPTER_NOT_IMPLEMENTED', message)
    }
    try {
      const completion = await complete(access, [{ role: 'user', content: query }], {
        timeoutMs,
        signal: call.signal,
      })
      const answer = completion.choices[0].message.content?.trim()
      if (!answer)
        throw new ServiceError(502, 'UPSTREAM_AI_SEARCH_ERROR', `${platform.name} 返回答案正文为空`)
      return ok({ answer, sources: citedSources(completion), title: null })
    } catch (error) {
      throw error instanceof ModelError ? refusal(platform.name, error) : error
    }
  }),
})

/** Busy and unavailable platforms keep their status, which decides whether the application asks again. */
function refusal(platform: string, error: ModelError) {
  const { reason, status = 0, message } = error
  const refuse = (as: number, code: string, text: string) =>
    new ServiceError(as, code, `${platform} ${text}`, { cause: error })
  if (reason === 'time_out') return refuse(504, 'UPSTREAM_AI_SEARCH_ERROR', `请求超时：${message}`)
  if (reason !== 'refused') return refuse(502, 'UPSTREAM_AI_SEARCH_ERROR', `暂时无法提问：${message}`)
  if (status === 429) return refuse(429, 'RATE_LIMITED', `请求过于频繁或额度不足：${message}`)
  if (status === 503) return refuse(503, 'PLATFORM_UNAVAILABLE', `暂不可用：${message}`)
  if (status >= 500) return refuse(502, 'UPSTREAM_AI_SEARCH_ERROR', `上游服务异常：${message}`)
  // Not passed on as 401, which would say that the user is signed out here.
  if (status === 401 || status === 403)
    return refuse(400, 'PLATFORM_KEY_REFUSED', `拒绝了设置里的密钥：${message}`)
  return refuse(400, 'PLATFORM_REQUEST_REFUSED', `拒绝了请求，请检查设置里的地址和模型：${message}`)
}
