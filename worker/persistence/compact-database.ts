import { setImmediate } from 'node:timers/promises'
import type { Database } from 'better-sqlite3'
import { omitMessagesFromCalls } from './pending-calls'

/** Files of version 0 store the whole conversation once more for each tool call and each step of a sub-agent. */
const FILE_VERSION = 1

const SUPERSEDED = [
  ['writes', "channel = '__pregel_tasks'"],
  ['checkpoints', "checkpoint_ns LIKE 'tools:%'"],
]
const HAS_SUCCESSOR = `EXISTS (
  SELECT 1 FROM checkpoints
  WHERE thread_id = old.thread_id AND checkpoint_ns = old.checkpoint_ns AND checkpoint_id > old.checkpoint_id
)`
const ROWS_PER_SLICE = 50

const LARGE_ROWS = 'SELECT rowid FROM checkpoints WHERE length(checkpoint) > 8192'

/** Gives back the disk space that a file of conversations does not need. Ends early when the file is closed. */
export async function compactDatabase(db: Database) {
  await setImmediate()
  if (!db.open) return
  const read = (pragma: string) => Number(db.pragma(pragma, { simple: true }))
  if (read('user_version') < FILE_VERSION) {
    for (const [table, condition] of SUPERSEDED) {
      await deleteRows(db, table, `${condition} AND ${HAS_SUCCESSOR}`)
      if (!db.open) return
    }
    for (const row of db.prepare<[], number>(LARGE_ROWS).pluck().all()) {
      shrinkCheckpoint(db, row)
      // The conversations go on meanwhile.
      await setImmediate()
      if (!db.open) return
    }
    db.pragma(`user_version = ${FILE_VERSION}`)
  }
  // VACUUM copies the used part of the file and blocks the conversations meanwhile, so that part must be the smaller one.
  if (read('freelist_count') > read('page_count') / 2) db.exec('VACUUM')
}

/** Years of conversations have gigabytes to delete, and the conversations go on meanwhile. */
async function deleteRows(db: Database, table: string, condition: string) {
  const rows = db.prepare(`SELECT rowid FROM ${table} AS old WHERE ${condition}`).pluck().all()
  const remove = db.prepare(
    `DELETE FROM ${table} AS old WHERE rowid IN (SELECT value FROM json_each(?)) AND ${condition}`,
  )
  for (let start = 0; start < rows.length && db.open; start += ROWS_PER_SLICE) {
    remove.run(JSON.stringify(rows.slice(start, start + ROWS_PER_SLICE)))
    await setImmediate()
  }
}

function shrinkCheckpoint(db: Database, row: number) {
  const stored = db
    .prepare<number, Buffer>('SELECT checkpoint FROM checkpoints WHERE rowid = ?')
    .pluck()
    .get(row)
  if (!stored) return
  const checkpoint = omitMessagesFromCalls(JSON.parse(stored.toString()))
  db.prepare('UPDATE checkpoints SET checkpoint = ? WHERE rowid = ?').run(
    Buffer.from(JSON.stringify(checkpoint)),
    row,
  )
}
