import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { replaceFile } from '../../common/files'
import { getAccessTokenPath, getAccountsDir, getRefreshTokenPath } from '../base/user-data'

/** The content of a token file. The agent workers also read these files. */
interface TokenData {
  token: string
  updatedAt: string
  expiresAt?: string
}

/** Stores the tokens of one account. Nothing is cached, so every reader sees the current content of the files. */
export class TokenStore {
  constructor(
    private readonly userDataDir: string,
    private readonly accountId = '',
  ) {}

  getAccessTokenFilePath(accountId: string) {
    return getAccessTokenPath(this.userDataDir, accountId)
  }

  getRefreshTokenFilePath(accountId: string) {
    return getRefreshTokenPath(this.userDataDir, accountId)
  }

  getAccessToken() {
    return readToken(this.#accessTokenFile)?.token ?? null
  }

  getRefreshToken() {
    return readToken(this.#refreshTokenFile)?.token ?? null
  }

  /** Returns the access token if it is valid for at least `minimumSeconds`. */
  getValidAccessToken(minimumSeconds = 60) {
    const stored = readToken(this.#accessTokenFile)
    if (!stored) return null
    const remaining = stored.secondsLeft || extractExpiresInSecondsFromToken(stored.token)
    return remaining && remaining >= minimumSeconds ? stored.token : null
  }

  setAccessToken(token: string, expiresInSeconds?: number) {
    writeToken(this.#accessTokenFile, token, expiresInSeconds)
  }

  setRefreshToken(token: string, expiresInSeconds?: number) {
    writeToken(this.#refreshTokenFile, token, expiresInSeconds)
  }

  clearAccessToken() {
    rmSync(this.#accessTokenFile, { force: true })
  }

  clearRefreshToken() {
    rmSync(this.#refreshTokenFile, { force: true })
  }

  get #accessTokenFile() {
    return this.getAccessTokenFilePath(this.accountId)
  }

  get #refreshTokenFile() {
    return this.getRefreshTokenFilePath(this.accountId)
  }
}

/** Returns nothing for an expired token. `secondsLeft` is NaN if the file does not tell. */
function readToken(file: string) {
  if (!existsSync(file)) return
  const { token, expiresAt = '' } = JSON.parse(readFileSync(file, 'utf8')) as Partial<TokenData>
  const secondsLeft = (Date.parse(expiresAt) - Date.now()) / 1000
  return token && !(secondsLeft < 0) ? { token, secondsLeft } : undefined
}

function writeToken(file: string, token: string, expiresInSeconds = 0) {
  const now = Date.now()
  const data: TokenData = { token, updatedAt: new Date(now).toISOString() }
  if (Number.isFinite(expiresInSeconds) && expiresInSeconds > 0)
    data.expiresAt = new Date(now + expiresInSeconds * 1000).toISOString()

  replaceFile(file, JSON.stringify(data, null, 2), 0o600)
}

/**
 * Returns the seconds until the token's `exp` claim. For a token that has just arrived they count from its `iat` claim,
 * because this computer's clock may be wrong. Only the service verifies the signature.
 */
export function extractExpiresInSecondsFromToken(token: string, isNew = false): number | null {
  try {
    const { iat, exp } = JSON.parse(Buffer.from(token.split('.')[1], 'base64').toString('utf8'))
    const remaining = exp - (isNew && typeof iat === 'number' ? iat : Math.floor(Date.now() / 1000))
    return typeof exp === 'number' && remaining > 0 ? remaining : null
  } catch {
    return null
  }
}

export const findAccountIdWithToken = (userDataDir: string) => findAccount(userDataDir, getAccessTokenPath)
export const findAccountIdWithRefreshToken = (userDataDir: string) =>
  findAccount(userDataDir, getRefreshTokenPath)

function findAccount(userDataDir: string, tokenPath: typeof getAccessTokenPath): string | null {
  try {
    const entries = readdirSync(getAccountsDir(userDataDir), { withFileTypes: true })
    const folder = entries.find(
      entry => entry.isDirectory() && existsSync(tokenPath(userDataDir, entry.name)),
    )
    return folder?.name ?? null
  } catch {
    return null
  }
}
