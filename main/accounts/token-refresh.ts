import { parseJson } from '../../common/parse-json'
import { setting } from '../../common/settings'
import { log } from '../base/log'
import { loggingFetch } from './request-log'
import { extractExpiresInSecondsFromToken, type TokenStore } from './token-store'

const REFRESH_TIMEOUT_MS = 10_000

interface RefreshableAccount {
  accountId: string
  tokenStore: TokenStore
  /** Defaults to the service that the application uses. */
  serverUrl?: string
}

const refreshesInFlight = new Map<string, Promise<string | null>>()

/** Returns a new access token, or null. Concurrent calls for one account share a single refresh. */
export function deduplicatedRefreshAccessToken(account: RefreshableAccount): Promise<string | null> {
  const { accountId, tokenStore, serverUrl = setting('serviceUrl') } = account
  const running = refreshesInFlight.get(accountId)
  if (running) {
    log.info(`[TokenRefresher] Deduplicating active token refresh for account: ${accountId}`)
    return running
  }
  const refresh = refreshAccessToken(serverUrl, tokenStore).finally(() => refreshesInFlight.delete(accountId))
  refreshesInFlight.set(accountId, refresh)
  return refresh
}

/** Returns the stored access token while it is valid, otherwise a refreshed one, or null if there is none. */
export const getUsableAccessToken = async (account: RefreshableAccount) =>
  account.tokenStore.getValidAccessToken() ?? (await deduplicatedRefreshAccessToken(account))

/** Replaces a rejected token with one that another caller has obtained since, or else a refreshed one, or null. */
export function replaceRefusedToken(account: RefreshableAccount, refused: string): Promise<string | null> {
  const stored = account.tokenStore.getValidAccessToken()
  if (stored !== null && stored !== refused) return Promise.resolve(stored)
  return deduplicatedRefreshAccessToken(account)
}

async function refreshAccessToken(serverUrl: string, tokenStore: TokenStore): Promise<string | null> {
  const refreshToken = tokenStore.getRefreshToken()
  if (!refreshToken) return null

  const reply = await requestTokens(serverUrl, refreshToken)
  // The user signed in or out during the request, so the response belongs to a session that has ended.
  if (tokenStore.getRefreshToken() !== refreshToken) return tokenStore.getValidAccessToken()

  if (reply === 'refused') {
    tokenStore.clearAccessToken()
    tokenStore.clearRefreshToken()
    return null
  }
  const accessToken = reply?.access_token
  const expiresInSeconds = accessToken && extractExpiresInSecondsFromToken(accessToken, true)
  if (!accessToken || !expiresInSeconds) return null

  tokenStore.setAccessToken(accessToken, expiresInSeconds)
  if (reply.refresh_token)
    tokenStore.setRefreshToken(
      reply.refresh_token,
      extractExpiresInSecondsFromToken(reply.refresh_token, true) ?? undefined,
    )
  return accessToken
}

interface Tokens {
  access_token?: string
  refresh_token?: string
}

/** Returns 'refused' when the service no longer accepts the refresh token, and null after a temporary failure. */
async function requestTokens(serverUrl: string, refreshToken: string): Promise<Tokens | 'refused' | null> {
  const json = { refresh_token: refreshToken }
  try {
    const response = await loggingFetch(`${serverUrl.replace(/\/$/, '')}/api/v1/auth/refresh`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(json),
      json,
      signal: AbortSignal.timeout(REFRESH_TIMEOUT_MS),
    })
    if (await isRefusal(response, 401, 403)) return 'refused'
    if (!response.ok) return null
    const { data } = (await response.json()) as { data?: Record<string, unknown> }
    return { access_token: text(data?.access_token), refresh_token: text(data?.refresh_token) }
  } catch {
    return null
  }
}

/**
 * Tells whether the service itself sent one of these statuses. A company's proxy or a hotel's sign-in page can send them
 * too, but without the code that is part of all the service's replies.
 */
export async function isRefusal(response: Response, ...statuses: number[]): Promise<boolean> {
  if (!statuses.includes(response.status)) return false
  const reply = parseJson(await response.clone().text()) as { code?: unknown } | undefined
  return !!reply?.code
}

const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined)
