import { randomUUID } from 'node:crypto'
import type { ChatIndexEntry } from '../../common/chat-index'
import { log } from '../base/log'
import { readStoredJson, writeStoredJson } from '../base/stored-json'
import { getChatIndexPath } from '../base/user-data'

/**
 * The window reads an account's list of conversations, changes it and writes it back whole. A scheduled run may have
 * added its conversation in between: that one stays, though the written list lacks it.
 */
export class WindowChatIndex {
  /** The conversations that each window has read or written, by file: only those can it have deleted. */
  readonly #seen = new WeakMap<object, Map<string, Set<unknown>>>()

  read(window: object, file: string): unknown {
    const entries = readStoredJson(file, [])
    this.#seenBy(window).set(file, idsOf(entries))
    return entries
  }

  write(window: object, file: string, entries: unknown) {
    const written = idsOf(entries)
    const seen = new Set([...(this.#seenBy(window).get(file) ?? []), ...written])
    const added = listOf(readStoredJson(file, [])).filter(entry => !seen.has(idOf(entry)))
    writeStoredJson(file, Array.isArray(entries) ? [...added, ...entries] : entries)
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
const idsOf = (entries: unknown) => new Set(listOf(entries).map(idOf))

/** One account's list of conversations, for what adds to it in this process. */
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
}
