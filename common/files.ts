import {
  accessSync,
  constants,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs'
import { copyFile, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { AppError } from './app-error'
import { assertWritableFileName } from './file-names'
import { sliceText } from './slice-text'

const RENAME_RETRY_DELAYS_MS = [10, 20, 40, 80, 150, 300]

/** Writes a temporary file and renames it, so that a reader sees the old content or the new, never a part. */
export function replaceFile(file: string, content: string | Uint8Array, mode?: number) {
  replaceIf(() => true, file, content, mode)
}

/**
 * Replaces a file by what `change` makes of its content, which is undefined while the file is missing. The changes of
 * one process take turns, because nothing is awaited. When another process has written the file in the meantime,
 * `change` is called again with the new content.
 */
export function changeFile(
  file: string,
  change: (content: Buffer | undefined) => string | Uint8Array,
  mode?: number,
) {
  let content: Buffer | undefined
  const isUnchanged = () => {
    const current = readIfThere(file)
    return current && content ? current.equals(content) : current === content
  }
  do content = readIfThere(file)
  while (!replaceIf(isUnchanged, file, change(content), mode))
}

/** Checks the condition when the new content is on disk, right before the file is replaced. */
function replaceIf(condition: () => boolean, file: string, content: string | Uint8Array, mode?: number) {
  assertWritableFileName(basename(file))
  const replaced = statIfThere(file)
  if (replaced?.isDirectory()) throw new AppError('validation', 'Not a file')
  // The rename would replace a read-only file, too.
  if (replaced) accessSync(file, constants.W_OK)
  mkdirSync(dirname(file), { recursive: true })
  const temporary = temporaryPath(file)
  try {
    // Without the flush, a power cut after the rename could replace the old file with an empty one.
    writeFileSync(temporary, content, { mode, flush: true })
    const isMet = condition()
    if (isMet) renameWithRetry(temporary, file)
    else rmSync(temporary)
    return isMet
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

function readIfThere(file: string): Buffer | undefined {
  try {
    return readFileSync(file)
  } catch (error) {
    // A folder is refused when it would be replaced.
    if (!['ENOENT', 'ENOTDIR', 'EISDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
  }
}
