import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { MS_PER_DAY } from '../../common/business-day'
import { type Claims, readAccessToken, writeAccessToken } from './access-token'

export interface TokenPair {
  access_token: string
  refresh_token: string
}

const REFRESH_DAYS = 90

/** Creates a secret that is handed out once. Only its hash is stored. */
export const newSecret = () => randomBytes(32).toString('base64url')
export const hashOf = (secret: string) => createHash('sha256').update(secret).digest('hex')

/** Manages the applications' sessions: short-lived access tokens that are renewed with refresh tokens. */
export class Sessions {
  readonly #key: Buffer

  constructor(
    private readonly db: Database,
    private readonly now: () => number,
    private readonly accessTokenSeconds: number,
  ) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS signing_key (id INTEGER PRIMARY KEY CHECK (id = 1), key BLOB NOT NULL);
      CREATE TABLE IF NOT EXISTS sessions (
        id TEXT PRIMARY KEY,
        account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE
      );
      CREATE TABLE IF NOT EXISTS refresh_tokens (
        hash TEXT PRIMARY KEY,
        session_id TEXT NOT NULL REFERENCES sessions (id) ON DELETE CASCADE,
        generation INTEGER NOT NULL,
        expires_at INTEGER NOT NULL
      );
      CREATE INDEX IF NOT EXISTS refresh_tokens_session ON refresh_tokens (session_id);
    `)
    db.prepare('INSERT OR IGNORE INTO signing_key VALUES (1, ?)').run(randomBytes(32))
    this.#key = db.prepare<[], Buffer>('SELECT key FROM signing_key').pluck().get()!
    db.prepare('DELETE FROM refresh_tokens WHERE expires_at < ?').run(now())
    db.exec('DELETE FROM sessions WHERE id NOT IN (SELECT session_id FROM refresh_tokens)')
  }

  start(accountId: string): TokenPair {
    const sessionId = randomUUID()
    this.db.prepare('INSERT INTO sessions VALUES (?, ?)').run(sessionId, accountId)
    return this.#issue(accountId, sessionId, 0)
  }

  /**
   * Issues a new token pair for a valid refresh token. The old token stays valid until a successor is used, because
   * the response may have been lost. The first use of a token invalidates its predecessors.
   */
  refresh(refreshToken: string): TokenPair | undefined {
    const row = this.db
      .prepare<[string, number], { accountId: string; sessionId: string; generation: number }>(`
        SELECT account_id AS accountId, session_id AS sessionId, generation
        FROM refresh_tokens JOIN sessions ON sessions.id = session_id
        WHERE hash = ? AND expires_at > ?
      `)
      .get(hashOf(refreshToken), this.now())
    if (!row) return
    const { accountId, sessionId, generation } = row
    this.db
      .prepare('DELETE FROM refresh_tokens WHERE session_id = ? AND generation < ?')
      .run(sessionId, generation)
    return this.#issue(accountId, sessionId, generation + 1)
  }

  /** Returns the claims of an access token whose session is still active. */
  verify(accessToken: string): Claims | undefined {
    const claims = readAccessToken(accessToken, this.#key, this.now() / 1000)
    return claims && this.db.prepare('SELECT 1 FROM sessions WHERE id = ?').get(claims.sid)
      ? claims
      : undefined
  }

  /** Tells whether the account is signed in to the application. Only such an account may use or change keys. */
  isSignedIn(accountId: string): boolean {
    return this.db.prepare('SELECT 1 FROM sessions WHERE account_id = ?').get(accountId) !== undefined
  }

  end(sessionId: string) {
    this.db.prepare('DELETE FROM sessions WHERE id = ?').run(sessionId)
  }

  #issue(accountId: string, sessionId: string, generation: number): TokenPair {
    const refreshToken = newSecret()
    this.db
      .prepare('INSERT INTO refresh_tokens VALUES (?, ?, ?, ?)')
      .run(hashOf(refreshToken), sessionId, generation, this.now() + REFRESH_DAYS * MS_PER_DAY)
    const iat = Math.floor(this.now() / 1000)
    const claims = { sub: accountId, sid: sessionId, iat, exp: iat + this.accessTokenSeconds }
    return { access_token: writeAccessToken(claims, this.#key), refresh_token: refreshToken }
  }
}
