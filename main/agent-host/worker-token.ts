import type { TokenRefreshResponse } from '../../common/agent/messages'
import { errorMessage } from '../../common/error-message'
import { deduplicatedRefreshAccessToken } from '../accounts/token-refresh'
import { TokenStore } from '../accounts/token-store'

/** Refreshes an account's access token for its worker. Never rejects. */
export async function refreshWorkerToken(
  userDataDir: string,
  accountId: string,
): Promise<Omit<TokenRefreshResponse, 'type' | 'requestId'>> {
  const tokenStore = new TokenStore(userDataDir, accountId)
  try {
    const token = await deduplicatedRefreshAccessToken({ accountId, tokenStore })
    if (token) return { ok: true, token }
    // The refresh token is deleted when the service refuses it, so a remaining one means the session is alive.
    if (!tokenStore.getRefreshToken()) return { ok: false, token: null }
    return { ok: false, token: null, code: 'network_error', error: '无法连接服务，请检查网络后重试' }
  } catch (error) {
    return { ok: false, token: null, error: errorMessage(error) }
  }
}
