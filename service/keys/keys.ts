import type { Database } from 'better-sqlite3'
import { hashOf } from '../accounts/sessions'
import { ServiceError } from '../http/call'
import { keySetting, providerChatAccess, searchAccess } from '../providers/access'
import { complete } from '../providers/chat-completion'
import { ModelError } from '../providers/model-request'
import type { Provider } from '../providers/providers'
import type { RequestQueues } from '../providers/request-queue'
import type { Settings } from '../settings'

export interface KeyCheck {
  /** "untried": the provider couldn't be reached. "failed": it refused the request, but not because of the key. */
  outcome: 'works' | 'untried' | 'failed' | 'refused'
  message: string
}

export interface KeyStatus {
  hasKey: boolean
  /** A mistyped entry in the settings file, which keeps the platform inactive. */
  problem?: string
  hasOwnAddress: boolean
  /** Absent for a key that was written into the file by hand and never checked. */
  check?: KeyCheck
}

const CHECK_TIMEOUT_MS = 20_000
/** Covers the providers' key formats and excludes whatever could break out of a line of the settings file. */
const KEY_FORM = /^[\w.:/+=~-]{1,512}$/

/** The providers' keys, which live in the settings file, and the outcome of their last check. */
export class Keys {
  readonly #db: Database
  readonly #settings: Settings
  readonly #queues: RequestQueues

  constructor(db: Database, settings: Settings, queues: RequestQueues) {
    this.#db = db
    this.#settings = settings
    this.#queues = queues
    db.exec(`
      CREATE TABLE IF NOT EXISTS key_checks (
        provider TEXT PRIMARY KEY,
        key_hash TEXT NOT NULL,
        outcome TEXT NOT NULL,
        message TEXT NOT NULL
      )
    `)
  }

  status(provider: Provider): KeyStatus {
    const values = this.#settings.read()
    const key = values[keySetting(provider)]
    const { endpoint, problem } = searchAccess(values, provider)
    const check = this.#db
      .prepare<[string, string], KeyCheck>(
        'SELECT outcome, message FROM key_checks WHERE provider = ? AND key_hash = ?',
      )
      .get(provider.code, hashOf(key ?? ''))
    return {
      hasKey: Boolean(key),
      problem,
      hasOwnAddress: !!endpoint && endpoint.url !== provider.url,
      check,
    }
  }

  /** Tries the key with one small request and stores it, unless the provider refuses it. */
  async save(provider: Provider, pasted: string) {
    const key = pasted.trim().replace(/^Bearer\s+/i, '')
    if (!key) throw invalidKey('请先粘贴密钥')
    if (!KEY_FORM.test(key)) throw invalidKey('这不像是密钥：里面有空格、汉字或其他多余的字符。请重新复制')
    const check = await this.#check(provider, key)
    if (check.outcome === 'refused')
      throw invalidKey(`${provider.name} 拒绝了这个密钥，没有保存（${check.message}）`)
    this.#settings.write(keySetting(provider), key)
    this.#record(provider, key, check)
  }

  async recheck(provider: Provider) {
    const key = this.#settings.read()[keySetting(provider)]
    if (key) this.#record(provider, key, await this.#check(provider, key))
  }

  remove(provider: Provider) {
    this.#settings.write(keySetting(provider), '')
    this.#db.prepare('DELETE FROM key_checks WHERE provider = ?').run(provider.code)
  }

  async #check(provider: Provider, key: string): Promise<KeyCheck> {
    const values = { ...this.#settings.read(), [keySetting(provider)]: key }
    const { endpoint, problem = '' } = providerChatAccess(values, provider)
    if (!endpoint) return { outcome: 'untried', message: problem }
    try {
      const options = { ...endpoint.options, ...endpoint.traits.thinkingOff, max_tokens: 16 }
      const messages = [{ role: 'user', content: '你好' }]
      // The user is waiting for the outcome, so the time in the queue counts, too.
      const sender = this.#queues.openSender({ signal: AbortSignal.timeout(CHECK_TIMEOUT_MS) })
      await complete({ ...endpoint, options }, messages, sender)
      return { outcome: 'works', message: '' }
    } catch (error) {
      if (!(error instanceof ModelError)) throw error
      const { isKeyRefused, reason, message } = error
      const isOffline = reason === 'unreachable' || reason === 'time_out'
      return { outcome: isKeyRefused ? 'refused' : isOffline ? 'untried' : 'failed', message }
    }
  }

  #record({ code }: Provider, key: string, { outcome, message }: KeyCheck) {
    this.#db
      .prepare('INSERT OR REPLACE INTO key_checks VALUES (?, ?, ?, ?)')
      .run(code, hashOf(key), outcome, message)
  }
}

const invalidKey = (message: string) => new ServiceError(400, 'invalid_key', message)
