import { statfsSync } from 'node:fs'
import { getUserDataDir } from './user-data'

const FULL_CODES = ['ENOSPC', 'EDQUOT', 'SQLITE_FULL']
const NEARLY_NO_SPACE_BYTES = 1024 * 1024

/** Tells whether the error, or one of its causes, comes from a full disk. */
export function isDiskFull(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const code = String((error as NodeJS.ErrnoException).code)
  // SQLite reports a full disk as a general I/O error when it cannot grow its side files.
  const isAmbiguous = /^SQLITE_(IOERR|CANTOPEN)/.test(code)
  return FULL_CODES.includes(code) || (isAmbiguous && hasNoFreeSpace()) || isDiskFull(error.cause)
}

function hasNoFreeSpace() {
  try {
    const { bavail, bsize } = statfsSync(getUserDataDir())
    return bavail * bsize < NEARLY_NO_SPACE_BYTES
  } catch {
    return false
  }
}
