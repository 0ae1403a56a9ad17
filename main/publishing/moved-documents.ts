import { existsSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { computeDocId, PUBLISH_IMAGES_CACHE_DIR } from '../../common/doc-id'
import { statIfThere } from '../../common/files'
import type { WindowEvents } from '../../common/ipc/events'
import { movedPath, pathInKnowledge } from '../../common/knowledge-path'
import { GeoArticlePublishesRepo } from '../db/geo-article-publishes-repo'
import { KnowledgeRepo } from '../db/knowledge-repo'

/**
 * Records and covers name their document by an id made from its path. They get the id of the new path, so that a
 * renamed document keeps its covers and is not published again without a hint. The index still has the old paths.
 */
export function followMovedDocuments(
  db: Database,
  knowledgeRoot: string,
  { brandId, moves }: WindowEvents['knowledge:moved'],
) {
  const index = new KnowledgeRepo(db)
  const records = new GeoArticlePublishesRepo(db)
  const coversOf = (docId: string) => join(knowledgeRoot, PUBLISH_IMAGES_CACHE_DIR, docId)
  for (const { from, to } of moves) {
    if (!to) continue
    const isFolder = statIfThere(join(knowledgeRoot, pathInKnowledge(to)))?.isDirectory()
    const documents = isFolder ? index.listBelow(brandId, from).map(row => row.file_path) : [from]
    for (const path of documents) {
      const docId = computeDocId(path)
      const newDocId = computeDocId(movedPath(path, from, to))
      records.changeDocId(brandId, docId, newDocId)
      if (!existsSync(coversOf(docId))) continue
      rmSync(coversOf(newDocId), { recursive: true, force: true })
      renameSync(coversOf(docId), coversOf(newDocId))
    }
  }
}
