import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { ServiceError } from '../http/call'
import type { AccountIds } from './account-ids'
import { hashPassword, isPassword } from './passwords'

export interface Account {
  id: string
  /** A mobile number or any other name that the user chose. */
  name: string
  createdAt: string
}

const NAME_LIMITS = { min: 2, max: 50 }
const MIN_PASSWORD_LENGTH = 8
/** This many wrong passwords cause no delay. Each further one doubles the wait. */
const FREE_GUESSES = 5
const FIRST_WAIT_MS = 30_000
const LONGEST_WAIT_MS = 15 * 60_000
const isMobileNumber = (name: string) => /^1\d{10}$/.test(name)
/** Normalizes a name, so that "Lin" and "lin " are the same account. */
const keyOf = (name: string) => name.trim().normalize('NFKC').toLowerCase()

export class Accounts {
  readonly #wrongGuesses = new Map<string, { count: number; waitUntil: number }>()
  /** A dummy hash that is checked for unknown names, so that timing does not reveal which names exist. */
  #nobodysPassword?: Promise<string>

  constructor(
    private readonly db: Database,
    private readonly now: () => number,
    private readonly ids: AccountIds,
    private readonly onCreated: () => Promise<void>,
  ) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS accounts (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        name_key TEXT NOT NULL UNIQUE,
        password TEXT NOT NULL,
        created_at TEXT NOT NULL
      )
    `)
    const stored = db.prepare<[], { id: string; name_key: string }>('SELECT id, name_key FROM accounts').all()
    for (const { id, name_key } of stored) ids.remember(name_key, id)
  }

  get(id: string): Account | undefined {
    return this.db
      .prepare<[string], Account>('SELECT id, name, created_at AS createdAt FROM accounts WHERE id = ?')
      .get(id)
  }

  exist(): boolean {
    return this.db.prepare('SELECT 1 FROM accounts LIMIT 1').get() !== undefined
  }

  /** If the account exists already and the password is right, returns it. */
  async create(name: string, password: string): Promise<Account> {
    const shown = name.trim()
    if (shown.length < NAME_LIMITS.min || shown.length > NAME_LIMITS.max)
      throw new ServiceError(
        400,
        'account_name',
        `账户名需要 ${NAME_LIMITS.min} 到 ${NAME_LIMITS.max} 个字符`,
      )
    if (password.length < MIN_PASSWORD_LENGTH)
      throw new ServiceError(400, 'account_password', `密码至少需要 ${MIN_PASSWORD_LENGTH} 个字符`)

    const account = {
      id: this.ids.idFor(keyOf(name)),
      name: shown,
      createdAt: new Date(this.now()).toISOString(),
    }
    // Comes first, because after a failure here the user must be able to try the same name again.
    this.ids.remember(keyOf(name), account.id)
    const { changes } = this.db
      .prepare('INSERT OR IGNORE INTO accounts VALUES (?, ?, ?, ?, ?)')
      .run(account.id, shown, keyOf(name), await hashPassword(password), account.createdAt)
    // A double click on the button, or reloading the next page, sends the form again.
    if (!changes)
      return this.signIn(name, password).catch(cause => {
        throw new ServiceError(409, 'account_name', '这个账户名已经有人使用，请换一个或直接登录', { cause })
      })
    await this.onCreated()
    return account
  }

  /** Returns the account with that name and password. After several wrong passwords, further attempts are delayed. */
  async signIn(name: string, password: string): Promise<Account> {
    const key = keyOf(name)
    if (!key) throw new ServiceError(400, 'account_name', '请输入账户名')
    if (!password) throw new ServiceError(400, 'account_password', '请输入密码')
    const wait = (this.#wrongGuesses.get(key)?.waitUntil ?? 0) - this.now()
    if (wait > 0) throw new ServiceError(429, 'account_locked', `密码输错次数过多，请 ${inWords(wait)}后再试`)

    const row = this.db
      .prepare<[string], { id: string; password: string }>(
        'SELECT id, password FROM accounts WHERE name_key = ?',
      )
      .get(key)
    // Count the attempt before the slow check, so that concurrent attempts cannot bypass the limit.
    this.#countGuess(key)
    const right = await isPassword(
      password,
      row?.password ?? (await (this.#nobodysPassword ??= hashPassword(randomUUID()))),
    )
    if (!row || !right) throw new ServiceError(401, 'account_credentials', '账户名或密码不正确')
    this.#wrongGuesses.delete(key)
    return this.get(row.id)!
  }

  #countGuess(key: string) {
    for (const [name, { waitUntil }] of this.#wrongGuesses)
      if (waitUntil < this.now() - LONGEST_WAIT_MS) this.#wrongGuesses.delete(name)
    const count = (this.#wrongGuesses.get(key)?.count ?? 0) + 1
    const wait =
      count < FREE_GUESSES ? 0 : Math.min(FIRST_WAIT_MS * 2 ** (count - FREE_GUESSES), LONGEST_WAIT_MS)
    this.#wrongGuesses.set(key, { count, waitUntil: this.now() + wait })
  }
}

/** Converts an account to the form that the application's window expects. */
export const toUser = ({ id, name, createdAt }: Account) => ({
  id,
  phone: isMobileNumber(name) ? name : '',
  ...(!isMobileNumber(name) && { name }),
  created_at: createdAt,
})

const inWords = (ms: number) =>
  ms < 60_000 ? `${Math.ceil(ms / 1000)} 秒` : `${Math.ceil(ms / 60_000)} 分钟`
