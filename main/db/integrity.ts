import { closeSync, constants, copyFileSync, fsyncSync, openSync, rmSync, utimesSync } from 'node:fs'
import type { Database } from 'better-sqlite3'

/** The engine keeps these beside the database; a log left behind is replayed over whatever takes its place. */
export const sideFiles = (file: string) => [`${file}-wal`, `${file}-shm`]

/** What the engine's check finds first; nothing when the database is sound. */
export function integrityProblem(db: Database): string | undefined {
  // The check looks every row up in every index: with room for their pages it takes two thirds of the time.
  const cacheSize = db.pragma('cache_size', { simple: true })
  db.pragma('cache_size = -131072')
  const result = String(db.pragma('integrity_check(1)', { simple: true }))
  db.pragma(`cache_size = ${cacheSize}`)
  return result === 'ok' ? undefined : result
}

/** The file itself is damaged. After a lock, a read error or a full disk it may be as good as ever. */
export const isDamage = (error: unknown) => /^SQLITE_(CORRUPT|NOTADB)/.test(errorCode(error) ?? '')

export const errorCode = (error: unknown) => {
  const code = (error as { code?: unknown } | null)?.code
  return typeof code === 'string' ? code : undefined
}

/**
 * Copies a database file and checks the copy, which then is safe on the disk. A copy with a problem is deleted and
 * the problem is the result.
 */
export function copyChecked(from: string, to: string, open: (file: string) => Database) {
  const discard = () => {
    for (const file of [to, ...sideFiles(to)]) rmSync(file, { force: true })
  }
  discard()
  try {
    copyFileSync(from, to, constants.COPYFILE_FICLONE)
    flush(to)
    const copy = open(to)
    try {
      const problem = integrityProblem(copy)
      if (!problem) return
      discard()
      return problem
    } finally {
      copy.close()
    }
  } catch (error) {
    discard()
    if (isDamage(error)) return (error as Error).message
    throw error
  }
}

function flush(file: string) {
  const now = new Date()
  utimesSync(file, now, now) // a cloned file can keep the time of its original
  const handle = openSync(file, 'r+')
  fsyncSync(handle)
  closeSync(handle)
}
