import { brandWatchRequests } from '../../common/ipc/requests-files'
import { knowledgeRequests } from '../../common/ipc/requests-knowledge'
import type { KnowledgePath } from '../../common/knowledge-path'
import type { IpcRegistry } from '../../runtime/types'
import type { Knowledge } from '../knowledge/knowledge'
import { registerRequests } from './register'

async function done(work: unknown) {
  await work
  return { success: true } as const
}

/** The knowledge base. Its operations check every path themselves. */
export function registerKnowledgeRequests(ipc: Pick<IpcRegistry, 'handle'>, knowledge: Knowledge) {
  const { filesOf } = knowledge
  type Folder = { brandId: string; dirPath: KnowledgePath }
  const createDirectory = ({ brandId, dirPath }: Folder) => done(filesOf(brandId).createDirectory(dirPath))
  const deleteDirectory = ({ brandId, dirPath }: Folder) => done(filesOf(brandId).deleteDirectory(dirPath))
  const renameDirectory = (request: {
    brandId: string
    oldDirPath: KnowledgePath
    newDirPath: KnowledgePath
  }) => done(filesOf(request.brandId).renameDirectory(request.oldDirPath, request.newDirPath))

  registerRequests(ipc, knowledgeRequests, {
    'knowledge:get': ({ id, brandId }) => knowledge.get(id, brandId),
    'knowledge:getTree': ({ brandId }) => knowledge.getTree(brandId),
    'knowledge:getByPath': ({ brandId, filePath }) => knowledge.getByPath(brandId, filePath),
    'knowledge:search': knowledge.search,
    'knowledge:globalSearch': knowledge.searchLines,

    'knowledge:createDirectory': createDirectory,
    'knowledge:deleteDirectory': deleteDirectory,
    'knowledge:renameDirectory': renameDirectory,
    'fs:createDirectory': createDirectory,
    'fs:deleteDirectory': deleteDirectory,
    'fs:renameDirectory': renameDirectory,
    'knowledge:moveDirectory': ({ brandId, dirPath, targetDirPath, conflictResolution }) =>
      filesOf(brandId).moveDirectory(dirPath, targetDirPath, conflictResolution),

    'knowledge:create': fields => filesOf(fields.brand_id).create(fields, fields.content),
    'knowledge:renameItem': ({ brandId, id, newTitle, newFileName }) =>
      filesOf(brandId).renameItem(id, newTitle, newFileName),
    'knowledge:moveItem': ({ brandId, id, targetDirPath, conflictResolution }) =>
      filesOf(brandId).moveItem(id, targetDirPath, conflictResolution),
    'knowledge:delete': ({ brandId, id }) => done(filesOf(brandId).delete(id)),

    'knowledge:rebuildIndex': ({ brandId }) => done(knowledge.rebuildIndex(brandId)),
    'knowledge:verifyStartup': ({ brandId }) => knowledge.verify(brandId),
    'knowledge:syncFileChange': ({ brandId, filename }) => done(knowledge.syncFileChange(brandId, filename)),
  })

  registerRequests(ipc, brandWatchRequests, {
    'brands:watch': ({ brandId }) => knowledge.watch(brandId),
    'brands:unwatch': knowledge.unwatch,
  })
}
