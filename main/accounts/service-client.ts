import { AppError } from '../../common/app-error'
import { describeFetchFailure } from '../../common/fetch-failure'
import { parseJson } from '../../common/parse-json'
import { log } from '../base/log'
import { getUserDataDir } from '../base/user-data'
import { getActiveAccountId as getStoredActiveAccountId } from './active-account'
import { loggingFetch } from './request-log'
import { getUsableAccessToken, isRefusal, replaceRefusedToken } from './token-refresh'
import { TokenStore } from './token-store'

export interface ServiceRequest extends RequestInit {
  /** Sent as the JSON body. */
  json?: unknown
  accountId?: string
  /** Supplies the account when `accountId` is not given. */
  getActiveAccountId?: (userDataDir: string) => string | null | undefined
  userDataPath?: string
  /** Base URL for the token refresh. Defaults to the service's URL. */
  serverUrl?: string
  /** Timeout of each attempt. It is ignored when the caller passes a signal. */
  timeoutMs?: number
  timeoutErrorMessage?: string
}

const NOT_SIGNED_IN = '未登录或登录态已失效，请重新登录'
const SIGN_IN_EXPIRED = '登录态已失效，请重新登录'

/**
 * Sends a request as a signed-in account and returns the response, whatever its status. After a 401 it retries once
 * with a new token.
 */
export async function authenticatedFetch(url: string, request: ServiceRequest = {}): Promise<Response> {
  const {
    accountId: givenAccountId,
    getActiveAccountId = getStoredActiveAccountId,
    userDataPath = getUserDataDir(),
    serverUrl,
    timeoutMs = 15_000,
    timeoutErrorMessage,
    json,
    ...init
  } = request
  const accountId = givenAccountId || getActiveAccountId(userDataPath)
  if (!accountId) throw new AppError('unauthorized', NOT_SIGNED_IN)

  const tokenStore = new TokenStore(userDataPath, accountId)
  const account = { accountId, tokenStore, serverUrl }
  const headers = new Headers(init.headers)
  if (json !== undefined) {
    init.body = JSON.stringify(json)
    if (!headers.has('Content-Type')) headers.set('Content-Type', 'application/json')
  }
  const attempt = async (token: string) => {
    headers.set('Authorization', `Bearer ${token}`)
    const signal = init.signal ?? AbortSignal.timeout(timeoutMs)
    try {
      return await loggingFetch(url, { ...init, headers, signal, json })
    } catch (error) {
      throw toAppError(error, timeoutErrorMessage)
    }
  }

  const token = await getUsableAccessToken(account)
  if (!token) throw refreshFailure(tokenStore, NOT_SIGNED_IN)
  const reply = await attempt(token)
  if (reply.status !== 401) return reply

  log.info('[http-client] 401 received, attempting token refresh...')
  const newToken = await replaceRefusedToken(account, token)
  if (!newToken) {
    const failure = refreshFailure(tokenStore, SIGN_IN_EXPIRED)
    if (failure.code === 'unauthorized' && tokenStore.getAccessToken() === token)
      tokenStore.clearAccessToken()
    throw failure
  }
  const refreshToken = tokenStore.getRefreshToken()
  const secondReply = await attempt(newToken)
  // If the user has signed in again in the meantime, the new tokens must be kept.
  if ((await isRefusal(secondReply, 401)) && tokenStore.getRefreshToken() === refreshToken) {
    tokenStore.clearAccessToken()
    tokenStore.clearRefreshToken()
  }
  return secondReply
}

/** Returns the parsed body of a successful response. Throws with the service's own message for any other response. */
export async function authenticatedFetchJson<T = any>(url: string, request: ServiceRequest = {}): Promise<T> {
  const reply = await authenticatedFetch(url, request)
  try {
    if (reply.ok) return (await reply.json()) as T
    if (reply.status === 401) throw new AppError('unauthorized', SIGN_IN_EXPIRED)
    if (reply.status === 429) throw new AppError('rate_limit_exceeded', '请求过于频繁，请稍后再试')
    throw replyError(reply.status, await reply.text())
  } catch (error) {
    if (error instanceof AppError || error instanceof SyntaxError) throw error
    throw toAppError(error, request.timeoutErrorMessage)
  }
}

function replyError(status: number, body: string) {
  const reply = parseJson(body) as { code?: string | number; message?: string; detail?: any } | undefined
  return new AppError(
    String(reply?.code || 'external_api_error'),
    reply?.message || `请求失败 (${status})`,
    reply?.detail,
    // Only the service itself answers in JSON. Anything else comes from a gateway on the way to it.
    reply ? undefined : { cause: new Error(`The reply with status ${status} is not JSON`) },
  )
}

/** An account that still has a refresh token is still signed in: the service was merely unreachable. */
const refreshFailure = (tokenStore: TokenStore, unauthorizedMessage: string) =>
  tokenStore.getRefreshToken()
    ? new AppError('network_error', '网络连接异常，刷新登录凭证失败，请稍后重试')
    : new AppError('unauthorized', unauthorizedMessage)

function toAppError(error: unknown, timeoutMessage = '网络请求超时，请检查网络连接后重试') {
  if (error instanceof AppError) return error
  const { message, isTimeout } = describeFetchFailure(error)
  return isTimeout
    ? new AppError('timeout', timeoutMessage, undefined, { cause: error })
    : new AppError('network_error', `网络连接异常: ${message || '未知错误'}`, undefined, { cause: error })
}
