import { join } from 'node:path'
import Database from 'better-sqlite3'
import { migrate } from './migrations'

export const MIGRATIONS_DIR = join(import.meta.dirname, 'migrations')

/** A real database in memory with the schema of the application; a failing migration throws. */
export function openTestDatabase() {
  const db = new Database(':memory:')
  db.pragma('foreign_keys = ON')
  migrate(db, {
    folder: MIGRATIONS_DIR,
    log: silentLog,
    onFailure: (name, error) => {
      throw new Error(`${name}: ${error}`)
    },
  })
  return db
}

/** Nearly every row belongs to a brand. */
export function insertBrand(db: Database.Database, id: string, name = id) {
  const now = new Date().toISOString()
  db.prepare('INSERT INTO brands (id, name, created_at, updated_at) VALUES (?, ?, ?, ?)').run(
    id,
    name,
    now,
    now,
  )
  return id
}

export const silentLog = { info() {}, warn() {}, error() {} }
