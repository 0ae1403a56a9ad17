import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'

/** Names the lock file for the main process and its children. Tests share one in the system's temporary folder. */
export const LOCK_FILE_VARIABLE = 'VELMORA_FILE_LOCK'

let lock: Database.Database | undefined

/**
 * Runs the work while no other process of the application does the same. A database without content is the lock, because
 * the system releases it when its owner is killed.
 */
export function exclusively<Result>(work: () => Result): Result {
  lock ??= new Database(
    process.env[LOCK_FILE_VARIABLE] ?? join(tmpdir(), `velmora-files-${process.getuid?.() ?? 'user'}.lock`),
  )
  return lock.transaction(work).exclusive()
}
