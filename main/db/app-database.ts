import { accessSync, chmodSync, constants, existsSync, mkdirSync, statfsSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Database, Options } from 'better-sqlite3'
import { AppError } from '../../common/app-error'
import { MS_PER_DAY } from '../../common/business-day'
import { errorCode, isDamage, sideFiles } from '../../common/database-files'
import { errorMessage } from '../../common/error-message'
import { renameWithRetry } from '../../common/files'
import { SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import { sliceText } from '../../common/slice-text'
import type { Track } from '../../common/usage-events'
import { getDatabasePath } from '../base/user-data'
import { copyChecked, deleteDatabase, findProblem } from './integrity'
import { type Log, migrate } from './migrations'
import { restoreFrom } from './restore'

/** The full check takes more than a second for a database of this size, and half a minute for 2 GB. */
const LARGE_BYTES = 100 * 1024 * 1024
const QUICK_BACKUP_BYTES = 200 * 1024 * 1024
const QUICK_BACKUP_MS = 6_000
/** Space that a backup leaves free for everything else. */
const SPACE_LEFT_BY_BACKUP = 200 * 1024 * 1024
/** Copying a large database again and again would keep the disk busy, or full. */
const BACKUP_RETRY_MS = 6 * 60 * 60_000

interface Dependencies {
  /** Called every time the database is opened. */
  userDataDir: () => string
  /** The folder of the main process's script, which is used to locate the migrations. */
  scriptDir: string
  /** Set only in a packaged build. */
  resourcesDir?: string
  track: Track
  log: Log
}

export type BackupOutcome = 'lacks-space' | undefined

/** Owns the application's one database file and the connection to it. */
export class AppDatabase {
  /** The time of the backup, if one has replaced a damaged database. */
  restoredFrom?: Date
  #connection?: Database
  #runningBackup?: Promise<BackupOutcome>
  #nextBackupTry = 0
  #file = ''
  #openFile!: (file: string, options?: Options) => Database

  constructor(private readonly dependencies: Dependencies) {}

  /** Opens or creates the database, restores the backup if it is damaged, and applies the migrations. */
  async initialize() {
    const { log, userDataDir } = this.dependencies
    // Imported lazily, so that a missing native binding fails this call instead of the module load.
    const { default: Database } = await import('better-sqlite3')
    this.#openFile = (file, options) => new Database(file, options)

    this.#file = getDatabasePath(userDataDir())
    const folder = dirname(this.#file)
    log.info('[AppDatabase] Database path:', this.#file)
    const migrations = this.#migrationsFolder()
    log.info(
      '[AppDatabase] Database folder exists:',
      existsSync(folder),
      'file exists:',
      existsSync(this.#file),
    )
    mkdirSync(folder, { recursive: true })

    const db = await this.#openSound()
    try {
      migrate(db, {
        folder: migrations,
        log,
        onFailure: (name, error) =>
          this.#report('migration', `${name}: ${errorMessage(error)}`, {
            error_code: errorCode(error) ?? 'SQLITE_ERROR',
          }),
      })
    } catch (error) {
      db.close()
      throw error
    }
    this.#connection = db
    setMode(this.#file, 0o600)
    setMode(folder, 0o700)
  }

  getInstance(): Database {
    if (!this.#connection) throw new AppError('query_failed', 'Database not initialized')
    return this.#connection
  }

  async close() {
    const db = this.#connection
    if (!db) return
    try {
      checkpointWal(db)
    } catch (error) {
      this.#report('wal_checkpoint', errorMessage(error))
    }
    this.#connection = undefined
    db.close()
  }

  /** Closes the file immediately. Changes still in the WAL are recovered at the next start. */
  forceCloseForExit() {
    const db = this.#connection
    this.#connection = undefined
    try {
      db?.close()
    } catch (error) {
      this.dependencies.log.error('[AppDatabase] forceCloseForExit failed:', error)
    }
  }

  /**
   * Replaces the backup with a checked copy when one is due. The database can be written to meanwhile. Logs a failure
   * instead of throwing, and returns whether the disk has no room for a copy.
   */
  backup(): Promise<BackupOutcome> {
    this.#runningBackup ??= this.#backUpIfDue().finally(() => {
      this.#runningBackup = undefined
    })
    return this.#runningBackup
  }

  /** Backs up before a quit, unless the database is too large to be copied and checked in a few seconds. */
  async backupIfQuick() {
    if ((sizeOf(this.#file) ?? 0) > QUICK_BACKUP_BYTES) return
    await Promise.race([this.backup(), sleep(QUICK_BACKUP_MS, undefined, { ref: false })])
  }

  /** A backup is due once a day, and as soon as the user has a brand while the backup has none. */
  #isBackupDue(db: Database) {
    if (ageMs(this.#backupFile) >= MS_PER_DAY) return true
    if (!hasUserBrand(db)) return false
    const backup = this.#openFile(this.#backupFile)
    try {
      return !hasUserBrand(backup)
    } catch {
      return true // The backup is unreadable.
    } finally {
      backup.close()
    }
  }

  async #backUpIfDue(): Promise<BackupOutcome> {
    const { log } = this.dependencies
    const db = this.#connection
    if (!db || performance.now() < this.#nextBackupTry) return
    const copy = `${this.#backupFile}.new`
    try {
      if (!this.#isBackupDue(db)) return
      const nextTry = performance.now() + BACKUP_RETRY_MS
      if (!this.#hasRoomForBackup()) {
        log.warn('[AppDatabase] There is not enough free space for a backup')
        this.#nextBackupTry = nextTry
        return 'lacks-space'
      }
      checkpointWal(db)
      this.#nextBackupTry = nextTry
      db.pragma('wal_autocheckpoint = 0') // Keep changes in the WAL, so that the file does not change.
      const problem = await copyChecked(this.#file, copy)
      if (!db.open) return void (await deleteDatabase(copy)) // Closing changed the file mid-copy.
      db.pragma('wal_autocheckpoint = 1000')
      if (problem) {
        log.warn('[AppDatabase] Backup integrity_check failed, removing corrupt backup:', problem)
        this.#report('backup', `Backup integrity_check failed: ${problem}`)
        return
      }
      renameWithRetry(copy, this.#backupFile)
      this.#nextBackupTry = 0
      log.info('[AppDatabase] Backup created and verified:', this.#backupFile)
    } catch (error) {
      if (db.open) db.pragma('wal_autocheckpoint = 1000')
      log.warn('[AppDatabase] Backup failed:', error)
      this.#report('backup', errorMessage(error))
    }
  }

  #hasRoomForBackup() {
    const { bavail, bsize } = statfsSync(dirname(this.#file))
    return bavail * bsize > (sizeOf(this.#file) ?? 0) + SPACE_LEFT_BY_BACKUP
  }

  get #backupFile() {
    return `${this.#file}.backup`
  }

  #migrationsFolder() {
    const { scriptDir, resourcesDir, log } = this.dependencies
    const candidates = ['db/migrations', 'migrations', '../db/migrations'].map(path => join(scriptDir, path))
    if (resourcesDir) candidates.push(join(resourcesDir, 'migrations'))
    const folder = candidates.find(existsSync) ?? candidates[0]
    log.info(
      `[AppDatabase] Migrations: ${folder} (script in ${scriptDir}, packaged: ${Boolean(resourcesDir)})`,
    )
    return folder
  }

  async #openSound(): Promise<Database> {
    const { log } = this.dependencies
    const size = sizeOf(this.#file)
    // Opening a missing or empty file would create a database, which the next start would take for the user's.
    const isLost = !size && existsSync(this.#backupFile)
    if (isLost) log.error('[AppDatabase] integrity_check: the file is missing or empty')
    const sound = isLost ? undefined : await this.#openUnlessDamaged(size)
    if (sound) return sound

    this.#report('integrity_check', 'integrity_check failed, attempting restore from backup', {}, size)
    log.error('[AppDatabase] integrity_check failed, attempting restore from backup')
    await this.#restore(size)
    const restored = this.#openFile(this.#file)
    configure(restored)
    log.warn(
      '[AppDatabase] integrity_check passed after restore from backup (business data may be up to 24h stale)',
    )
    this.#report('integrity_check', 'Restored from backup successfully', { is_recovered: true }, size)
    this.restoredFrom = stat(this.#backupFile)?.mtime
    return restored
  }

  async #openUnlessDamaged(size: number | undefined): Promise<Database | undefined> {
    const { log } = this.dependencies
    // SQLite opens a read-only file without complaint and then refuses every change.
    if (size !== undefined) accessSync(this.#file, constants.W_OK)
    const check = this.#wasCheckedLately(size) ? 'quick_check' : 'integrity_check'
    const db = this.#openFile(this.#file)
    try {
      configure(db)
      const problem = await findProblem(this.#file, check)
      if (!problem) {
        log.info('[AppDatabase] integrity_check: ok')
        return db
      }
      log.error('[AppDatabase] integrity_check:', problem)
    } catch (error) {
      if (!isDamage(error)) {
        db.close()
        throw error
      }
      log.error('[AppDatabase] integrity_check threw:', error)
    }
    this.#closeUnchanged(db)
  }

  /**
   * Every backup passes the full check, so a large database with a recent one is checked fully only after a sudden end,
   * which leaves the WAL behind. Otherwise each start of a heavy user would take half a minute.
   */
  #wasCheckedLately(size = 0) {
    const hasEndedSuddenly = sideFiles(this.#file).some(existsSync)
    return size >= LARGE_BYTES && !hasEndedSuddenly && ageMs(this.#backupFile) < 2 * MS_PER_DAY
  }

  /** Closes without modifying the file. The last connection to close checkpoints the WAL unless it is read-only. */
  #closeUnchanged(db: Database) {
    const reader = this.#openFile(this.#file, { readonly: true })
    try {
      reader.pragma('user_version')
    } catch {
      // The reader still counts as an open connection.
    }
    try {
      db.close()
      reader.close()
    } catch (error) {
      this.dependencies.log.error('[AppDatabase] Failed to close corrupted db:', error)
    }
  }

  async #restore(damagedSize?: number) {
    if (!existsSync(this.#backupFile))
      throw new AppError(
        'database_error',
        `[AppDatabase] Database corrupted and no backup exists at ${this.#backupFile}. ` +
          `Please remove the corrupted ${basename(this.#file)} and restart to create a fresh database.`,
        { damagedFiles: [this.#file] },
      )
    let problem: string | undefined
    try {
      problem = await restoreFrom(this.#backupFile, this.#file)
    } catch (error) {
      throw new AppError(
        'database_error',
        `[AppDatabase] Failed to restore from backup: ${errorMessage(error)}`,
        undefined,
        { cause: error },
      )
    }
    if (problem) {
      this.#report('integrity_check', 'Backup is also corrupted after restore', {}, damagedSize)
      throw new AppError(
        'database_error',
        '[AppDatabase] Backup is also corrupted. Please remove velmora.db and velmora.db.backup, then restart.',
        { damagedFiles: [this.#file, this.#backupFile] },
      )
    }
    this.dependencies.log.info('[AppDatabase] Restored velmora.db from backup')
  }

  #report(operation: string, message: string, properties = {}, size = sizeOf(this.#file)) {
    this.dependencies.track('sys_db_operation_error', {
      operation,
      db_file: basename(this.#file),
      error_code: 'SQLITE_ERROR',
      error_message: sliceText(message, 0, 500),
      db_file_size_bytes: size,
      is_recovered: false,
      ...properties,
    })
  }
}

export function configure(db: Database) {
  db.pragma('journal_mode = WAL')
  db.pragma('foreign_keys = ON')
  db.pragma('busy_timeout = 5000')
  db.pragma('synchronous = NORMAL')
  // Memory mapping cuts the time of searches over many answers to a third. An unreadable page would crash the
  // process, but the integrity check at start-up has already read every page.
  db.pragma('mmap_size = 1073741824')
}

/** Moves all changes from the WAL into the database file. */
function checkpointWal(db: Database) {
  const [{ busy }] = db.pragma('wal_checkpoint(TRUNCATE)') as [{ busy: number }]
  if (busy) throw new Error('Another program reads the database, so its log cannot be emptied')
}

const hasUserBrand = (db: Database) =>
  db.prepare('SELECT 1 FROM brands WHERE id <> ?').get(SYSTEM_BRAND_ID) !== undefined

const sizeOf = (file: string) => stat(file)?.size

/** A missing file, or one with a timestamp in the future, counts as infinitely old. */
function ageMs(file: string) {
  const age = Date.now() - (stat(file)?.mtimeMs ?? 0)
  return age < 0 ? Number.POSITIVE_INFINITY : age
}

function stat(file: string) {
  try {
    return statSync(file)
  } catch {
    return undefined
  }
}

function setMode(path: string, mode: number) {
  try {
    chmodSync(path, mode)
  } catch {
    // Some file systems do not support permission modes.
  }
}

let current: AppDatabase | undefined

/** Registers the single instance that start-up creates. */
export function setAppDatabase(database: AppDatabase) {
  current = database
}

/** Returns the open connection, for repositories and services that are created on demand. */
export function db(): Database {
  if (!current) throw new AppError('query_failed', 'Database not initialized')
  return current.getInstance()
}
