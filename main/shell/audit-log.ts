import { appendFileSync } from 'node:fs'
import { log } from '../base/log'
import { getAuditLogPath } from '../base/user-data'

const FLUSH_INTERVAL_MS = 30_000

/** An append-only log of security events, with one JSON line each. Only the owner can read the file. */
export class SecurityAuditLogger {
  readonly #path: string
  #lines: string[] = []
  readonly #timer = setInterval(() => this.flush(), FLUSH_INTERVAL_MS).unref()

  constructor(userDataDir: string) {
    this.#path = getAuditLogPath(userDataDir)
  }

  log(type: string, details: Record<string, unknown>) {
    this.#lines.push(`${JSON.stringify({ type, timestamp: new Date().toISOString(), details })}\n`)
  }

  flush() {
    if (!this.#lines.length) return
    const text = this.#lines.join('')
    this.#lines = []
    try {
      appendFileSync(this.#path, text, { mode: 0o600 })
    } catch (error) {
      log.error('[audit-logger] Failed to write log:', error)
    }
  }

  destroy() {
    clearInterval(this.#timer)
    this.flush()
  }
}
