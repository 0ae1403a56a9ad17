import { posix } from 'node:path'
import { statIfThere } from '../../common/files'
import { canHaveCompanion, companionName, documentOfCompanion, isCompanion } from '../../common/knowledge'
import { childPath, KNOWLEDGE_ROOT, type KnowledgePath, parentPath } from '../../common/knowledge-path'
import type { KnowledgeFolder } from './folder'

const LONGEST_WRITE_MS = 10_000

function documentOf(companion: KnowledgePath) {
  return childPath(parentPath(companion), documentOfCompanion(posix.basename(companion)))
}

/**
 * Finds the imported documents that another program has renamed or moved without their companions. An import writes the
 * companion after the document and before the next one, and renaming does not change when a file was written.
 */
export async function findRenamedDocuments(folder: KnowledgeFolder) {
  const isListed = (name: string) => isCompanion(name) || canHaveCompanion(name)
  const files = await folder.listFiles(KNOWLEDGE_ROOT, isListed, () => {})
  const isText = (path: KnowledgePath) => isCompanion(posix.basename(path))
  const listed = new Set(files)
  const isLeft = (companion: KnowledgePath) => !listed.has(documentOf(companion))
  if (!files.some(path => isText(path) && isLeft(path))) return []

  const describe = (paths: KnowledgePath[]) =>
    paths
      .flatMap(path => {
        const stats = statIfThere(folder.absolute(path))
        return stats ? { path, writtenAt: stats.mtimeMs, renamedAt: stats.ctimeMs } : []
      })
      .sort((a, b) => a.writtenAt - b.writtenAt)
  const companions = describe(files.filter(isText))
  const documents = describe(files.filter(path => !isText(path)))
  return documents.flatMap(({ path, writtenAt, renamedAt }, index) => {
    const companion = companions.find(other => other.writtenAt >= writtenAt)
    if (!companion || companion.writtenAt > writtenAt + LONGEST_WRITE_MS || !isLeft(companion.path)) return []
    if (documents[index + 1]?.writtenAt <= companion.writtenAt || folder.findCompanion(path)) return []
    const document = documentOf(companion.path)
    // The user may have given the companion alone another name or place.
    if (companion.renamedAt > renamedAt || posix.extname(document) !== posix.extname(path)) return []
    const newCompanion = childPath(parentPath(path), companionName(posix.basename(path)))
    return { document: { from: document, to: path }, companion: { from: companion.path, to: newCompanion } }
  })
}
