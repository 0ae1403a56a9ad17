import { lstatSync } from 'node:fs'
import { join, sep } from 'node:path'
import {
  type BackendProtocolV2,
  type EditResult,
  type FileDownloadResponse,
  FilesystemBackend,
  type ReadRawResult,
  type ReadResult,
  type WriteResult,
} from 'deepagents'
import { decodeText } from '../../common/decode-text'
import { errorMessage } from '../../common/error-message'
import { assertWritableFileName } from '../../common/file-names'
import { changeFile, replaceFile } from '../../common/files'
import { assertWithinRoot } from '../../common/within-root'
import { maybeInjectAigcFrontmatter } from './aigc-label'
import {
  CONTENT_MISSING,
  type FileOperation,
  getFileExtensionError,
  getReadOnlyError,
  getWrongFolderError,
  isAllowedFile,
} from './file-types'
import { replaceText } from './replace-text'

interface Restrictions {
  readOnly?: boolean
  /** The only subfolder that can be written to. */
  writableFolder?: string
  allowScreenshots?: boolean
  injectAigcFrontmatter?: boolean
}

/** The library reports a match outside its root as "/" followed by the match's absolute path. */
const OUTSIDE_ROOT = /^\/(\/|[a-z]:\/)/i

/** The library takes every text file for UTF-8. */
const isMisread = (content: unknown): content is string =>
  typeof content === 'string' && content.includes('\ufffd')

/**
 * One folder as the agent sees it. A refusal is returned as an error result, which the model reads. The library reads
 * and searches; it doesn't write, because the edits of one turn run side by side and a failed one would leave a part.
 */
export class RestrictedBackend implements BackendProtocolV2 {
  readonly #rootDir: string
  readonly #folder: FilesystemBackend
  readonly #restrictions: Restrictions

  constructor(rootDir: string, restrictions: Restrictions = {}) {
    this.#rootDir = rootDir
    this.#folder = new FilesystemBackend({ rootDir, virtualMode: true })
    this.#restrictions = restrictions
  }

  async ls(path: string) {
    return this.#leadsOutside(path) ?? this.#folder.ls(path)
  }

  async grep(pattern: string, path?: string | null, glob?: string | null) {
    return this.#leadsOutside(path ?? '') ?? this.#folder.grep(pattern, path ?? undefined, glob)
  }

  /** The library confines the search folder but not the pattern, which could list any folder of the computer. */
  async glob(pattern: string, path?: string) {
    if (pattern.includes('..') || OUTSIDE_ROOT.test(pattern)) return { error: 'Path traversal not allowed' }
    const result = await this.#folder.glob(pattern, path)
    const isInside = (file: string) => !OUTSIDE_ROOT.test(file) && !this.#leadsOutside(file)
    return { ...result, files: result.files?.filter(file => isInside(file.path)) }
  }

  async read(path: string, offset = 0, limit?: number): Promise<ReadResult> {
    const refusal = this.#refusal(path, '读取')
    if (refusal) return refusal
    const result = await this.#folder.read(path, offset, limit)
    if (!isMisread(result.content)) return result
    const end = offset + result.content.split('\n').length
    const lines = (await this.#decode(path)).split('\n')
    return { ...result, content: lines.slice(offset, end).join('\n') }
  }

  async readRaw(path: string): Promise<ReadRawResult> {
    return this.#refusal(path, '读取') ?? this.#folder.readRaw(path)
  }

  async write(path: string, content: string): Promise<WriteResult> {
    const refusal = this.#refusal(path, '写入')
    if (refusal) return refusal
    // The library passes an empty text when the model has left the argument out.
    if (!content) return { error: CONTENT_MISSING }
    const text = this.#restrictions.injectAigcFrontmatter
      ? maybeInjectAigcFrontmatter(path, content)
      : content
    return attempt(() => {
      changeFile(this.#locate(path), existing => {
        if (!existing) return text
        throw new Error(
          `${path} already exists. To change it, read it and use edit_file. Use another path only for another document.`,
        )
      })
      return { path }
    })
  }

  async edit(path: string, oldString: string, newString: string, replaceAll = false): Promise<EditResult> {
    return (
      this.#refusal(path, '编辑') ??
      attempt(() => {
        let occurrences = 0
        changeFile(this.#locate(path), existing => {
          if (!existing) throw new Error(`File '${path}' not found`)
          const changed = replaceText(decodeText(existing), oldString, newString, replaceAll)
          occurrences = changed.occurrences
          return changed.text
        })
        return { path, occurrences }
      })
    )
  }

  async uploadFiles(files: [string, Uint8Array][]) {
    return files.map(([path, bytes]) => {
      const refusal = this.#refusal(path, '写入') ?? attempt(() => replaceFile(this.#locate(path), bytes))
      return { path, error: refusal ? ('permission_denied' as const) : null }
    })
  }

  /** Keeps the order of the paths, because the composite backend pairs results with paths by position. */
  downloadFiles(paths: string[]): Promise<FileDownloadResponse[]> {
    return Promise.all(
      paths.map(async path =>
        this.#refusal(path, '读取')
          ? { path, content: null, error: 'permission_denied' as const }
          : (await this.#folder.downloadFiles([path]))[0],
      ),
    )
  }

  /** Returns the place of a file on disk. Like the library's reads, it refuses links to files. */
  #locate(path: string) {
    const file = join(this.#rootDir, path)
    if (lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink())
      throw new Error(`Symlinks are not allowed: ${path}`)
    return file
  }

  async #decode(path: string) {
    const [{ content }] = await this.#folder.downloadFiles([path])
    return decodeText(Buffer.from(content ?? []))
  }

  #refusal(path: string, operation: FileOperation) {
    const { readOnly, writableFolder } = this.#restrictions
    if (readOnly && operation !== '读取') return { error: getReadOnlyError(operation) }
    if (!isAllowedFile(path, this.#restrictions)) return { error: getFileExtensionError(path, operation) }
    const badName = operation === '读取' ? undefined : attempt(() => assertWritableNames(path))
    const refusal = badName ?? this.#leadsOutside(path)
    if (refusal || operation === '读取' || !writableFolder) return refusal
    if (!join('/', path).startsWith(join('/', writableFolder, '/')))
      return { error: getWrongFolderError(path, writableFolder) }
  }

  /** The library refuses links to files, but not paths through a linked folder. */
  #leadsOutside(path: string) {
    return attempt(() => void assertWithinRoot(this.#rootDir, join(this.#rootDir, path)))
  }
}

/** A write also creates the missing folders. */
function assertWritableNames(path: string) {
  for (const name of join(path).split(sep)) if (name) assertWritableFileName(name)
}

function attempt<Result>(work: () => Result) {
  try {
    return work()
  } catch (error) {
    return { error: `Error: ${errorMessage(error)}` }
  }
}
