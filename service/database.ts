import {
  chmodSync,
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  openSync,
  rmSync,
  statSync,
} from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { isDamage } from '../common/database-files'
import { renameWithRetry } from '../common/files'
import type { ServiceRecovery } from '../common/local-service'

const withSideFiles = ['', '-wal', '-shm']

/** Opens the service's database, which only the user may read. Each domain creates and owns its tables. */
export function openDatabase(dataFolder: string) {
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
  const path = join(dataFolder, 'service.db')
  const backup = `${path}.backup`
  const { db, recovery } = openOrRecover(path, backup)
  let backups = Promise.resolve()
  return {
    db,
    recovery,
    /** Replaces the backup with a checked copy. Logs a failure instead of throwing. */
    backUp() {
      backups = backups
        .then(() => writeBackup(db, backup))
        .catch(error => console.error('Backup failed:', error))
      return backups
    },
    async close() {
      await backups
      db.close()
    },
  }
}

function openOrRecover(path: string, backup: string): { db: Database.Database; recovery?: ServiceRecovery } {
  const isLost = existsSync(backup) && !statSync(path, { throwIfNoEntry: false })?.size
  const sound = isLost ? undefined : openUnlessDamaged(path)
  if (sound) return { db: sound }

  setAside(path)
  if (existsSync(backup)) {
    copyFileSync(backup, `${path}.restored`)
    renameWithRetry(`${path}.restored`, path)
    const restored = openUnlessDamaged(path)
    if (restored) return { db: restored, recovery: 'restored' }
    setAside(path)
  }
  // Without the service nobody could sign in at all, so it starts empty.
  return { db: open(path), recovery: 'reset' }
}

function openUnlessDamaged(path: string) {
  try {
    return open(path)
  } catch (error) {
    if (!isDamage(error)) throw error
    console.error('The database is damaged:', error)
  }
}

/** Keeps the damaged file under another name, for rescue. */
function setAside(path: string) {
  let number = 1
  while (existsSync(`${path}.damaged-${number}`)) number++
  for (const part of withSideFiles)
    if (existsSync(path + part)) renameWithRetry(path + part, `${path}.damaged-${number}${part}`)
}

async function writeBackup(db: Database.Database, backup: string) {
  const copy = `${backup}.new`
  for (const part of withSideFiles) rmSync(copy + part, { force: true })
  closeSync(openSync(copy, 'a', 0o600))
  await db.backup(copy)
  open(copy).close() // Throws when the copy is damaged.
  renameWithRetry(copy, backup)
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
    // In kilobytes. Usage events are never read back, but would slowly fill the default cache of 16 MB.
    db.pragma('cache_size = -1000')
    const found = db.pragma('quick_check', { simple: true })
    if (found !== 'ok') throw new Database.SqliteError(String(found), 'SQLITE_CORRUPT')
    return db
  } catch (error) {
    db.close()
    throw error
  }
}
