import { AppError } from '../../../common/app-error'
import type { IpcResult } from '../../../common/ipc/request'
import { KNOWLEDGE_PREFIX } from '../../../common/knowledge'
import type { ConflictResolution, KnowledgeTreeNode } from '../../../common/knowledge-records'
import { desktopAPI } from '../../bridge'
import { escapePath } from '../../chat/files/file-paths'
import { knowledgeApi } from '../knowledge-api'
import { FILE_EXTENSION } from './names'
import { childId, lastSegment, type NodeKind, parentIdOf } from './rows'

/** Throws an error reply without a toast, because every operation of the tree has its own failure text. */
async function dataOf<T>(reply: Promise<IpcResult<T>>) {
  const { data, error } = await reply
  if (error) throw new AppError(error.code, error.message, error.details)
  return data as T
}

/** The top level is the empty text as the target of a move. */
export const targetPathOf = (folderId: string) => folderId && KNOWLEDGE_PREFIX + folderId

/** The changes that the tree makes to a brand's knowledge folder. */
export const treeApi = {
  async create(brandId: string, kind: NodeKind, id: string) {
    const path = KNOWLEDGE_PREFIX + id
    if (kind === 'dir') await dataOf(desktopAPI.knowledge.createDirectory({ brandId, dirPath: path }))
    else {
      const title = lastSegment(id).replace(/\.md$/, '')
      await knowledgeApi.create({ brand_id: brandId, item_type: 'text', title, file_path: path })
    }
  },

  async rename(brandId: string, { kind, path }: KnowledgeTreeNode, name: string) {
    const { renameDirectory, renameItem } = desktopAPI.knowledge
    if (kind === 'dir')
      await dataOf(
        renameDirectory({ brandId, oldDirPath: path, newDirPath: childId(parentIdOf(path), name) }),
      )
    else
      await dataOf(
        renameItem({ brandId, id: path, newTitle: name.replace(FILE_EXTENSION, ''), newFileName: name }),
      )
  },

  move(brandId: string, node: KnowledgeTreeNode, folderId: string, conflictResolution?: ConflictResolution) {
    const move = { brandId, targetDirPath: targetPathOf(folderId), conflictResolution }
    return dataOf(
      node.kind === 'dir'
        ? desktopAPI.knowledge.moveDirectory({ ...move, dirPath: node.path })
        : desktopAPI.knowledge.moveItem({ ...move, id: node.path }),
    )
  },

  deleteFolder: (brandId: string, dirPath: string) =>
    dataOf(desktopAPI.knowledge.deleteDirectory({ brandId, dirPath })),

  rebuildIndex: (brandId: string) => dataOf(desktopAPI.knowledge.rebuildIndex({ brandId })),
}

export const checkBrandKnowledgeFileExists = (brandId: string, path: string) =>
  dataOf(desktopAPI.localfiles.exists(`/brands/${brandId}/${escapePath(path)}`)).catch(() => false)
