import { createContext } from 'react'
import { desktopAPI } from './bridge'
import { unwrapIpcResult } from './requests/ipc-result'

const WRITE_DELAY_MS = 300

/**
 * What an account has entered and neither saved nor discarded. The main process stores every change within a fraction
 * of a second, so that it outlives a crash. Local storage reaches the disk up to a minute later.
 */
export class UnsentInput {
  #values = new Map<string, unknown>()
  readonly #changedKeys = new Set<string>()
  #timer?: ReturnType<typeof setTimeout>

  constructor(private readonly accountId: string) {}

  /** Replaces what is known here by what the main process has stored. */
  async load() {
    this.flush()
    const { accountId } = this
    const stored = unwrapIpcResult(await desktopAPI.unsentInput.read({ accountId }), { silent: true })
    this.#values = new Map(Object.entries(stored ?? {}))
    if (!stored) this.#takeOverOldMessages()
  }

  get = <Value>(key: string) => this.#values.get(key) as Value | undefined

  /** Undefined removes the entry. */
  set(key: string, value: unknown) {
    if (value === this.#values.get(key)) return
    if (value === undefined) this.#values.delete(key)
    else this.#values.set(key, value)
    this.#changedKeys.add(key)
    this.#timer ??= setTimeout(() => this.flush(), WRITE_DELAY_MS)
  }

  hasBelow = (entry: string) => this.#keysBelow(entry).length > 0

  removeBelow(entry: string) {
    for (const key of this.#keysBelow(entry)) this.set(key, undefined)
  }

  #keysBelow = (entry: string) => [...this.#values.keys()].filter(key => key.startsWith(`${entry}.`))

  /** Stores the latest changes at once. */
  flush() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (!this.#changedKeys.size) return
    const keys = [...this.#changedKeys]
    this.#changedKeys.clear()
    const changes = Object.fromEntries(keys.map(key => [key, this.#values.get(key) ?? null]))
    desktopAPI.unsentInput
      .write({ accountId: this.accountId, changes })
      .then(reply => unwrapIpcResult(reply, { silent: true }))
      .catch(error => {
        console.error('Unsent input could not be stored:', error)
        for (const key of keys) this.#changedKeys.add(key) // The next change stores them, too.
      })
  }

  /** Earlier versions kept unsent messages in local storage. */
  #takeOverOldMessages() {
    for (const key of Object.keys(localStorage)) {
      const [, kind, accountId, brandId] = /^velmora_(unsent|outgoing|draft)_text:(.+):(.+)$/.exec(key) ?? []
      if (accountId !== this.accountId) continue
      this.set(`${brandId}.${kind}-message`, localStorage.getItem(key))
      localStorage.removeItem(key)
    }
  }
}

const accounts = new Map<string, UnsentInput>()

export function unsentInputOf(accountId: string) {
  let input = accounts.get(accountId)
  if (!input) accounts.set(accountId, (input = new UnsentInput(accountId)))
  return input
}

/** The input of the signed-in account. */
export const UnsentInputContext = createContext(new UnsentInput(''))

// Messages that a page sends while it is being unloaded are lost, so "pagehide" would be too late.
for (const event of ['beforeunload', 'visibilitychange'])
  addEventListener(event, () => {
    for (const input of accounts.values()) input.flush()
  })
