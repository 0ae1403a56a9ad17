import { chmodSync, closeSync, existsSync, mkdirSync, openSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'

/** All that the service keeps. Each domain makes and owns its tables; only the user may read the file. */
export function openDatabase(dataFolder: string) {
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
  const path = join(dataFolder, 'service.db')
  try {
    return open(path)
  } catch (error) {
    if (!isDamage(error)) throw error
    // Without the service nobody could sign in at all, so it begins anew and leaves the damaged file for rescue.
    const aside = `${path}.damaged-${Date.now()}`
    console.error(`The database is damaged and now lies at ${aside}:`, error)
    for (const part of ['', '-wal', '-shm'])
      if (existsSync(path + part)) renameSync(path + part, aside + part)
    return open(path)
  }
}

function open(path: string) {
  // SQLite gives its side files the mode of the database, so that must be right before the first write.
  closeSync(openSync(path, 'a', 0o600))
  chmodSync(path, 0o600)
  const db = new Database(path)
  try {
    db.pragma('journal_mode = WAL')
    db.pragma('synchronous = FULL')
    db.pragma('foreign_keys = ON')
    const found = db.pragma('quick_check', { simple: true })
    if (found !== 'ok') throw new Database.SqliteError(String(found), 'SQLITE_CORRUPT')
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

const isDamage = (error: unknown) =>
  error instanceof Database.SqliteError && /^SQLITE_(CORRUPT|NOTADB)/.test(error.code)
