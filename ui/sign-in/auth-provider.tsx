import { useQueryClient } from '@tanstack/react-query'
import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { toast } from 'sonner'
import { clearAllBrandClaimDismissed } from '../brands/claim-dismissal'
import { agentTransport, browserAPI, desktopAPI, isDesktopMode } from '../bridge'
import { getFriendlyErrorMessage } from '../requests/error-texts'
import { inTime } from '../requests/in-time'
import { unwrapIpcResult } from '../requests/ipc-result'
import { handleSessionInvalid, setSession } from '../requests/session'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { extractAccountIdFromJwt } from './account-of-token'
import type { User } from './sign-in-calls'
import * as calls from './sign-in-calls'
import { identify, keepTokens, refreshUser, restoreSession } from './stored-session'

const t = text('login', 'common')

const CODE_EXCHANGE_TIMEOUT_MS = 30_000
const MAX_REFRESH_RETRIES = 3
const REFRESH_RETRY_DELAY_MS = 1000

interface Auth {
  user: User | undefined
  /** True until the initial check for a signed-in user has finished. */
  loading: boolean
  /** The most recent error, as a message for the user. */
  error: string | undefined
  /** Completes a sign-in with the code that the web sign-in returned. */
  exchangeDesktopCode(code: string, state: string, codeVerifier: string): Promise<User>
  logout(): Promise<void>
  retryRefresh(): Promise<void>
}

const AuthContext = createContext<Auth | undefined>(undefined)

export function useAuth(): Auth {
  const auth = useContext(AuthContext)
  if (!auth) throw new Error('useAuth must be used within AuthProvider')
  return auth
}

const exchangeErrors: Record<string, string> = {
  AUTH_CODE_EXPIRED: t('errors.codeExpired'),
  code_expired: t('errors.codeExpired'),
  AUTH_STATE_MISMATCH: t('errors.stateMismatch'),
  state_mismatch: t('errors.stateMismatch'),
}

/** Provides the signed-in user. The tokens stay in the main process. */
export function AuthProvider({ children }: { children: ReactNode }) {
  const client = useQueryClient()
  const [user, setUser] = useState<User>()
  const [loading, setLoading] = useState(true)
  const [error, setError] = useState<string>()
  const accountId = user?.id

  const restoring = useRef<AbortController>(undefined)
  useEffect(() => {
    const controller = new AbortController()
    restoring.current = controller
    void restoreSession(controller.signal, found => {
      setUser(found)
      setLoading(false)
    })
    return () => controller.abort()
  }, [])

  /** From here on, the user's own sign-in or sign-out decides, and a late result of the start-up check is ignored. */
  const endRestoring = useCallback(() => {
    restoring.current?.abort()
    setLoading(false)
  }, [])

  useEffect(() => {
    setSession(accountId, () => {
      setUser(undefined)
      setError(t('auth.tokenExpired'))
    })
  }, [accountId])

  const exchangeDesktopCode = useCallback(
    async (code: string, state: string, codeVerifier: string) => {
      setError(undefined)
      try {
        const tokens = await inTime(
          signal => calls.exchangeDesktopCode(code, state, codeVerifier, signal),
          CODE_EXCHANGE_TIMEOUT_MS,
        )
        const id = extractAccountIdFromJwt(tokens.access_token)
        if (!id) throw new Error('无法从 JWT 中提取 accountId（sub 字段缺失）')
        endRestoring()
        await keepTokens(tokens.access_token, tokens.refresh_token, id)
        const signedIn = await inTime(signal => calls.me(signal, id))
        if (signedIn.id !== id) throw new Error('The service answered with another account')
        setUser(signedIn)
        await identify(signedIn)
        window.dispatchEvent(new Event('auth:token-refreshed'))
        // The first brand's dialog may open before the sync has brought the practice platform.
        browserAPI
          .syncWorkflowsNow()
          .then(() => client.invalidateQueries({ queryKey: ['practice-available'] }))
          .catch(error => console.error('[Auth] Workflow sync failed:', error))
        return signedIn
      } catch (error) {
        const { code } = error as { code?: string }
        setError(exchangeErrors[code ?? ''] ?? getFriendlyErrorMessage(error))
        throw error
      }
    },
    [client, endRestoring],
  )

  const refreshing = useRef(false)
  const refreshSession = useCallback(async () => {
    if (refreshing.current) return
    refreshing.current = true
    setError(undefined)
    let failure: unknown
    try {
      for (let attempt = 1; attempt <= MAX_REFRESH_RETRIES; attempt++) {
        try {
          const refreshed = await refreshUser()
          setUser(refreshed)
          void identify(refreshed)
          window.dispatchEvent(new Event('auth:token-refreshed'))
          return
        } catch (error) {
          failure = error
          if (attempt < MAX_REFRESH_RETRIES)
            await new Promise(done => setTimeout(done, REFRESH_RETRY_DELAY_MS))
        }
      }
    } finally {
      refreshing.current = false
    }
    tracker.track('err_auth_token_error', {
      error_type: 'token_refresh_failed',
      retry_count: MAX_REFRESH_RETRIES,
      error_message: 'All token refresh attempts failed',
    })
    const isOver = await handleSessionInvalid()
    if (!isOver) setError(getFriendlyErrorMessage(failure))
    window.dispatchEvent(new Event('auth:token-refresh-failed'))
  }, [])

  useEffect(() => {
    if (!isDesktopMode()) return
    return agentTransport.onAppEvent((_, event) => {
      if (event.type === 'LLMAuthError' && event.code === 401) void refreshSession()
    })
  }, [refreshSession])

  const logout = useCallback(async () => {
    setError(undefined)
    endRestoring()
    tracker.track('auth_logout', { trigger_source: 'user_click' })
    // The tokens go first: the user may quit before a slow service has answered.
    const tokens = await takeTokens(accountId).finally(() => {
      setUser(undefined)
      toast.dismiss() // The notices name this account's documents and act on them.
      clearAllBrandClaimDismissed()
      return tracker.clear()
    })
    await inTime(signal => calls.logout(tokens, signal))
  }, [accountId, endRestoring])

  const auth = useMemo(
    () => ({ user, loading, error, exchangeDesktopCode, logout, retryRefresh: refreshSession }),
    [user, loading, error, exchangeDesktopCode, logout, refreshSession],
  )
  return <AuthContext value={auth}>{children}</AuthContext>
}

/** Removes the account's stored tokens and returns them. */
async function takeTokens(accountId: string | undefined): Promise<calls.StoredTokens> {
  if (!isDesktopMode()) return {}
  const tokens = {
    accessToken: await desktopAPI.auth.getAccessToken(accountId),
    refreshToken: await desktopAPI.auth.getRefreshToken(accountId),
  }
  const replies = [
    await desktopAPI.auth.clearAccessToken(accountId),
    await desktopAPI.auth.clearRefreshToken(accountId),
  ]
  for (const reply of replies) unwrapIpcResult(reply, { silent: true })
  return tokens
}
