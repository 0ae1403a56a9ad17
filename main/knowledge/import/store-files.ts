import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { AppError } from '../../../common/app-error'
import { exclusively } from '../../../common/exclusively'
import { renameWithRetry } from '../../../common/files'
import { childPath, KNOWLEDGE_ROOT, type KnowledgePath } from '../../../common/knowledge-path'
import { findFreeName, type KnowledgeFolder } from '../folder'

/** A folder without write permission, and a file system that is mounted read-only. */
const REFUSALS = ['EACCES', 'EPERM', 'EROFS']

interface NewFile {
  content: string | Uint8Array
  /** Derives the file's name from the chosen one; by default it is the chosen name itself. */
  nameFrom?(name: string): string
}

/**
 * Writes files that belong together under the first name that is free for all of them, and returns the path of that
 * name. They are complete before any gets its name, so a full disk leaves nothing behind.
 */
export async function storeUnderFreeName(
  folder: KnowledgeFolder,
  /** Tells where the files go, or null if that folder or its brand was deleted. It may be moved meanwhile. */
  findDirectory: () => KnowledgePath | null,
  { first, base, extension }: { first?: string; base: string; extension: string },
  files: NewFile[],
  /** Called with the paths that the files are about to get. */
  beforeNaming?: (paths: KnowledgePath[]) => void,
): Promise<KnowledgePath> {
  function requireDirectory() {
    const directory = findDirectory()
    if (!directory) throw new AppError('not_found', '目标文件夹已被删除', { resourceType: 'folder' })
    return directory
  }
  const written = files.map(() => folder.absolute(childPath(KNOWLEDGE_ROOT, `.tmp-${randomUUID()}`)))
  try {
    requireDirectory()
    await mkdir(folder.absolute(KNOWLEDGE_ROOT), { recursive: true })
    for (const [i, { content }] of files.entries()) await writeFile(written[i], content, { flush: true })

    return exclusively(() => {
      const directory = requireDirectory()
      const pathOf = (name: string, file?: NewFile) => childPath(directory, file?.nameFrom?.(name) ?? name)
      const isTaken = (name: string) => files.some(file => folder.has(pathOf(name, file)))
      const name = findFreeName(first ?? base + extension, n => `${base}_${n}${extension}`, isTaken)
      beforeNaming?.(files.map(file => pathOf(name, file)))
      mkdirSync(folder.absolute(directory), { recursive: true })
      // The first file gets its name last, so that it never stands there alone.
      for (const [i, file] of [...files.entries()].reverse()) {
        const target = folder.absolute(pathOf(name, file))
        renameWithRetry(written[i], target)
        written[i] = target
      }
      return childPath(directory, name)
    })
  } catch (error) {
    await Promise.allSettled(written.map(path => rm(path, { force: true })))
    if (REFUSALS.includes((error as NodeJS.ErrnoException).code ?? ''))
      throw new AppError('io_error', '文件写入权限不足', { type: 'permission_denied' })
    throw error
  }
}
