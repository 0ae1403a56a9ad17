import { readFileSync } from 'node:fs'
import { renameWithRetry, replaceFile, statIfThere } from '../../common/files'
import { log } from './log'

/** Returns the parsed file, or `empty` if it is missing. A file with invalid JSON is renamed and treated as missing. */
export function readStoredJson(file: string, empty: unknown): unknown {
  if (!statIfThere(file)?.isFile()) return empty
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error
    const kept = `${file}.damaged-${Date.now()}`
    renameWithRetry(file, kept)
    log.error(`[accounts] ${file} is no JSON and was set aside as ${kept}:`, error)
    return empty
  }
}

export const writeStoredJson = (file: string, value: unknown) =>
  replaceFile(file, JSON.stringify(value, null, 2))
