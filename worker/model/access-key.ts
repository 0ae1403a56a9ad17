import { AppError } from '../../common/app-error'
import { log } from '../log'

const EXPIRY_MARGIN_SECONDS = 30
const NO_TOKEN = '[createVelMoraAgent] apiKey 函数被调用但 token 为空，无法发起 LLM 请求'

export interface AccessTokens {
  /** Returns the account's stored token, or null unless it is valid for at least `minimumSeconds`, by default 0. */
  getAccessToken(minimumSeconds?: number): string | null
  /** Asks the main process for a fresh token. */
  requestTokenRefresh(): Promise<string>
}

export function requireToken(token: string | null): string {
  if (!token) throw new AppError('no_access_token', NO_TOKEN)
  return token
}

/** Returns a token that outlasts the request, refreshing the stored one when necessary. */
export async function getFreshToken(tokens: AccessTokens): Promise<string> {
  const stored = tokens.getAccessToken(EXPIRY_MARGIN_SECONDS)
  if (stored) return stored
  log.info('[Agent Runtime] Token missing or expiring, requesting fresh token...')
  return requireToken(await renewToken(tokens))
}

/** Throws "no_access_token", on which the window signs the user out, only when the session has ended. */
export async function renewToken(tokens: AccessTokens): Promise<string> {
  try {
    return await tokens.requestTokenRefresh()
  } catch (error) {
    log.error('[Agent Runtime] The access token could not be renewed:', error)
    if (error instanceof AppError && error.code === 'network_error') throw error
    throw new AppError('no_access_token', '会话过期，请重新登录')
  }
}
