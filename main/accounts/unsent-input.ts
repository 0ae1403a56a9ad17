import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile, statIfThere } from '../../common/files'
import { readStoredJson } from '../base/stored-json'
import { getAccountsDir, getUnsentInputDir } from '../base/user-data'

const EXTENSION = '.json'

/**
 * What an account has entered in the window and neither saved nor discarded. Each entry has its own file, so that a
 * long one is not written again whenever another changes.
 */
export class UnsentInputFolder {
  constructor(private readonly folder: string) {}

  /** Returns null if nothing has ever been stored. */
  read(): Record<string, unknown> | null {
    if (!statIfThere(this.folder)) return null
    const keys = namesIn(this.folder)
      .filter(name => name.endsWith(EXTENSION))
      .map(name => name.slice(0, -EXTENSION.length))
    return Object.fromEntries(keys.map(key => [key, readStoredJson(this.#fileOf(key), null)]))
  }

  /** Null removes an entry. New texts are stored first, because a text can move from one entry to another. */
  write(changes: Record<string, unknown>) {
    const isRemoved = ([, value]: [string, unknown]) => value === null
    for (const [key, value] of Object.entries(changes).sort((a, b) => +isRemoved(a) - +isRemoved(b)))
      if (value === null) rmSync(this.#fileOf(key), { force: true })
      else replaceFile(this.#fileOf(key), JSON.stringify(value))
  }

  #fileOf = (key: string) => join(this.folder, key + EXTENSION)
}

/** Removes what all accounts have entered for a brand that was deleted. */
export function forgetUnsentInput(userDataDir: string, brandId: string) {
  for (const accountId of namesIn(getAccountsDir(userDataDir))) {
    const folder = getUnsentInputDir(userDataDir, accountId)
    for (const name of namesIn(folder))
      if (name.includes(brandId)) rmSync(join(folder, name), { force: true })
  }
}

const namesIn = (folder: string) => (statIfThere(folder)?.isDirectory() ? readdirSync(folder) : [])
