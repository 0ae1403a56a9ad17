import { setImmediate as nextTurn } from 'node:timers/promises'
import { canHaveCompanion, isSupportedFile } from '../../common/knowledge'
import { isKnowledgePath, type KnowledgePath } from '../../common/knowledge-path'
import { log } from '../base/log'
import { type DocumentIndexer, updateIndex } from './document-indexer'
import type { KnowledgeFolder } from './folder'

/** Some editors save by deleting a file and renaming another one into its place. */
const VANISHED_GRACE_MS = 500
/** A renamed file can be noticed under its new name this long before its old one is missed. */
const RENAME_MS = 5000

const LOG_TEXTS = {
  added: 'Indexed new untracked file',
  updated: 'Knowledge file modified',
  removed: 'Knowledge file deleted',
}

interface Change {
  folder: KnowledgeFolder
  path: KnowledgePath
  noticedAt: number
  /** The file was missing before and has had its time to come back. */
  hasWaited?: boolean
}

/** Applies changes on disk to the index in the background, one file per turn of the event loop. */
export class ChangeSync {
  readonly #indexer: DocumentIndexer
  readonly #signal: AbortSignal
  readonly #waiting = new Map<string, Change>()
  readonly #renames = new Map<string, NodeJS.Timeout>()
  #isDraining = false

  constructor(indexer: DocumentIndexer, signal: AbortSignal) {
    this.#indexer = indexer
    this.#signal = signal
  }

  /** Queues the sync of a file, named relative to the brand's folder. Names that are not indexed are ignored. */
  handleKnowledgeFileChange(folder: KnowledgeFolder, filename: string) {
    if (!isKnowledgePath(filename)) return
    if (canHaveCompanion(filename)) this.#followRenamedDocuments(folder)
    if (!isSupportedFile(filename))
      return log.debug(`[FileWatcherSync] Non-indexable file change, skipping: ${filename}`)
    this.#enqueue({ folder, path: filename, noticedAt: Date.now() })
  }

  /** Waits until a rename is over, which is noticed as two changes. */
  #followRenamedDocuments(folder: KnowledgeFolder) {
    clearTimeout(this.#renames.get(folder.brandId))
    const follow = () => updateIndex(() => this.#indexer.followRenamedDocuments(folder))
    this.#renames.set(folder.brandId, setTimeout(follow, VANISHED_GRACE_MS).unref())
  }

  #enqueue(change: Change) {
    this.#waiting.set(change.folder.absolute(change.path), change)
    if (!this.#isDraining) void this.#drain()
  }

  async #drain() {
    this.#isDraining = true
    // A map's iterator also visits the entries that are added meanwhile.
    for (const key of this.#waiting.keys()) {
      await nextTurn()
      if (this.#signal.aborted) return
      const change = this.#waiting.get(key)!
      this.#waiting.delete(key)
      await this.#sync(change).catch(error =>
        log.warn(`[FileWatcher] Failed to sync knowledge file change: ${change.path}`, error),
      )
    }
    this.#isDraining = false
  }

  async #sync(change: Change) {
    const { folder, path, noticedAt, hasWaited } = change
    if (!hasWaited && !folder.has(path)) {
      setTimeout(() => this.#enqueue({ ...change, hasWaited: true }), VANISHED_GRACE_MS).unref()
      return
    }
    const outcome = await this.#indexer.syncForeignFile(
      folder,
      folder.resolve(path),
      new Date(noticedAt - RENAME_MS),
    )
    if (outcome !== 'unchanged') log.info(`[FileWatcherSync] ${LOG_TEXTS[outcome]}: ${path}`)
  }
}
