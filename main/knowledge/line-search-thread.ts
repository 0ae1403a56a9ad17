// Searches the lines of a brand's files. It runs in a thread because a user's pattern may never finish.
import { isUtf8 } from 'node:buffer'
import { readFile } from 'node:fs'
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
const FILES_READ_AT_ONCE = 64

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
  | { type: 'alive'; searchId: number }
  | { type: 'success'; searchId: number; data: FileMatches[] }
  | { type: 'failure'; searchId: number; error: string }

const post = (message: FromThread) => parentPort!.postMessage(message)
const running = new Map<number, AbortController>()

parentPort!.on('message', async (message: ToThread) => {
  const { searchId } = message
  if (message.type === 'abort') return running.get(searchId)?.abort()

  const abort = new AbortController()
  running.set(searchId, abort)
  // The timer also fires while a slow disk is awaited. Only a pattern that blocks the thread stops it.
  const sign = () => post({ type: 'alive', searchId })
  const signs = setInterval(sign, SIGN_INTERVAL_MS)
  sign()
  try {
    const folder = new KnowledgeFolder(message.userDataDir, message.options.brandId)
    post({ type: 'success', searchId, data: await search(folder, message.options, abort.signal) })
  } catch (error) {
    post({ type: 'failure', searchId, error: errorMessage(error) })
  } finally {
    clearInterval(signs)
    running.delete(searchId)
  }
})
post({ type: 'ready' })

async function search(folder: KnowledgeFolder, options: LineSearchOptions, signal: AbortSignal) {
  const matcher = createLineMatcher(options)
  const files = (await folder.listFiles(KNOWLEDGE_ROOT, isTextIndexable, () => {})).sort(
    new Intl.Collator().compare,
  )
  const results: FileMatches[] = []
  let remaining = options.limit
  let pieceStartedAt = performance.now()

  async function findLines(text: string) {
    const matches: LineMatch[] = []
    for (const [index, line] of text.split(/\r?\n/).entries()) {
      if (remaining === 0) break
      if (performance.now() - pieceStartedAt > SIGN_INTERVAL_MS) {
        await nextTurn(undefined, { signal })
        pieceStartedAt = performance.now()
      }
      if (!matcher.matches(line)) continue
      matches.push({ lineNumber: index + 1, lineContent: line, marks: matcher.highlightText(line) })
      remaining--
    }
    return matches
  }

  for (let first = 0; first < files.length && remaining > 0; first += FILES_READ_AT_ONCE) {
    signal.throwIfAborted()
    const batch = files.slice(first, first + FILES_READ_AT_ONCE)
    const contents = await Promise.all(batch.map(path => readIfPossible(folder.absolute(path))))
    for (const [index, filePath] of batch.entries()) {
      const bytes = contents[index]
      if (!bytes || (isUtf8(bytes) && !matcher.mayMatch(bytes))) continue
      const matches = await findLines(decodeText(bytes).replace(/^\uFEFF/, ''))
      const title = withoutExtension(posix.basename(filePath))
      if (matches.length) results.push({ itemId: filePath, title, filePath, matches })
    }
  }
  return results
}

/** The callback form is markedly faster than the promise form for many small files. */
const readIfPossible = (file: string) =>
  new Promise<Buffer | undefined>(resolve => readFile(file, (_, bytes) => resolve(bytes)))
