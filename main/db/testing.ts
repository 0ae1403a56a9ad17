import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { migrate } from './migrations'

export const MIGRATIONS_DIR = join(import.meta.dirname, 'migrations')
/** The folder from which an `AppDatabase` locates the migrations. */
export const MAIN_DIR = dirname(import.meta.dirname)

/** Opens a real in-memory database with the application's schema. */
export function openTestDatabase() {
  const db = new Database(':memory:')
  db.pragma('foreign_keys = ON')
  migrateFully(db)
  return db
}

export function migrateFully(db: Database.Database, folder = MIGRATIONS_DIR) {
  migrate(db, {
    folder,
    log: silentLog,
    onFailure: (name, error) => {
      throw new Error(`${name}: ${error}`)
    },
  })
}

/** Inserts a brand, which nearly every other row needs as its owner. */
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
