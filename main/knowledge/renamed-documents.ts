import { posix } from 'node:path'
import { statIfThere } from '../../common/files'
import { canHaveCompanion, companionName, documentOfCompanion, isCompanion } from '../../common/knowledge'
import { childPath, KNOWLEDGE_ROOT, type KnowledgePath, parentPath } from '../../common/knowledge-path'
import type { KnowledgeRepo } from '../db/knowledge-repo'
import type { KnowledgeFolder } from './folder'

const documentOf = (companion: KnowledgePath) =>
  childPath(parentPath(companion), documentOfCompanion(posix.basename(companion)))

/**
 * Finds the companions of imported documents that another program has renamed or moved, and where they belong now. The
 * index remembers the time and the size of the missing document, which renaming does not change.
 */
export async function findLeftCompanions(folder: KnowledgeFolder, repo: KnowledgeRepo) {
  const isListed = (name: string) => isCompanion(name) || canHaveCompanion(name)
  const files = await folder.listFiles(KNOWLEDGE_ROOT, isListed, () => {})
  const companions = files.filter(path => isCompanion(posix.basename(path)))
  const documents = new Set(files)
  const left = companions.filter(path => !documents.has(documentOf(path)))
  if (!left.length) return []

  const stampOf = (time?: number | null, size?: number | null) => `${time} ${size}`
  for (const path of companions) for (const settled of [path, documentOf(path)]) documents.delete(settled)
  const withoutText = new Map(
    [...documents].map(path => {
      const stats = statIfThere(folder.absolute(path))
      return [stampOf(stats?.mtimeMs, stats?.size), path]
    }),
  )
  return left.flatMap(from => {
    const missing = repo.find(folder.brandId, documentOf(from))
    const stamp = stampOf(missing?.file_mtime, missing?.file_size)
    const document = missing && withoutText.get(stamp)
    if (!document) return []
    withoutText.delete(stamp)
    return { from, to: childPath(parentPath(document), companionName(posix.basename(document))) }
  })
}
