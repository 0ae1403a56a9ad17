import { randomUUID } from 'node:crypto'
import { describeFetchFailure } from '../../common/fetch-failure'
import { untilAborted } from '../../common/until-aborted'
import { loggingFetch } from '../accounts/request-log'
import { serviceAddress } from '../accounts/service-address'
import { getUsableAccessToken, replaceRefusedToken } from '../accounts/token-refresh'
import { TokenStore } from '../accounts/token-store'
import { createScopedLogger, log } from '../base/log'
import { isNoAnswer } from './platform-notices'

/** The response takes as long as the platform needs to search and write its answer. */
const DEFAULT_HTTP_TIMEOUT_MS = 150_000

export type SearchLabel = 'agent_chat' | 'scheduled_task' | 'platform_question_search'

export interface AiSearchRequest {
  query: string
  brandId?: string
  /** The category under which the service records the search. */
  source?: SearchLabel
  requestId?: string
  /** The agent run that the search belongs to. */
  runId?: string
  signal?: AbortSignal
}

interface CitedSource {
  link: string
  title: string
  snippet: string
  published_at?: string
}

interface AiSearchOutcome {
  requestId: string
  durationMs: number
}
interface AiSearchSuccess extends AiSearchOutcome {
  success: true
  answer: string
  sources: CitedSource[]
  title: string | null
}
interface AiSearchFailure extends AiSearchOutcome {
  success: false
  error: string
  errorCode?: string
  statusCode?: number
  blockingCategory?: 'adapter_not_implemented' | 'platform_unavailable'
  /** True when a retry may succeed. */
  retryable: boolean
}
type AiSearchResult = AiSearchSuccess | AiSearchFailure
type Failure = Omit<AiSearchFailure, keyof AiSearchOutcome | 'success'>

interface Options {
  userDataDir: string
  /** Called for every search. */
  getAccountId: () => string | null | undefined
  serverUrl?: string
  /**
   * `Infinity` leaves the limit to the service. The local one doesn't count the time that a question waits for its turn,
   * and sends "102 Processing" every minute until it replies. Without such a sign, `fetch` gives up after five minutes.
   */
  timeoutMs?: number
  onPlatformUnavailable?: () => unknown
}

/** Sends questions to AI platforms through the service. */
export class AiSearchApiService {
  constructor(private readonly options: Options) {}

  async search(platformCode: string, request: AiSearchRequest): Promise<AiSearchResult> {
    const { requestId = randomUUID(), signal } = request
    const startedAt = Date.now()
    const outcome = () => ({ requestId, durationMs: Date.now() - startedAt })
    const refuse = (error: string): AiSearchResult => ({
      success: false,
      ...outcome(),
      error,
      retryable: false,
    })

    const query = request.query.trim()
    if (!query) return refuse('搜索问题不能为空')
    if (signal?.aborted) return refuse('整体执行已中止')
    const accountId = this.options.getAccountId()
    if (!accountId || accountId === 'system') return refuse('当前未检测到有效登录账号，请先登录后重试')

    const { timeoutMs = DEFAULT_HTTP_TIMEOUT_MS } = this.options
    const timeout = timeoutMs < Infinity ? AbortSignal.timeout(timeoutMs) : undefined
    const ending = AbortSignal.any([signal, timeout].filter(end => end !== undefined))
    try {
      const reply = await untilAborted(
        this.#send(platformCode, accountId, { ...request, query, requestId }, ending),
        ending,
      )
      if (!reply) return refuse('当前账号登录凭证已过期，请重新登录后重试')
      const arrival = outcome()
      const content = await (reply.ok
        ? readAnswer(reply, platformCode)
        : this.#readRefusal(reply, platformCode))
      return 'error' in content
        ? { success: false, ...arrival, ...content }
        : { success: true, ...arrival, ...content }
    } catch (error) {
      if (signal?.aborted) return refuse('整体执行已中止')
      const text = timeout?.aborted
        ? `${platformCode} API 请求超时（${Math.round(timeoutMs / 1000)}s）`
        : `${platformCode} API 网络异常: ${describeFetchFailure(error).message}`
      log.warn(`[AiSearchApi][${platformCode}] ${requestId}:`, text)
      return { success: false, ...outcome(), error: text, retryable: true }
    }
  }

  /** Sends the request. Returns nothing when the user has to sign in again. */
  async #send(platformCode: string, accountId: string, request: AiSearchRequest, signal: AbortSignal) {
    const { userDataDir, serverUrl } = this.options
    const account = { accountId, serverUrl, tokenStore: new TokenStore(userDataDir, accountId) }
    const { query, requestId, brandId, runId, source = 'platform_question_search' } = request
    const json = {
      query,
      request_id: requestId,
      brand_id: brandId || undefined,
      run_id: runId || undefined,
      source,
    }
    const address = serviceAddress(`/api/v1/ai-search/${encodeURIComponent(platformCode)}/chat`, serverUrl)
    const post = (token: string) =>
      loggingFetch(address, {
        method: 'POST',
        headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
        body: JSON.stringify(json),
        json,
        signal,
      })

    // A refused refresh token has been deleted. One that is still there could only not be used for the moment.
    const throwIfStillSignedIn = () => {
      if (account.tokenStore.getRefreshToken()) throw new Error('刷新登录凭证失败')
    }

    const token = await getUsableAccessToken(account)
    if (!token) return throwIfStillSignedIn()
    const reply = await post(token)
    if (reply.status !== 401 || signal.aborted) return reply
    const newToken = await replaceRefusedToken(account, token)
    if (newToken) return post(newToken)
    throwIfStillSignedIn()
    return reply
  }

