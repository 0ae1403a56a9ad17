import { mkdirSync, renameSync, rmSync, type Stats, statSync, writeFileSync } from 'node:fs'
import { copyFile, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { AppError } from '../../common/app-error'

/** Writes beside the file and renames: a reader sees the old content or the new, never a part. */
export function replaceFile(file: string, content: string | Uint8Array, mode?: number) {
  if (statIfThere(file)?.isDirectory()) throw new AppError('validation', 'Not a file')
  mkdirSync(dirname(file), { recursive: true })
  const temporary = temporaryPath(file)
  try {
    // Flushed, or a power cut after the renaming could leave an empty file in the old one's place.
    writeFileSync(temporary, content, { mode, flush: true })
    renameSync(temporary, file)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** The same for the content of another file, which may be large. */
export async function replaceByCopy(file: string, source: string) {
  const temporary = temporaryPath(file)
  try {
    await copyFile(source, temporary)
    await rename(temporary, file)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

/** Long names are cut: with the rest they could become too long for the file system. */
const temporaryPath = (file: string) =>
  join(dirname(file), `.tmp-${basename(file).slice(0, 50)}-${process.pid}-${Date.now()}`)

/** Nothing for a path that doesn't exist or can't be looked at. */
export function statIfThere(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}
