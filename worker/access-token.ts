import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { SendMessage, TokenRefreshResponse } from '../common/agent/messages'
import { AppError } from '../common/app-error'
import { errorMessage } from '../common/error-message'
import { within } from '../common/within'
import { log } from './log'

const REFRESH_TIMEOUT_MS = 15_000

/** Returns the token that the main process has stored, or null unless it is valid for at least `minimumSeconds`. */
export function readAccessTokenFromFile(path: string | undefined, minimumSeconds = 0): string | null {
  if (!path) return null
  try {
    const { token, expiresAt } = JSON.parse(readFileSync(path, 'utf8'))
    return token?.trim() && !(Date.parse(expiresAt) - Date.now() < minimumSeconds * 1000) ? token : null
  } catch (error) {
    // A parser's message quotes the file, which holds the token.
    log.debug('readAccessTokenFromFile:', error instanceof SyntaxError ? 'not JSON' : errorMessage(error))
    return null
  }
}

/** Asks the main process for new access tokens. The main process merges concurrent requests. */
export class TokenRefreshes {
  readonly #pending = new Map<string, (response: TokenRefreshResponse) => void>()
  readonly #sendMessage: SendMessage

  constructor(sendMessage: SendMessage) {
    this.#sendMessage = sendMessage
  }

  /** Throws "network_error" when the service could not be reached and the session still exists. */
  async request(accountId: string): Promise<string> {
    const requestId = randomUUID()
    const response = new Promise<TokenRefreshResponse>(resolve => this.#pending.set(requestId, resolve))
    this.#sendMessage({ type: 'TokenRefreshRequest', requestId, accountId })
    // A session that is over is reported at once, so a missing response is no reason to sign the user out.
    const timeoutError = () => new AppError('network_error', 'Token refresh timed out in Worker')
    try {
      const { ok, token, code, error } = await within(REFRESH_TIMEOUT_MS, response, timeoutError)
      if (ok && token) return token
      throw new AppError(code ?? 'timeout', error ?? 'Token refresh failed in main process')
    } finally {
      this.#pending.delete(requestId)
    }
  }

  settle(response: TokenRefreshResponse) {
    this.#pending.get(response.requestId)?.(response)
  }
}
