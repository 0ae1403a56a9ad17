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
import { exclusively } from './exclusively'
import { assertWritableFileName } from './file-names'
import { sliceText } from './slice-text'

const RETRY_DELAYS_MS = [10, 20, 40, 80, 150, 300]

/** Writes a temporary file and renames it, so that a reader sees the old content or the new, never a part. */
export function replaceFile(file: string, content: string | Uint8Array, mode?: number) {
  writeBeside(file, content, mode, temporary => renameWithRetry(temporary, file))
}

/**
 * Replaces a file by what `change` makes of its content, which is undefined while the file is missing. When somebody
 * else has written the file in the meantime, `change` is called again with the new content.
 */
export function changeFile(
  file: string,
  change: (content: Buffer | undefined) => string | Uint8Array,
  mode?: number,
) {
  let isReplaced = false
  while (!isReplaced) {
    const content = readIfThere(file)
    isReplaced = writeBeside(file, change(content), mode, temporary =>
      exclusively(() => {
        const current = readIfThere(file)
        const isUnchanged = current && content ? current.equals(content) : current === content
        if (isUnchanged) renameWithRetry(temporary, file)
        else rmSync(temporary)
        return isUnchanged
      }),
    )
  }
}

/** Hands over a temporary file with the new content, which `finish` renames or removes. */
function writeBeside<Result>(
  file: string,
  content: string | Uint8Array,
  mode: number | undefined,
  finish: (temporary: string) => Result,
) {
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
    return finish(temporary)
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

export const renameWithRetry = (from: string, to: string) => retryWhileInUse(() => renameSync(from, to))

/**
 * Renames or deletes files. On Windows that fails while another program has one of them open: briefly for a virus
 * scanner or the search indexer, but for as long as the user wants for a document in Word.
 */
export function retryWhileInUse(change: () => void) {
  for (const delayMs of RETRY_DELAYS_MS)
    try {
      return change()
    } catch (error) {
      if (!isRefusal(error)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delayMs)
    }
  try {
    change()
  } catch (error) {
    if (!isRefusal(error) || (error as NodeJS.ErrnoException).code === 'EACCES') throw error
    throw new AppError(
      'io_error',
      '文件可能正被其他程序使用，请关闭该程序后重试',
      { type: 'in_use' },
      { cause: error },
    )
  }
}

const isRefusal = (error: unknown) =>
  ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')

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
