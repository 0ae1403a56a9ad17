import { copyFileSync, existsSync, linkSync, renameSync, rmSync } from 'node:fs'
import type { Database } from 'better-sqlite3'
import { copyChecked, sideFiles } from './integrity'

/**
 * Puts a copy of the backup in the place of a damaged database. Nothing changes before the copy has passed its
 * check; when it doesn't, the problem is the result.
 */
export function restoreFrom(backup: string, damaged: string, open: (file: string) => Database) {
  const copy = `${damaged}.restored`
  const problem = copyChecked(backup, copy, open)
  if (problem) return problem
  setAside(damaged)
  renameSync(copy, damaged)
}

/**
 * Gives the damaged file a second name, with its side files. It keeps the first one until the restored copy takes
 * that over, so that an interruption never leaves the application without a database.
 */
function setAside(file: string) {
  const aside = `${file}.damaged`
  for (const old of [aside, ...sideFiles(aside)]) rmSync(old, { force: true })
  try {
    linkSync(file, aside)
  } catch {
    copyFileSync(file, aside) // not every file system knows links
  }
  sideFiles(file).forEach((sideFile, index) => {
    if (existsSync(sideFile)) renameSync(sideFile, sideFiles(aside)[index])
  })
}
