import { copyFileSync, existsSync, linkSync, renameSync } from 'node:fs'
import { copyChecked, deleteDatabase, sideFiles } from './integrity'

/**
 * Puts a copy of the backup in the place of a damaged database. Nothing changes before the copy has passed its
 * check; when it doesn't, the problem is the result.
 */
export async function restoreFrom(backup: string, damaged: string): Promise<string | undefined> {
  const copy = `${damaged}.restored`
  const problem = await copyChecked(backup, copy)
  if (problem) return problem
  await setAside(damaged)
  renameSync(copy, damaged)
}

/**
 * Gives the damaged file a second name, with its side files. It keeps the first one until the restored copy takes
 * that over, so that an interruption never leaves the application without a database.
 */
async function setAside(file: string) {
  const aside = `${file}.damaged`
  await deleteDatabase(aside)
  try {
    linkSync(file, aside)
  } catch {
    copyFileSync(file, aside) // not every file system knows links
  }
  sideFiles(file).forEach((sideFile, index) => {
    if (existsSync(sideFile)) renameSync(sideFile, sideFiles(aside)[index])
  })
}
