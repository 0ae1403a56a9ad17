import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, posix, sep } from 'node:path'
import { AppError } from '../../common/app-error'
import {
  documentOfCompanion,
  getCandidateParsedFileNames,
  KNOWLEDGE_PREFIX,
  withKnowledgePrefix,
} from '../../common/knowledge'
import { assertWithinRoot } from '../base/path-guards'
import { getBrandDir } from '../base/user-data'

/** The path of the knowledge folder itself, relative to the brand's folder. */
export const ROOT = KNOWLEDGE_PREFIX.slice(0, -1)

/** One brand's knowledge folder on disk. Its paths are relative to the brand's folder and use "/". */
export class KnowledgeFolder {
  readonly brandDir: string

  constructor(
    userDataDir: string,
    readonly brandId: string,
  ) {
    this.brandDir = getBrandDir(userDataDir, brandId)
  }

  absolute(path: string) {
    return join(this.brandDir, path)
  }

  has(path: string) {
    return existsSync(this.absolute(path))
  }

  /** Returns the path of the file that holds an imported document's text, if there is one. */
  findCompanion(path: string) {
    const { dir, base } = posix.parse(path)
    return getCandidateParsedFileNames(base)
      .filter(name => documentOfCompanion(name) === base)
      .map(name => `${dir}/${name}`)
      .find(companion => this.has(companion))
  }

  /** Normalizes a folder path given in either form. It must be the knowledge folder or lie below it. */
  resolveFolder(given: string): string {
    const path =
      given === ROOT
        ? ROOT
        : posix.normalize(withKnowledgePrefix(given.replaceAll(sep, '/'))).replace(/\/$/, '')
    if (path !== ROOT && !path.startsWith(KNOWLEDGE_PREFIX)) throw outside()
    assertWithinRoot(this.absolute(ROOT), this.absolute(path))
    return path
  }

  /** Normalizes an id or path given in either form. It must lie below the knowledge folder. */
  resolve(given: string): string {
    const path = this.resolveFolder(withKnowledgePrefix(given))
    if (path === ROOT) throw outside()
    return path
  }

  /** Lists a folder's subfolders and regular files, without hidden ones. A missing folder is empty. */
  async entries(folder: string) {
    const entries = await readdir(this.absolute(folder), { withFileTypes: true }).catch(error => {
      if (isMissing(error)) return []
      throw error
    })
    return entries
      .filter(entry => !entry.name.startsWith('.') && (entry.isDirectory() || entry.isFile()))
      .map(entry => ({ name: entry.name, path: `${folder}/${entry.name}`, isFolder: entry.isDirectory() }))
  }

  /** Lists the accepted files below a folder, depth first. */
  async listFiles(folder: string, accepts: (name: string) => boolean): Promise<string[]> {
    const lists: string[][] = []
    for (const { name, path, isFolder } of await this.entries(folder))
      if (isFolder) lists.push(await this.listFiles(path, accepts))
      else if (accepts(name)) lists.push([path])
    return lists.flat()
  }
}

export const isMissing = (error: unknown) =>
  ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')

/** Returns `first` when it is free, else the first free name of `numbered(1)`, `numbered(2)` and so on. */
export function findFreeName(
  first: string,
  numbered: (n: number) => string,
  isTaken: (name: string) => boolean,
) {
  let name = first
  for (let n = 1; isTaken(name); n++) name = numbered(n)
  return name
}

const outside = () => new AppError('validation', 'Path traversal not allowed')
