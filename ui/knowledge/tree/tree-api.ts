import { AppError } from '../../../common/app-error'
import type { IpcResult } from '../../../common/ipc/request'
import { childPath, type KnowledgePath, parentPath } from '../../../common/knowledge-path'
import type { ConflictResolution, KnowledgeTreeNode } from '../../../common/knowledge-records'
import { desktopAPI } from '../../bridge'
import { escapePath } from '../../chat/files/file-paths'
import { knowledgeApi } from '../knowledge-api'
import { FILE_EXTENSION } from './names'
import { lastSegment, type NodeKind } from './rows'

/** Throws an error reply without a toast, because every operation of the tree has its own failure text. */
async function dataOf<T>(reply: Promise<IpcResult<T>>) {
  const { data, error } = await reply
  if (error) throw new AppError(error.code, error.message, error.details)
  return data as T
}

/** The changes that the tree makes to a brand's knowledge folder. */
export const treeApi = {
  async create(brandId: string, kind: NodeKind, path: KnowledgePath) {
    if (kind === 'dir') await dataOf(desktopAPI.knowledge.createDirectory({ brandId, dirPath: path }))
    else {
      const title = lastSegment(path).replace(/\.md$/, '')
      await knowledgeApi.create({ brand_id: brandId, item_type: 'text', title, file_path: path })
    }
  },

  async rename(brandId: string, { kind, path }: KnowledgeTreeNode, name: string) {
    const { renameDirectory, renameItem } = desktopAPI.knowledge
    if (kind === 'dir')
      await dataOf(
        renameDirectory({ brandId, oldDirPath: path, newDirPath: childPath(parentPath(path), name) }),
      )
    else
      await dataOf(
        renameItem({ brandId, id: path, newTitle: name.replace(FILE_EXTENSION, ''), newFileName: name }),
      )
  },

  move(
    brandId: string,
    node: KnowledgeTreeNode,
    targetDirPath: KnowledgePath,
    conflictResolution?: ConflictResolution,
  ) {
    const move = { brandId, targetDirPath, conflictResolution }
    return dataOf(
      node.kind === 'dir'
        ? desktopAPI.knowledge.moveDirectory({ ...move, dirPath: node.path })
        : desktopAPI.knowledge.moveItem({ ...move, id: node.path }),
    )
  },

  deleteFolder: (brandId: string, dirPath: KnowledgePath) =>
    dataOf(desktopAPI.knowledge.deleteDirectory({ brandId, dirPath })),

  rebuildIndex: (brandId: string) => dataOf(desktopAPI.knowledge.rebuildIndex({ brandId })),
}

export const checkBrandKnowledgeFileExists = (brandId: string, path: string) =>
  dataOf(desktopAPI.localfiles.exists(`/brands/${brandId}/${escapePath(path)}`)).catch(() => false)
