import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import Database from 'better-sqlite3'

/** Opens or creates a database file. Without a path the database lives in memory. */
export function openDatabase(path?: string): Database.Database {
  if (path) mkdirSync(dirname(path), { recursive: true })
  const db = new Database(path || ':memory:')
  try {
    db.pragma('journal_mode = WAL')
    return db
  } catch (error) {
    db.close()
    throw error
  }
}
