import type { Database } from 'better-sqlite3'
import { type Call, cookie } from '../http/call'
import type { Account, Accounts } from './accounts'
import { hashOf, newSecret } from './sessions'

const DAYS = 90
const SECONDS_PER_DAY = 24 * 60 * 60

/** Tracks who is signed in to one site's web pages, using a cookie that only the server can read. */
export class WebSessions {
  constructor(
    private readonly db: Database,
    private readonly accounts: Accounts,
    private readonly now: () => number,
    private readonly cookieName: string,
  ) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS web_sessions (
        hash TEXT PRIMARY KEY,
        account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
        expires_at INTEGER NOT NULL
      )
    `)
    db.prepare('DELETE FROM web_sessions WHERE expires_at < ?').run(now())
  }

  account(call: Call): Account | undefined {
    const secret = cookie(call, this.cookieName)
    if (!secret) return
    const accountId = this.db
      .prepare<[string, number], string>(
        'SELECT account_id FROM web_sessions WHERE hash = ? AND expires_at > ?',
      )
      .pluck()
      .get(hashOf(secret), this.now())
    return accountId ? this.accounts.get(accountId) : undefined
  }

  /** Signs the account in and returns the cookie to send. */
  start(accountId: string): string {
    const secret = newSecret()
    const expiresAt = this.now() + DAYS * SECONDS_PER_DAY * 1000
    this.db.prepare('INSERT INTO web_sessions VALUES (?, ?, ?)').run(hashOf(secret), accountId, expiresAt)
    return this.#setCookie(secret, DAYS * SECONDS_PER_DAY)
  }

  end(call: Call): string {
    const secret = cookie(call, this.cookieName)
    if (secret) this.db.prepare('DELETE FROM web_sessions WHERE hash = ?').run(hashOf(secret))
    return this.#setCookie('', 0)
  }

  /** Signs the account out in every browser and on every site of the service. */
  endAll(accountId: string) {
    this.db.prepare('DELETE FROM web_sessions WHERE account_id = ?').run(accountId)
  }

  #setCookie(value: string, seconds: number) {
    return `${this.cookieName}=${value}; Max-Age=${seconds}; Path=/; HttpOnly; SameSite=Lax`
  }
}
