import { setImmediate as nextTurn } from 'node:timers/promises'
import { SqliteError } from 'better-sqlite3'
import { statIfThere } from '../../common/files'
import { isSupportedFile } from '../../common/knowledge'
import { isBelow, KNOWLEDGE_ROOT, type KnowledgePath } from '../../common/knowledge-path'
import type { StartupReport } from '../../common/knowledge-records'
import { log } from '../base/log'
import type { KnowledgeRepo, KnowledgeRow } from '../db/knowledge-repo'
import { type DocumentIndexer, isUpToDate, updateIndex } from './document-indexer'
import type { KnowledgeFolder } from './folder'
import type { SafeWrites } from './safe-writes'

interface Dependencies {
  repo: KnowledgeRepo
  indexer: DocumentIndexer
  safeWrites: SafeWrites
  /** Aborts at shutdown. */
  signal: AbortSignal
}

/** Compares a brand's whole index with its folder. The work goes file by file, so other requests are not held up. */
export class IndexUpkeep {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Finishes or removes interrupted writes, and takes in new, changed and deleted files. Only changed files are read. */
  async startupVerifyAndRepair(folder: KnowledgeFolder): Promise<StartupReport> {
    const { repo, indexer, safeWrites, signal } = this.#dependencies
    const { brandId } = folder
    const start = new Date()
    await folder.removeLeftovers()
    safeWrites.repairPendingCommits(folder)
    await updateIndex(() => indexer.followRenamedDocuments(folder))

    const { files, isHidden } = await listIndexable(folder)
    signal.throwIfAborted()
    const live = repo.list(brandId).filter(row => row.status !== 'deleted' && !isHidden(row))
    const rows = new Map(live.map(row => [row.file_path, row]))
    let driftedCount = 0
    let repairedCount = 0
    // A renamed file is found under its new name before its old one is missed.
    for (const path of new Set([...files, ...rows.keys()])) {
      await nextTurn(undefined, { signal })
      const row = rows.get(path)
      if (row?.status === 'archived') continue
      if (row && files.has(path) && isUpToDate(row, statIfThere(folder.absolute(path)))) continue
      const outcome = await indexer.syncForeignFile(folder, path, start).catch(error => {
        log.warn(`[FileWatcherSync] Failed to repair ${path}:`, error)
        return 'failed'
      })
      if (!row || outcome === 'unchanged') continue
      driftedCount++
      if (outcome !== 'failed') repairedCount++
    }
    if (driftedCount)
      log.info(
        `[FileWatcherSync] Found ${driftedCount} drifted items for brand ${brandId}, repaired ${repairedCount}`,
      )
    const { totalItems, healthy, broken } = this.getIndexStatus(brandId)
    return { brandId, driftedCount, repairedCount, totalItems, healthy, broken }
  }

  /** Indexes every file anew and drops the rows without one. An unreadable file keeps its old chunks. */
  async reindex(folder: KnowledgeFolder) {
    const { repo, indexer, signal } = this.#dependencies
    if (!folder.has(KNOWLEDGE_ROOT))
      return log.info(`[DocumentIndexer] Knowledge directory not found: ${folder.absolute(KNOWLEDGE_ROOT)}`)

    // A row tells where its document has gone, until it is dropped.
    await updateIndex(() => indexer.followRenamedDocuments(folder))
    // The rows are read first, so that a document created during the listing is not taken for a vanished one.
    const rows = repo.list(folder.brandId)
    const { files, isHidden } = await listIndexable(folder)
    for (const row of rows.filter(row => !files.has(row.file_path) && !isHidden(row))) {
      await nextTurn(undefined, { signal })
      await indexer.forget(row)
    }
    const failed: string[] = []
    for (const path of files) {
      await nextTurn(undefined, { signal })
      await indexer.reindexItemByPath(folder, path).catch(error => {
        if (error instanceof SqliteError) throw error
        log.warn(`[DocumentIndexer] Pre-flight read failed for ${path}: ${error.message}`)
        failed.push(path)
      })
    }
    if (failed.length)
      log.warn(
        `[DocumentIndexer] reindex: ${failed.length} file(s) failed, old index preserved: ${failed.join(', ')}`,
      )
  }

  getIndexStatus(brandId: string) {
    const counts = { pending: 0, indexing: 0, completed: 0, failed: 0, skipped: 0 }
    let totalItems = 0
    for (const { status, count } of this.#dependencies.repo.countByIndexStatus(brandId)) {
      counts[status] = count
      totalItems += count
    }
    return { brandId, totalItems, ...counts, healthy: counts.completed, broken: counts.failed }
  }
}

/** Also tells which rows lie in a folder that may not be read. Nothing is known about their files. */
async function listIndexable(folder: KnowledgeFolder) {
  const unreadable: KnowledgePath[] = []
  const files = await folder.listFiles(KNOWLEDGE_ROOT, isSupportedFile, path => unreadable.push(path))
  const isHidden = ({ file_path }: KnowledgeRow) => unreadable.some(path => isBelow(file_path, path))
  return { files: new Set(files), isHidden }
}
