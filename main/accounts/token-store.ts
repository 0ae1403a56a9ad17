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
    return readToken(this.#accessTokenFile)
  }

  getRefreshToken() {
    return readToken(this.#refreshTokenFile)
  }

  /** Returns the access token if its `exp` claim is at least `minimumSeconds` away. */
  getValidAccessToken(minimumSeconds = 60) {
    const token = this.getAccessToken()
    const remaining = token && extractExpiresInSecondsFromToken(token)
    return remaining && remaining >= minimumSeconds ? token : null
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

function readToken(file: string): string | null {
  if (!existsSync(file)) return null
  const { token, expiresAt } = JSON.parse(readFileSync(file, 'utf8')) as Partial<TokenData>
  return token && !(expiresAt && Date.parse(expiresAt) < Date.now()) ? token : null
}

function writeToken(file: string, token: string, expiresInSeconds = 0) {
  const now = Date.now()
  const data: TokenData = { token, updatedAt: new Date(now).toISOString() }
  if (Number.isFinite(expiresInSeconds) && expiresInSeconds > 0)
    data.expiresAt = new Date(now + expiresInSeconds * 1000).toISOString()

  replaceFile(file, JSON.stringify(data, null, 2), 0o600)
}

/** Returns the seconds until the token's `exp` claim. Only the service verifies the signature. */
export function extractExpiresInSecondsFromToken(token: string): number | null {
  try {
    const payload = JSON.parse(Buffer.from(token.split('.')[1], 'base64').toString('utf8'))
    const remaining = payload.exp - Math.floor(Date.now() / 1000)
    return typeof payload.exp === 'number' && remaining > 0 ? remaining : null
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