  async #readRefusal(reply: Response, platformCode: string): Promise<Failure> {
    const body = (await reply.json().catch(() => undefined)) as Fields
    const failure = normalizeErrorResponse(platformCode, reply.status, body)
    if (failure.blockingCategory === 'platform_unavailable') this.#reportUnavailable(platformCode)
    return failure
  }

  #reportUnavailable(platformCode: string) {
    const { onPlatformUnavailable } = this.options
    // The search does not wait for this callback, and a failure is only logged.
    Promise.resolve()
      .then(onPlatformUnavailable)
      .catch(error =>
        createScopedLogger('AiSearchApi', platformCode).warn('onPlatformUnavailable failed:', error),
      )
  }
}

type Fields = Record<string, unknown> | null | undefined
const text = (value: unknown) => (typeof value === 'string' ? value : '')

async function readAnswer(
  reply: Response,
  platformCode: string,
): Promise<Failure | Pick<AiSearchSuccess, 'answer' | 'sources' | 'title'>> {
  const data = ((await reply.json()) as { data?: Fields } | null)?.data
  const answer = text(data?.answer).trim()
  const failed = (error: string) => ({ error: `${platformCode} ${error}`, statusCode: 200, retryable: false })
  if (!answer) return failed('返回答案正文为空')
  if (isNoAnswer(answer)) return failed(`没有回答，只返回了“${answer}”`)
  const sources = Array.isArray(data?.sources) ? (data.sources as Fields[]).flatMap(readSource) : []
  return { answer, sources, title: typeof data?.title === 'string' ? data.title : null }
}

function readSource(source: Fields): CitedSource[] {
  const link = text(source?.url).trim()
  const published_at = text(source?.published_at).trim()
  if (!link) return []
  const { title, snippet } = source!
  return [{ link, title: text(title), snippet: text(snippet), ...(published_at && { published_at }) }]
}

interface Refusal {
  fits(status: number, code: string, message: string): boolean
  code?: string
  category?: Failure['blockingCategory']
  retryable?: boolean
  text: string
}

/** Interprets the service's error responses. The first matching entry applies. */
const refusals: Refusal[] = [
  {
    fits: (status, code) => status === 501 || code === 'PLATFORM_ADAPTER_NOT_IMPLEMENTED',
    code: 'PLATFORM_ADAPTER_NOT_IMPLEMENTED',
    category: 'adapter_not_implemented',
    text: '平台服务端适配器尚未实现',
  },
  {
    fits: (status, code) => status === 503 || code === 'PLATFORM_UNAVAILABLE',
    code: 'PLATFORM_UNAVAILABLE',
    category: 'platform_unavailable',
    text: '平台当前已下线或暂不可用',
  },
  {
    fits: (status, code) => status === 429 || code === 'RATE_LIMITED',
    code: 'RATE_LIMITED',
    retryable: true,
    text: '请求当前较繁忙，请稍后重试',
  },
  {
    // The platform had no answer, and a retry would not produce one.
    fits: (status, code, message) => isUpstreamFailure(status, code) && message.includes('正文为空'),
    code: 'UPSTREAM_AI_SEARCH_ERROR',
    text: '',
  },
  {
    fits: isUpstreamFailure,
    code: 'UPSTREAM_AI_SEARCH_ERROR',
    retryable: true,
    text: '上游服务暂时异常（HTTP {status}）',
  },
  { fits: () => true, text: 'API 请求失败（HTTP {status}）' },
]

function isUpstreamFailure(status: number, code: string) {
  return status >= 500 || code === 'UPSTREAM_AI_SEARCH_ERROR'
}

function normalizeErrorResponse(platformCode: string, status: number, body: Fields): Failure {
  const code = text(body?.code)
  const message = text(body?.message).trim()
  const refusal = refusals.find(({ fits }) => fits(status, code, message))!
  return {
    error: message || `${platformCode} ${refusal.text.replace('{status}', String(status))}`,
    errorCode: code || refusal.code,
    statusCode: status,
    blockingCategory: refusal.category,
    retryable: refusal.retryable ?? false,
  }
}
