import { desktopAPI, isDesktopMode } from '../bridge'
import { ApiError } from '../requests/errors'
import { API_BASE, extractErrorMessage } from '../requests/service-api'

export interface User {
  /** The account id. */
  id: string
  phone: string
  name?: string
  created_at: string
}

interface TokenPair {
  access_token: string
  refresh_token: string
}

export interface StoredTokens {
  accessToken?: string | null
  refreshToken?: string | null
}

const bearer = (token?: string | null): HeadersInit => (token ? { Authorization: `Bearer ${token}` } : {})

/** Exchanges the code from the web sign-in for tokens. */
export async function exchangeDesktopCode(
  code: string,
  state: string,
  codeVerifier: string,
  signal: AbortSignal,
): Promise<TokenPair> {
  const response = await fetch(`${API_BASE}/auth/desktop/exchange`, {
    method: 'POST',
    credentials: 'include',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ code, state, code_verifier: codeVerifier }),
    signal,
  })
  const body = await response.json().catch(() => ({}))
  if (!response.ok) throw new ApiError(response.status, extractErrorMessage(body, '桌面端登录失败'), body)
  return body.data
}

/** Fetches the user of the given account, or else of the main process's active account. */
export async function me(signal: AbortSignal, accountId?: string): Promise<User> {
  const response = await sendWithToken('/auth/me', { signal }, accountId)
  const body = await response.json().catch(() => ({ message: 'Not authenticated' }))
  if (!response.ok)
    throw new ApiError(response.status, body.message || `Auth check failed (${response.status})`, body)
  return body.data
}

/** Refreshes the tokens. The main process stores them and ensures that only one refresh runs at a time. */
export async function refresh() {
  if (!isDesktopMode()) {
    const response = await fetch(`${API_BASE}/auth/refresh`, { method: 'POST', credentials: 'include' })
    if (!response.ok) throw new ApiError(response.status, `Refresh failed (${response.status})`)
  } else if (!(await desktopAPI.auth.deduplicatedRefreshAccessToken())) {
    throw new ApiError(401, 'Refresh failed')
  }
}

/** Ends the session on the service. The tokens are passed in, because they are no longer stored by then. */
export async function logout({ accessToken, refreshToken }: StoredTokens, signal: AbortSignal) {
  const end = (token?: string | null) =>
    fetch(`${API_BASE}/auth/logout`, {
      method: 'POST',
      credentials: 'include',
      headers: bearer(token),
      signal,
    })
  if (accessToken || !refreshToken) {
    const { status } = await end(accessToken)
    if (status !== 401 || !refreshToken) return
  }
  const renewed = await fetch(`${API_BASE}/auth/refresh`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ refresh_token: refreshToken }),
    signal,
  })
  if (renewed.ok) await end((await renewed.json()).data.access_token)
}

/** Sends an authenticated request. If the token is rejected, refreshes it and retries once. */
async function sendWithToken(path: string, options: RequestInit, accountId?: string) {
  const send = (token: string | null) =>
    fetch(API_BASE + path, {
      ...options,
      credentials: 'include',
      headers: bearer(token),
    })
  if (!isDesktopMode()) return send(null)
  const stored = await desktopAPI.auth.getAccessToken(accountId).catch(() => null) // The file may be damaged.
  // Without a token the refusal is certain, and the browser would log it as an error.
  const response = stored ? await send(stored) : new Response(null, { status: 401 })
  if (response.status !== 401) return response
  const token = await desktopAPI.auth.deduplicatedRefreshAccessToken(accountId)
  return token ? send(token) : response
}
