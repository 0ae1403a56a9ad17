import { randomUUID } from 'node:crypto'
import type { ChatIndexEntry } from '../../common/chat-index'
import { log } from '../base/log'
import { readStoredJson, writeStoredJson } from '../base/stored-json'
import { getChatIndexPath } from '../base/user-data'

/**
 * Merges the window's writes into an account's conversation list. The window writes the whole list back, so a
 * conversation that a scheduled run added since the window's last read must be preserved, and so must a run's error.
 */
export class WindowChatIndex {
  /** The conversations that each window has read or written, by file. A window can only have deleted one of these. */
  readonly #seen = new WeakMap<object, Map<string, Set<unknown>>>()

  read(window: object, file: string): unknown {
    const entries = readStoredJson(file, [])
    this.#seenBy(window).set(file, idsOf(entries))
    return entries
  }

  write(window: object, file: string, entries: unknown) {
    const written = idsOf(entries)
    const seen = new Set([...(this.#seenBy(window).get(file) ?? []), ...written])
    const stored = listOf(readStoredJson(file, []))
    const added = stored.filter(entry => !seen.has(idOf(entry)))
    const errors = new Map(stored.map(entry => [idOf(entry), runErrorOf(entry)]))
    const withError = (entry: object) => ({ runError: errors.get(idOf(entry)), ...entry })
    writeStoredJson(file, Array.isArray(entries) ? [...added, ...entries.map(withError)] : entries)
    this.#seenBy(window).set(file, seen)
  }

  #seenBy(window: object) {
    let files = this.#seen.get(window)
    if (!files) this.#seen.set(window, (files = new Map()))
    return files
  }
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const idOf = (entry: unknown) => (entry as ChatIndexEntry | null)?.threadId
const runErrorOf = (entry: unknown) => (entry as ChatIndexEntry | null)?.runError
const idsOf = (entries: unknown) => new Set(listOf(entries).map(idOf))

/** Gives code in the main process access to one account's conversation list. */
export class ChatIndexRepo {
  readonly #file: string

  constructor(userDataDir: string, accountId: string) {
    this.#file = getChatIndexPath(userDataDir, accountId)
  }

  load = () => readStoredJson(this.#file, []) as ChatIndexEntry[]

  create({
    threadId = randomUUID(),
    title,
    brandId,
    source,
  }: Pick<ChatIndexEntry, 'title' | 'brandId' | 'source'> & { threadId?: string }): ChatIndexEntry {
    const now = new Date().toISOString()
    const entry = { threadId, title, brandId, source, createdAt: now, updatedAt: now }
    writeStoredJson(this.#file, [entry, ...this.load()])
    log.info('[ChatIndexRepo] 创建对话条目:', threadId, title)
    return entry
  }

  setRunError(threadId: string, runError: string) {
    const entries = this.load()
    const index = entries.findIndex(entry => entry.threadId === threadId)
    if (index >= 0) writeStoredJson(this.#file, entries.with(index, { ...entries[index], runError }))
  }
}
