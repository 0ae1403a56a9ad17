import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { AppError } from '../../common/app-error'
import type { WindowEvents } from '../../common/ipc/events'
import { validateBrandId } from '../../common/ipc/guards'
import { type KnowledgePath, readKnowledgePath } from '../../common/knowledge-path'
import { MoveLog } from '../../common/move-log'
import { log } from '../base/log'
import type { Broadcast } from '../base/window-events'
import { KnowledgeRepo, type KnowledgeRow } from '../db/knowledge-repo'
import { BrandWatcher } from './brand-watcher'
import { ChangeSync } from './change-sync'
import { DocumentIndexer } from './document-indexer'
import { type SearchParameters, searchDocuments } from './document-search'
import { FileLocks } from './file-locks'
import { FileOperations } from './file-operations'
import { KnowledgeFolder } from './folder'
import { IndexUpkeep } from './index-upkeep'
import { toItem } from './item-records'
import { LineSearch } from './line-search'
import type { LineSearchOptions } from './line-search-thread'
import { SafeWrites, type UpsertRequest } from './safe-writes'
import { type SemanticDependencies, SemanticSteps } from './semantic-steps'
import { getTree } from './tree'

interface KnowledgeDependencies extends SemanticDependencies {
  db: Database
  /** The folder of the built threads; `out/main` in the application. */
  programDir: string
  broadcast: Broadcast
  /** Called when documents got another path or were deleted. */
  onMoved(change: WindowEvents['knowledge:moved']): void
}

export type Knowledge = ReturnType<typeof createKnowledge>

/** The brands' knowledge bases: their files, the index over them, both searches, and the watch of the open brand. */
export function createKnowledge(dependencies: KnowledgeDependencies) {
  const { db, userDataDir, programDir, broadcast, onMoved } = dependencies
  const shutdown = new AbortController()
  const { signal } = shutdown
  const repo = new KnowledgeRepo(db)
  const locks = new FileLocks()
  const moved = new MoveLog()
  /** The files have changed already, so a failure of what follows them, as on a full disk, is not the operation's own. */
  function report(change: WindowEvents['knowledge:moved']) {
    moved.add(change)
    try {
      onMoved(change)
    } catch (error) {
      log.error('[KnowledgeService] Not everything has followed the moved documents:', error)
    }
  }
  const indexer = new DocumentIndexer({ repo, locks, signal, report })
  const safeWrites = new SafeWrites(repo, locks)
  const upkeep = new IndexUpkeep({ repo, indexer, safeWrites, signal })
  const changes = new ChangeSync(indexer, signal)
  const semanticSteps = new SemanticSteps(dependencies)
  const lineSearch = new LineSearch(join(programDir, 'line-search-thread.js'), userDataDir)
  let watched: { watcher: BrandWatcher; checked: Promise<unknown> } | undefined

  function folderOf(brandId: string) {
    validateBrandId(brandId)
    return new KnowledgeFolder(userDataDir, brandId)
  }

  const watchOf = (brandId: string) =>
    watched?.watcher.folder.brandId === brandId && !watched.watcher.isClosed ? watched : undefined

  /** Logs a failure instead of throwing, since the index as it stands can still be searched. */
  const check = (folder: KnowledgeFolder) =>
    upkeep.startupVerifyAndRepair(folder).catch(error => {
      if (!signal.aborted) log.error(`[FileWatcherSync] Failed to check brand ${folder.brandId}:`, error)
    })

  async function unwatch() {
    const ended = watched
    watched = undefined
    await ended?.watcher.close()
  }

  function findRow(path: KnowledgePath, brandId?: string): KnowledgeRow {
    const row = brandId ? repo.find(brandId, path) : repo.findLastWritten(path)
    if (row) return row
    log.warn(`[KnowledgeService] Knowledge item with id "${path}" not found`)
    throw new AppError('not_found', 'Knowledge item not found', { resourceId: path })
  }

  const asDuplicate = (row: KnowledgeRow | undefined) =>
    row ? ({ exists: true, item: toItem(row) } as const) : ({ exists: false } as const)

  return {
    folderOf,
    indexer,
    getTree: (brandId: string) => getTree(folderOf(brandId)),
    filesOf: (brandId: string) =>
      new FileOperations(folderOf(brandId), repo, indexer, moves => report({ brandId, moves })),
    track: (brandId: string, path: KnowledgePath) => moved.track(brandId, path),

    get: (id: KnowledgePath, brandId?: string) => toItem(findRow(id, brandId)),
    getByPath(brandId: string, path: KnowledgePath) {
      const row = repo.find(brandId, path)
      return row && row.status !== 'deleted' ? toItem(row) : null
    },
    dedupFile: (brandId: string, hash: string) => asDuplicate(repo.findLive(brandId, 'content_hash', hash)),
    dedupUrl: (brandId: string, url: string) => asDuplicate(repo.findLive(brandId, 'canonical_url', url)),
    upsert: (request: UpsertRequest & { brandId: string }) =>
      safeWrites.upsert(folderOf(request.brandId), request),
    archive: async (brandId: string, id: KnowledgePath) => indexer.archive(findRow(id, brandId)),
    restore: async (brandId: string, id: KnowledgePath) =>
      indexer.restore(folderOf(brandId), findRow(id, brandId)),

    /** Full-text search. The folder of a brand that is not watched is checked for changes first. */
    async search(parameters: SearchParameters) {
      await (watchOf(parameters.brandId)?.checked ?? check(folderOf(parameters.brandId)))
      return searchDocuments(repo, semanticSteps, parameters)
    },
    searchLines: (options: LineSearchOptions) => lineSearch.search(options),

    rebuildIndex: (brandId: string) => upkeep.reindex(folderOf(brandId)),
    verify: (brandId: string) => upkeep.startupVerifyAndRepair(folderOf(brandId)),
    syncFileChange(brandId: string, filename: string) {
      const folder = folderOf(brandId)
      folder.resolveFolder(readKnowledgePath(filename))
      changes.handleKnowledgeFileChange(folder, filename)
    },

    /** Moves the one watch to this brand and checks its folder in the background. Resolves once changes are noticed. */
    async watch(brandId: string) {
      const folder = folderOf(brandId)
      if (!watchOf(brandId)) {
        void unwatch()
        try {
          const watcher = new BrandWatcher(folder, (eventType, filename) => {
            changes.handleKnowledgeFileChange(folder, filename)
            broadcast('brand-files:changed', { brandId, eventType, filename })
          })
          // The check starts after the watch, so that no change falls between the two.
          watched = { watcher, checked: watcher.ready.then(() => check(folder)) }
        } catch (error) {
          log.error(`Failed to initialize FSWatcher for brand ${brandId}:`, error)
        }
      }
      await watched?.watcher.ready
    },
    unwatch,

    /** Stops all background work. What was left undone is found by the next check. */
    async close() {
      shutdown.abort()
      lineSearch.close()
      await unwatch()
    },
  }
}
