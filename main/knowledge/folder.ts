import { realpathSync, statSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join, posix, sep } from 'node:path'
import { AppError } from '../../common/app-error'
import { statIfThere } from '../../common/files'
import { documentOfCompanion, getCandidateParsedFileNames } from '../../common/knowledge'
import {
  childPath,
  isKnowledgePath,
  KNOWLEDGE_ROOT,
  type KnowledgePath,
  parentPath,
} from '../../common/knowledge-path'
import { assertWithinRoot } from '../../common/within-root'
import { getBrandDir } from '../base/user-data'

/** Word keeps a file called "~$…" beside each document that it has open. */
const isHidden = (name: string) => name.startsWith('.') || name.startsWith('~$')

const LONGEST_WRITE_MS = 60 * 60_000

/** One brand's knowledge folder on disk. */
export class KnowledgeFolder {
  readonly brandDir: string

  constructor(
    userDataDir: string,
    readonly brandId: string,
  ) {
    this.brandDir = getBrandDir(userDataDir, brandId)
  }

  absolute(path: KnowledgePath) {
    return join(this.brandDir, path)
  }

  /** A path that may not be examined counts as taken. */
  has(path: KnowledgePath) {
    try {
      return statSync(this.absolute(path), { throwIfNoEntry: false }) !== undefined
    } catch (error) {
      return ['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')
    }
  }

  /** Windows and macOS find an entry by any case of its name, so different paths can lead to the same one. */
  isSame(first: KnowledgePath, second: KnowledgePath) {
    if (first.toLowerCase() !== second.toLowerCase()) return false
    const [one, other] = [first, second].map(path =>
      statSync(this.absolute(path), { bigint: true, throwIfNoEntry: false }),
    )
    return one !== undefined && one.ino === other?.ino && one.dev === other.dev
  }

  /** Throws, as for a missing entry, if the path differs from the entry's real one in its case. */
  assertCase(path: KnowledgePath) {
    const real = realpathSync.native(this.absolute(path))
    const wanted = join(path)
    if (!real.endsWith(wanted) && real.toLowerCase().endsWith(wanted.toLowerCase()))
      throw Object.assign(new Error(`${path} is called ${real}`), { code: 'ENOENT' })
  }

  /** Returns the path of the file that holds an imported document's text, if there is one. */
  findCompanion(path: KnowledgePath) {
    const base = posix.basename(path)
    return getCandidateParsedFileNames(base)
      .filter(name => documentOfCompanion(name) === base)
      .map(name => childPath(parentPath(path), name))
      .find(companion => this.has(companion))
  }

  /** Normalizes a folder's path. It must be the knowledge folder or lie below it. */
  resolveFolder(given: KnowledgePath): KnowledgePath {
    const path = posix.normalize(given.replaceAll(sep, '/')).replace(/\/$/, '')
    if (!isKnowledgePath(path)) throw outside()
    assertWithinRoot(this.absolute(KNOWLEDGE_ROOT), this.absolute(path))
    return path
  }

  /** Normalizes a path, which must lie below the knowledge folder. */
  resolve(given: KnowledgePath): KnowledgePath {
    const path = this.resolveFolder(given)
    if (path === KNOWLEDGE_ROOT) throw outside()
    return path
  }

  /** Lists a folder's subfolders and regular files, without hidden ones. A missing folder is empty. */
  async entries(folder: KnowledgePath) {
    const entries = await readdir(this.absolute(folder), { withFileTypes: true }).catch(error => {
      if (isMissing(error)) return []
      throw error
    })
    return entries
      .filter(entry => !isHidden(entry.name) && (entry.isDirectory() || entry.isFile()))
      .map(entry => ({
        name: entry.name,
        path: childPath(folder, entry.name),
        isFolder: entry.isDirectory(),
      }))
  }

  /**
   * Lists the accepted files below a folder, depth first. A folder that may not be read fails the listing, unless the
   * caller takes note of it.
   */
  async listFiles(
    folder: KnowledgePath,
    accepts: (name: string) => boolean,
    onUnreadable?: (folder: KnowledgePath) => void,
  ): Promise<KnowledgePath[]> {
    const lists: KnowledgePath[][] = []
    const entries = await this.entries(folder).catch(error => {
      if (!onUnreadable) throw error
      onUnreadable(folder)
      return []
    })
    for (const { name, path, isFolder } of entries)
      if (isFolder) lists.push(await this.listFiles(path, accepts, onUnreadable))
      else if (accepts(name)) lists.push([path])
    return lists.flat()
  }

  /** Removes the temporary files of writes that a crash has cut off. */
  async removeLeftovers() {
    const options = { recursive: true, withFileTypes: true } as const
    const entries = await readdir(this.absolute(KNOWLEDGE_ROOT), options).catch(() => [])
    for (const entry of entries) {
      if (!entry.name.startsWith('.tmp-')) continue
      const file = join(entry.parentPath, entry.name)
      const writtenAt = statIfThere(file)?.mtimeMs ?? Infinity
      if (writtenAt < Date.now() - LONGEST_WRITE_MS) await rm(file, { force: true }).catch(() => {})
    }
  }
}

export const isMissing = (error: unknown) =>
  ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')

/** Returns `first` when it is free, else the first free name of `numbered(1)`, `numbered(2)` and so on. */
export function findFreeName<Name extends string>(
  first: Name,
  numbered: (n: number) => Name,
  isTaken: (name: Name) => boolean,
) {
  let name = first
  for (let n = 1; isTaken(name); n++) name = numbered(n)
  return name
}

const outside = () => new AppError('validation', 'Path traversal not allowed')
