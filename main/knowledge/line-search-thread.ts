// Searches the lines of a brand's files. It runs in a thread because a user's pattern may never finish.
import { isUtf8 } from 'node:buffer'
import { closeSync, openSync, readFileSync, readSync } from 'node:fs'
import { posix } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { parentPort } from 'node:worker_threads'
import { decodeText } from '../../common/decode-text'
import { errorMessage } from '../../common/error-message'
import { isTextIndexable, withoutExtension } from '../../common/knowledge'
import { KNOWLEDGE_ROOT } from '../../common/knowledge-path'
import type { FileMatches, LineMatch } from '../../common/knowledge-records'
import { KnowledgeFolder } from './folder'
import { createLineMatcher, type LineQuery } from './line-matcher'

const SIGN_INTERVAL_MS = 25
const BATCH_BYTES = 4_000_000
/** Small enough to give a sign in time on a busy computer. */
const PIECE_BYTES = 250_000

export interface LineSearchOptions extends LineQuery {
  brandId: string
  /** The largest number of matching lines. */
  limit: number
}

export type ToThread =
  | { type: 'search'; searchId: number; userDataDir: string; options: LineSearchOptions }
  | { type: 'abort'; searchId: number }

export type FromThread =
  | { type: 'ready' }
  /** Reading and decoding files may take any time. Only a pattern can block the thread. */
  | { type: 'reading' | 'matching'; searchId: number }
  | { type: 'success'; searchId: number; data: FileMatches[] }
  | { type: 'failure'; searchId: number; error: string }

const post = (message: FromThread) => parentPort!.postMessage(message)
const running = new Map<number, AbortController>()

parentPort!.on('message', async (message: ToThread) => {
  const { searchId } = message
  if (message.type === 'abort') return running.get(searchId)?.abort()

  const abort = new AbortController()
  running.set(searchId, abort)
  try {
    const folder = new KnowledgeFolder(message.userDataDir, message.options.brandId)
    post({ type: 'success', searchId, data: await search(searchId, folder, message.options, abort.signal) })
  } catch (error) {
    post({ type: 'failure', searchId, error: errorMessage(error) })
  } finally {
    running.delete(searchId)
  }
})
post({ type: 'ready' })

async function search(
  searchId: number,
  folder: KnowledgeFolder,
  options: LineSearchOptions,
  signal: AbortSignal,
) {
  post({ type: 'reading', searchId })
  const matcher = createLineMatcher(options)
  const files = (await folder.listFiles(KNOWLEDGE_ROOT, isTextIndexable, () => {})).sort(
    new Intl.Collator().compare,
  )
  const results: FileMatches[] = []
  let mostPerFile = options.limit
  let signedAt = 0

  async function sign() {
    if (performance.now() - signedAt < SIGN_INTERVAL_MS) return
    await nextTurn(undefined, { signal })
    post({ type: 'matching', searchId })
    signedAt = performance.now()
  }

  async function findLines(text: Buffer) {
    const matches: LineMatch[] = []
    const isFull = () => matches.length >= mostPerFile
    let lineNumber = 1
    let countedUpTo = 0
    for (let start = 0; start < text.length && !isFull(); ) {
      await sign()
      const pieceEnd = endOfLine(text, start + PIECE_BYTES)
      const piece = text.toString('latin1', start, pieceEnd)
      matcher.hint.lastIndex = 0
      for (let hint = matcher.hint.exec(piece); hint && !isFull(); hint = matcher.hint.exec(piece)) {
        await sign()
        const position = start + hint.index
        const lineStart = position && text.lastIndexOf(LINE_FEED, position - 1) + 1
        const lineEnd = endOfLine(text, position)
        matcher.hint.lastIndex = lineEnd + 1 - start
        const match = matcher.match(text.toString('utf8', lineStart, lineEnd).replace(/\r$/, ''))
        if (!match) continue
        for (; countedUpTo < lineStart; lineNumber++) countedUpTo = endOfLine(text, countedUpTo) + 1
        matches.push({ lineNumber, ...match })
      }
      start = pieceEnd + 1
    }
    return matches
  }

  for (const batch of readInBatches(files.map(path => ({ path, file: folder.absolute(path) })))) {
    signedAt = 0
    for (const { path: filePath, text } of batch) {
      await sign()
      const matches = await findLines(text)
      const title = withoutExtension(posix.basename(filePath))
      if (matches.length) results.push({ itemId: filePath, title, filePath, matches })
      mostPerFile = shorten(results, options.limit)
      if (results.length >= options.limit) return results
    }
    post({ type: 'reading', searchId })
  }
  return results
}

/**
 * Removes matches from the files with the most of them, so that a large file does not hide the others. Returns how many
 * a further file may have.
 */
function shorten(results: FileMatches[], limit: number) {
  let total = results.reduce((sum, { matches }) => sum + matches.length, 0)
  const longest = () => results.reduce((a, b) => (b.matches.length > a.matches.length ? b : a)).matches
  if (total < limit || !total) return limit
  for (; total > limit; total--) longest().pop()
  return longest().length
}

const LINE_FEED = 10

function endOfLine(text: Buffer, position: number) {
  const end = text.indexOf(LINE_FEED, position)
  return end < 0 ? text.length : end
}

/** Reads files as UTF-8. All batches share one buffer, because fresh memory costs more time than reading a file. */
function* readInBatches<File extends { file: string }>(files: File[]) {
  const buffer = Buffer.allocUnsafeSlow(BATCH_BYTES)
  let batch: (File & { text: Buffer })[] = []
  let used = 0
  for (const file of files)
    try {
      let size = readInto(buffer.subarray(used), file.file)
      if (used + size === buffer.length) {
        yield batch
        batch = []
        used = 0
        size = readInto(buffer, file.file)
      }
      const bytes = size < buffer.length ? buffer.subarray(used, used + size) : readFileSync(file.file)
      batch.push({ ...file, text: toUtf8(bytes) })
      used += size
    } catch {
      // The file may not be read, or has just been deleted.
    }
  yield batch
}

/** Returns the buffer's length if the file does not fit. */
function readInto(buffer: Buffer, file: string) {
  const descriptor = openSync(file, 'r')
  try {
    return readSync(descriptor, buffer)
  } finally {
    closeSync(descriptor)
  }
}

function toUtf8(bytes: Buffer) {
  const text = isUtf8(bytes) ? bytes : Buffer.from(decodeText(bytes))
  return text.toString('utf8', 0, 3) === '\uFEFF' ? text.subarray(3) : text
}
