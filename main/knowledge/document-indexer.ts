import { readFileSync, type Stats, statSync } from 'node:fs'
import { posix } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { AppError } from '../../common/app-error'
import { decodeText } from '../../common/decode-text'
import { exclusively } from '../../common/exclusively'
import { renameWithRetry } from '../../common/files'
import type { WindowEvents } from '../../common/ipc/events'
import { isTextIndexable } from '../../common/knowledge'
import type { KnowledgePath } from '../../common/knowledge-path'
import { log } from '../base/log'
import { type KnowledgeRepo, type KnowledgeRow, storedKey } from '../db/knowledge-repo'
import { computeContentHash, splitIntoChunks } from './chunks'
import type { FileLocks } from './file-locks'
import { isMissing, type KnowledgeFolder } from './folder'
import { describePath, globalIndexVersion, newRow, nowISO } from './item-records'
import { findLeftCompanions } from './renamed-documents'

/** A transaction of this many chunks takes about ten milliseconds. */
const CHUNKS_PER_SLICE = 8

type SyncOutcome = 'unchanged' | 'added' | 'updated' | 'removed'

interface Dependencies {
  repo: KnowledgeRepo
  locks: FileLocks
  /** Aborts at shutdown. */
  signal: AbortSignal
  /** Called when another program has renamed or moved a file. */
  report(change: WindowEvents['knowledge:moved']): void
}

/**
 * Keeps the index in step with single files. The files are the truth: every write starts from what is on disk, so
 * repeating one is harmless.
 */
export class DocumentIndexer {
  readonly #repo: KnowledgeRepo
  readonly #locks: FileLocks
  readonly #signal: AbortSignal
  readonly #report: Dependencies['report']
  /** The indexing job in progress for each row. A job stops at its next slice once it is removed from here. */
  readonly #running = new Map<string, Generator>()
  /** The files whose earlier names have been found, by their rows and when those were added. */
  readonly #renamed = new Set<string>()

  constructor({ repo, locks, signal, report }: Dependencies) {
    this.#repo = repo
    this.#locks = locks
    this.#signal = signal
    this.#report = report
  }

