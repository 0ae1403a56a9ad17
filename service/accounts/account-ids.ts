import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../common/files'

/**
 * Remembers each account name's id outside the database. The application keeps conversations in a folder named by the
 * id, so an account that has to be created again after a loss of the database must get its old one.
 */
export class AccountIds {
  readonly #file: string
  readonly #ids: Map<string, string>

  constructor(dataFolder: string) {
    this.#file = join(dataFolder, 'account-ids.json')
    try {
      this.#ids = new Map(JSON.parse(readFileSync(this.#file, 'utf8')))
    } catch {
      this.#ids = new Map()
    }
  }

  /** Returns the id that the name had before, or a new one. */
  idFor(nameKey: string): string {
    return this.#ids.get(nameKey) ?? randomUUID()
  }

  remember(nameKey: string, id: string) {
    if (this.#ids.get(nameKey) === id) return
    replaceFile(this.#file, JSON.stringify([...this.#ids, [nameKey, id]]), 0o600)
    this.#ids.set(nameKey, id)
  }
}
