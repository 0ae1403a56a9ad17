import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { computeDocId, PUBLISH_IMAGES_CACHE_DIR } from '../../common/doc-id'
import { renameWithRetry, retryWhileInUse } from '../../common/files'
import type { WindowEvents } from '../../common/ipc/events'
import { movedPath } from '../../common/knowledge-path'
import { GeoArticlePublishesRepo } from '../db/geo-article-publishes-repo'
import { KnowledgeRepo } from '../db/knowledge-repo'

/**
 * Records and covers name their document by an id made from its path. They get the id of the new path, so that a
 * renamed document keeps its covers and is not published again without a hint. A deleted document takes its covers with
 * it, or the next one of its name would get them. The index still has the old paths. Returns the new ids by the old ones.
 */
export function followMovedDocuments(
  db: Database,
  knowledgeRoot: string,
  { brandId, moves }: WindowEvents['knowledge:moved'],
) {
  const index = new KnowledgeRepo(db)
  const records = new GeoArticlePublishesRepo(db)
  const coversOf = (docId: string) => join(knowledgeRoot, PUBLISH_IMAGES_CACHE_DIR, docId)
  const newDocIds = new Map<string, string>()
  const remove = (folder: string) => retryWhileInUse(() => rmSync(folder, { recursive: true, force: true }))
  for (const { from, to } of moves)
    for (const path of [from, ...index.listBelow(brandId, from).map(row => row.file_path)]) {
      const docId = computeDocId(path)
      const covers = coversOf(docId)
      if (!to) {
        remove(covers)
        continue
      }
      const newDocId = computeDocId(movedPath(path, from, to))
      newDocIds.set(docId, newDocId)
      records.changeDocId(brandId, docId, newDocId)
      // The documents of a merged folder have moved already, with their covers.
      if (!existsSync(covers)) continue
      remove(coversOf(newDocId))
      renameWithRetry(covers, coversOf(newDocId))
    }
  return newDocIds
}
