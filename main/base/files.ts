import { mkdirSync, renameSync, rmSync, type Stats, statSync, writeFileSync } from 'node:fs'
import { copyFile, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { AppError } from '../../common/app-error'
import { sliceText } from '../../common/slice-text'
import { assertWritableFileName } from './file-names'

const RENAME_RETRY_DELAYS_MS = [10, 20, 40, 80, 150, 300]

/** Writes a temporary file and renames it, so that a reader sees the old content or the new, never a part. */
export function replaceFile(file: string, content: string | Uint8Array, mode?: number) {
  assertWritableFileName(basename(file))
  if (statIfThere(file)?.isDirectory()) throw new AppError('validation', 'Not a file')
  mkdirSync(dirname(file), { recursive: true })
  const temporary = temporaryPath(file)
  try {
    // Without the flush, a power cut after the rename could replace the old file with an empty one.
    writeFileSync(temporary, content, { mode, flush: true })
    renameWithRetry(temporary, file)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** Atomically replaces a file with a copy of another file, which may be large. */
export async function replaceByCopy(file: string, source: string) {
  const temporary = temporaryPath(file)
  try {
    await copyFile(source, temporary)
    renameWithRetry(temporary, file)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

/** On Windows a rename fails while a virus scanner or the search indexer briefly holds one of the files. */
export function renameWithRetry(from: string, to: string) {
  for (const delayMs of RENAME_RETRY_DELAYS_MS)
    try {
      return renameSync(from, to)
    } catch (error) {
      if (!['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delayMs)
    }
  renameSync(from, to)
}

/** Shortens long names, which would exceed the file system's limit once prefix and suffix are added. */
const temporaryPath = (file: string) =>
  join(dirname(file), `.tmp-${sliceText(basename(file), 0, 50)}-${process.pid}-${Date.now()}`)

/** Returns undefined for a path that does not exist or cannot be read. */
export function statIfThere(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}
