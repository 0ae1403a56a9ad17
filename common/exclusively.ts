import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'

let lock: Database.Database | undefined

/**
 * Runs the work while no other process of the application does the same. A database without content is the lock, because
 * the system releases it when its owner is killed.
 */
export function exclusively<Result>(work: () => Result): Result {
  lock ??= new Database(join(tmpdir(), `velmora-files-${process.getuid?.() ?? 'user'}.lock`))
  return lock.transaction(work).exclusive()
}