  /** Makes the row of a path agree with its file. A text that has not changed is not indexed again. */
  syncFile(folder: KnowledgeFolder, path: KnowledgePath): Promise<SyncOutcome> {
    return this.#withFile(folder, path, async (file, row) => {
      if (!row || row.status === 'deleted') {
        await this.#write(newRow(folder.brandId, path), file)
        return 'added'
      }
      if (row.content_hash !== file.hash || (row.index_version ?? 0) < globalIndexVersion) {
        await this.#write(row, file)
        return 'updated'
      }
      if (!isUpToDate(row, file.stats)) this.#repo.update(row, indexedAs(file))
      return 'unchanged'
    })
  }

  /** Syncs a file that another program may have changed. A vanished one is looked for among those added since then. */
  async syncForeignFile(folder: KnowledgeFolder, path: KnowledgePath, since: Date): Promise<SyncOutcome> {
    const { brandId } = folder
    const outcome = await this.syncFile(folder, path)
    const row = outcome === 'removed' && this.#repo.find(brandId, path)
    const keyOf = ({ id, created_at }: KnowledgeRow) => `${created_at} ${id}`
    const renamed = row && this.#repo.listRenamed(row, since).find(other => !this.#renamed.has(keyOf(other)))
    if (renamed) {
      // A copy of the document that is deleted soon afterwards has not moved there, too.
      this.#renamed.add(keyOf(renamed))
      this.#report({ brandId, moves: [{ from: path, to: renamed.file_path }] })
    }
    return outcome
  }

  /** Lets companions follow the documents that another program has renamed or moved. */
  async followRenamedDocuments(folder: KnowledgeFolder) {
    const { brandId } = folder
    for (const companion of await findLeftCompanions(folder, this.#repo)) {
      // Another check may have been faster.
      if (this.#signal.aborted || !folder.has(companion.from)) continue
      exclusively(() => renameWithRetry(folder.absolute(companion.from), folder.absolute(companion.to)))
      this.#report({ brandId, moves: [companion] })
      this.move(brandId, [companion], 'markDeleted')
      await this.syncFile(folder, companion.to)
      log.info(`[DocumentIndexer] ${companion.from} has followed its document to ${companion.to}`)
    }
  }

  /** Replaces the row of a path with a new, active one, even when the text has not changed. */
  reindexItemByPath(folder: KnowledgeFolder, path: KnowledgePath): Promise<SyncOutcome> {
    return this.#withFile(folder, path, async file => {
      await this.#write(newRow(folder.brandId, path), file)
      return 'added'
    })
  }

  /** Marks the row of a path as deleted and removes its chunks. The file is not touched. */
  async delete(brandId: string, path: KnowledgePath) {
    const row = this.#repo.find(brandId, path)
    if (row && row.status !== 'deleted') await this.#retire(row, { status: 'deleted', deleted_at: nowISO() })
  }

  archive(row: KnowledgeRow) {
    return this.#retire(row, { status: 'archived' })
  }

  async restore(folder: KnowledgeFolder, row: KnowledgeRow) {
    if (row.status === 'active') return
    if (!folder.has(row.file_path)) {
      const details = { filename: posix.basename(row.file_path), resourceId: row.file_path }
      throw new AppError('not_found', 'File not found', details)
    }
    await this.#withFile(folder, row.file_path, async file => {
      await this.#write({ ...row, status: 'active', deleted_at: null }, file)
      return 'added'
    })
  }

  /** Removes a row for good. */
  async forget(row: KnowledgeRow) {
    await this.delete(row.brand_id, row.file_path)
    if (this.#repo.findByKey(row.id)?.status === 'deleted')
      this.#repo.transaction(() => this.#repo.remove(row.id))
  }

  /** Gives moved files' rows and chunks their new paths, all in one transaction. */
  move(
    brandId: string,
    moves: { from: KnowledgePath; to: KnowledgePath }[],
    oldRows: 'markDeleted' | 'remove',
  ) {
    const repo = this.#repo
    const now = nowISO()
    repo.transaction(() => {
      for (const { from, to } of moves) {
        const row = repo.find(brandId, from)
        if (from === to || !row || row.status === 'deleted') continue
        const moved = repo.save({ ...row, ...describePath(to), updated_at: now })
        repo.removeChunks(moved.id)
        repo.transferChunks(row.id, moved.id)
        if (oldRows === 'remove') repo.remove(row.id)
        else repo.update(row, { status: 'deleted', deleted_at: now, updated_at: now })
        for (const key of [row.id, moved.id]) this.#running.delete(key)
      }
    })
  }

  /** Runs the work under the file's lock. A missing file deletes the row; an unreadable one marks it as failed. */
  #withFile(
    folder: KnowledgeFolder,
    path: KnowledgePath,
    work: (file: ReadFile, row: KnowledgeRow | undefined) => Promise<SyncOutcome>,
  ) {
    return this.#locks.withFileLock(folder.absolute(path), async () => {
      this.#signal.throwIfAborted()
      const row = this.#repo.find(folder.brandId, path)
      let file: ReadFile
      try {
        folder.assertCase(path)
        file = readForIndex(folder.absolute(path))
      } catch (error) {
        if (!isMissing(error)) {
          if (row) this.#repo.update(row, { index_status: 'failed', updated_at: nowISO() })
          throw error
        }
        if (row?.status !== 'active' || row.index_status === 'pending') return 'unchanged'
        await this.delete(folder.brandId, path)
        return 'removed'
      }
      return work(file, row)
    })
  }

  #write(row: KnowledgeRow, file: ReadFile) {
    return this.#runInSlices(storedKey(row.brand_id, row.file_path), writeSteps(this.#repo, row, file))
  }

  #retire(row: KnowledgeRow, changes: Partial<KnowledgeRow>) {
    return this.#runInSlices(row.id, retireSteps(this.#repo, row, changes))
  }

  /** Runs each step in its own transaction, and lets other requests run between them. */
  async #runInSlices(key: string, steps: Generator) {
    this.#running.set(key, steps)
    try {
      while (this.#running.get(key) === steps && !this.#repo.transaction(() => steps.next().done))
        await nextTurn(undefined, { signal: this.#signal })
    } finally {
      if (this.#running.get(key) === steps) this.#running.delete(key)
    }
  }
}

/** Until the last step the row has no hash, so an interrupted write is repeated by the next sync. */
function* writeSteps(repo: KnowledgeRepo, fields: KnowledgeRow, file: ReadFile) {
  const row = repo.save({ ...fields, index_status: 'indexing', content_hash: null, updated_at: nowISO() })
  while (repo.removeChunks(row.id, CHUNKS_PER_SLICE) === CHUNKS_PER_SLICE) yield
  const chunks = splitIntoChunks(file.text)
  for (let first = 0; first < chunks.length; first += CHUNKS_PER_SLICE) {
    if (first > 0) yield
    repo.addChunks(row.id, first, chunks.slice(first, first + CHUNKS_PER_SLICE))
  }
  repo.update(row, indexedAs(file))
}

function* retireSteps(repo: KnowledgeRepo, row: KnowledgeRow, changes: Partial<KnowledgeRow>) {
  repo.update(row, { ...changes, updated_at: nowISO() })
  while (repo.removeChunks(row.id, CHUNKS_PER_SLICE) === CHUNKS_PER_SLICE) yield
}

/**
 * Updates the index after files have changed. A failure, as on a full disk, does not undo that, so the operation counts
 * as done. The next start brings the index up to date.
 */
export async function updateIndex(update: () => Promise<unknown>) {
  try {
    await update()
  } catch (error) {
    log.error('[DocumentIndexer] The index does not match the files:', error)
  }
}

type ReadFile = ReturnType<typeof readForIndex>

/** The time is taken before the text, so a change in between is noticed by the next check. */
function readForIndex(file: string) {
  const stats = statSync(file)
  const text = isTextIndexable(file) ? decodeText(readFileSync(file)) : ''
  return { stats, text, hash: computeContentHash(text) }
}

const indexedAs = ({ stats, hash }: ReadFile) =>
  ({
    index_status: 'completed',
    index_version: globalIndexVersion,
    content_hash: hash,
    file_mtime: stats.mtimeMs,
    file_size: stats.size,
  }) as const

/** Tells from time and size alone whether a row holds its file's text. */
export const isUpToDate = (row: KnowledgeRow, stats: Stats | undefined) =>
  row.index_status === 'completed' && row.file_mtime === stats?.mtimeMs && row.file_size === stats.size
