import { AppError } from '../../common/app-error'
import { assertWithinRoot } from '../../common/within-root'
import { log } from '../base/log'
import { getAccountDir, getAccountsDir } from '../base/user-data'
import {
  clearActiveAccountId,
  getActiveAccountId,
  getSignedOutAccountId,
  setActiveAccountId,
} from './active-account'
import { deduplicatedRefreshAccessToken } from './token-refresh'
import {
  extractExpiresInSecondsFromToken,
  findAccountIdWithRefreshToken,
  findAccountIdWithToken,
  TokenStore,
} from './token-store'

const DEFAULT_ACCOUNT = 'default'

/** Stores the tokens that the window passes in at sign-in. Requests without an account id refer to the current user. */
export class StoredSessions {
  constructor(private readonly userDataDir: string) {}

  signIn(accountId: string, accessToken: string, refreshToken: string) {
    const store = this.#storeOf(accountId)
    store.setAccessToken(accessToken, lifetimeOf(accessToken))
    store.setRefreshToken(refreshToken, lifetimeOf(refreshToken))
    setActiveAccountId(this.userDataDir, accountId)
    log.info('[IPC] auth:setSessionCredentials: atomic write complete for accountId:', accountId)
  }

  setAccessToken(token: string, accountId = DEFAULT_ACCOUNT) {
    const store = this.#storeOf(accountId)
    setActiveAccountId(this.userDataDir, accountId)
    store.setAccessToken(token, lifetimeOf(token))
  }

  setRefreshToken(token: string, accountId = DEFAULT_ACCOUNT) {
    const store = this.#storeOf(accountId)
    setActiveAccountId(this.userDataDir, accountId)
    store.setRefreshToken(token, lifetimeOf(token))
  }

  getAccessToken(accountId = this.#readAccount(findAccountIdWithToken)): string | null {
    return accountId ? this.#storeOf(accountId).getAccessToken() : null
  }

  getRefreshToken(accountId = this.#readAccount(findAccountIdWithRefreshToken)): string | null {
    return accountId ? this.#storeOf(accountId).getRefreshToken() : null
  }

  clearAccessToken(accountId = this.#clearAccount(findAccountIdWithToken)) {
    if (accountId) this.#signOut(accountId, store => store.clearAccessToken())
  }

  clearRefreshToken(accountId = this.#clearAccount(findAccountIdWithRefreshToken)) {
    if (accountId) this.#signOut(accountId, store => store.clearRefreshToken())
  }

  async refresh(accountId = this.#readAccount(findAccountIdWithRefreshToken)): Promise<string | null> {
    if (!accountId) return null
    return deduplicatedRefreshAccessToken({ accountId, tokenStore: this.#storeOf(accountId) })
  }

  signedInAccountId(): string | null {
    return this.#readAccount(findAccountIdWithRefreshToken)
  }

  /** After a sign-out no account is active, even if other accounts have tokens on this computer. */
  #readAccount(findHolder: typeof findAccountIdWithToken) {
    const { userDataDir } = this
    if (getSignedOutAccountId(userDataDir)) return null
    return getActiveAccountId(userDataDir) ?? findHolder(userDataDir)
  }

  /** A sign-out consists of two requests, and the second must refer to the same account as the first. */
  #clearAccount(findHolder: typeof findAccountIdWithToken) {
    return getSignedOutAccountId(this.userDataDir) ?? this.#readAccount(findHolder)
  }

  /** The sign-out is recorded first, because another program may keep the token's file from being deleted. */
  #signOut(accountId: string, clear: (store: TokenStore) => void) {
    const store = this.#storeOf(accountId)
    if (accountId === getActiveAccountId(this.userDataDir)) clearActiveAccountId(this.userDataDir)
    clear(store)
  }

  #storeOf(accountId: string) {
    const accounts = getAccountsDir(this.userDataDir)
    const folder = assertWithinRoot(accounts, getAccountDir(this.userDataDir, accountId))
    if (folder === assertWithinRoot(accounts, accounts))
      throw new AppError('validation', 'Path traversal not allowed')
    return new TokenStore(this.userDataDir, accountId)
  }
}

const lifetimeOf = (token: string) => extractExpiresInSecondsFromToken(token, true) ?? undefined
