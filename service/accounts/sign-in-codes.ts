import { createHash } from 'node:crypto'
import { ServiceError } from '../http/call'
import { newSecret } from './sessions'

const LIFETIME_MS = 5 * 60_000

interface Pending {
  accountId: string
  state: string
  challenge: string
  expiresAt: number
}

/**
 * The codes that the browser passes back to the application after a sign-in. They are kept only in memory: if a
 * restart loses one, the user just signs in again.
 */
export class SignInCodes {
  readonly #pending = new Map<string, Pending>()

  constructor(private readonly now: () => number) {}

  issue(accountId: string, state: string, challenge: string): string {
    for (const [code, { expiresAt }] of this.#pending) if (expiresAt < this.now()) this.#pending.delete(code)
    const code = newSecret()
    this.#pending.set(code, { accountId, state, challenge, expiresAt: this.now() + LIFETIME_MS })
    return code
  }

  /** Returns the account that signed in. Any attempt, successful or not, invalidates the code. */
  redeem(code: string, state: string, verifier: string): string {
    const pending = this.#pending.get(code)
    this.#pending.delete(code)
    if (!pending || pending.expiresAt < this.now())
      throw new ServiceError(400, 'AUTH_CODE_EXPIRED', '登录码已使用或已过期，请重新登录')
    if (pending.state !== state)
      throw new ServiceError(400, 'AUTH_STATE_MISMATCH', '登录状态校验失败，请重新登录')
    if (createHash('sha256').update(verifier).digest('base64url') !== pending.challenge)
      throw new ServiceError(400, 'AUTH_VERIFIER_MISMATCH', '登录校验失败，请重新登录')
    return pending.accountId
  }
}
