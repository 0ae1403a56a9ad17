import { existsSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import Database from 'better-sqlite3'
import { isDamage, sideFiles } from '../../common/database-files'
import { renameWithRetry } from '../../common/files'
import { log } from '../log'

/**
 * Opens or creates a database file. Without a path the database lives in memory. A file that is too damaged to open
 * is kept under another name and replaced by an empty one, since the agent could otherwise never start again.
 */
export function openDatabase(path?: string, onReplaced?: () => void): Database.Database {
  if (!path) return new Database(':memory:')
  mkdirSync(dirname(path), { recursive: true })
  try {
    return openFile(path)
  } catch (error) {
    if (!isDamage(error)) throw error
    const aside = `${path}.damaged.${Date.now()}`
    log.error(`[Persistence] The database is damaged and moves to ${aside}:`, error)
    for (const file of [...sideFiles(path), path])
      if (existsSync(file))
        renameWithRetry(
          file,
          file.replace(path, () => aside),
        )
    onReplaced?.()
    return openFile(path)
  }
}

function openFile(path: string) {
  const db = new Database(path)
  try {
    db.pragma('journal_mode = WAL')
    // In kilobytes. Finished conversations are rarely read again, but would slowly fill the default cache of 16 MB.
    db.pragma('cache_size = -2000')
    return db
  } catch (error) {
    db.close()
    throw error
  }
}
