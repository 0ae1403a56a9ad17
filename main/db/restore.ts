import { copyFileSync, existsSync, linkSync } from 'node:fs'
import { sideFiles } from '../../common/database-files'
import { renameWithRetry } from '../../common/files'
import { copyChecked } from './integrity'

/**
 * Replaces a damaged database with a copy of the backup. If the copy fails its integrity check, changes nothing and
 * returns the problem.
 */
export async function restoreFrom(backup: string, damaged: string): Promise<string | undefined> {
  const copy = `${damaged}.restored`
  const problem = await copyChecked(backup, copy)
  if (problem) return problem
  setAside(damaged)
  renameWithRetry(copy, damaged)
}

/**
 * Preserves the damaged file and its side files under a second name. The original name stays until the restored copy
 * replaces it, so an interruption never leaves the application without a database.
 */
function setAside(file: string) {
  const aside = `${file}.damaged`
  keepEarlier(aside)
  if (existsSync(file))
    try {
      linkSync(file, aside)
    } catch {
      copyFileSync(file, aside) // Not every file system supports hard links.
    }
  renameAll(sideFiles(file), sideFiles(aside))
}

/** Gives the damaged file of an earlier restore a numbered name: it may hold data that was never recovered. */
function keepEarlier(aside: string) {
  const filesOf = (file: string) => [file, ...sideFiles(file)]
  let number = 1
  while (filesOf(`${aside}.${number}`).some(existsSync)) number++
  renameAll(filesOf(aside), filesOf(`${aside}.${number}`))
}

function renameAll(files: string[], newNames: string[]) {
  for (const [index, file] of files.entries()) if (existsSync(file)) renameWithRetry(file, newNames[index])
}
