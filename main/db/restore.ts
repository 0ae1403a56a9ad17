import { copyFileSync, existsSync, linkSync, renameSync } from 'node:fs'
import { copyChecked, sideFiles } from './integrity'

/**
 * Puts a copy of the backup in the place of a damaged database. Nothing changes before the copy has passed its
 * check; when it doesn't, the problem is the result.
 */
export async function restoreFrom(backup: string, damaged: string): Promise<string | undefined> {
  const copy = `${damaged}.restored`
  const problem = await copyChecked(backup, copy)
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
  for (const [index, file] of files.entries()) if (existsSync(file)) renameSync(file, newNames[index])
}
