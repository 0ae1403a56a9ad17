import {
  type BackendProtocolV2,
  type FileDownloadResponse,
  FilesystemBackend,
  type ReadRawResult,
  type ReadResult,
} from 'deepagents'
import { maybeInjectAigcFrontmatter } from './aigc-label'
import { type FileOperation, getFileExtensionError, getReadOnlyError, isAllowedFile } from './file-types'

interface Restrictions {
  readOnly?: boolean
  allowScreenshots?: boolean
  injectAigcFrontmatter?: boolean
}

/** The library reports a match outside its root as "/" followed by the match's absolute path. */
const OUTSIDE_ROOT = /^\/(\/|[a-z]:\/)/i

/** One folder as the agent sees it. A refusal is returned as an error result, which the model reads. */
export class RestrictedBackend implements BackendProtocolV2 {
  readonly #folder: FilesystemBackend
  readonly #restrictions: Restrictions

  constructor(rootDir: string, restrictions: Restrictions = {}) {
    this.#folder = new FilesystemBackend({ rootDir, virtualMode: true })
    this.#restrictions = restrictions
  }

  ls(path: string) {
    return this.#folder.ls(path)
  }

  grep(pattern: string, path?: string | null, glob?: string | null) {
    return this.#folder.grep(pattern, path ?? undefined, glob)
  }

  /** The library confines the search folder but not the pattern, which could list any folder of the computer. */
  async glob(pattern: string, path?: string) {
    if (pattern.includes('..') || OUTSIDE_ROOT.test(pattern)) return { error: 'Path traversal not allowed' }
    const result = await this.#folder.glob(pattern, path)
    return { ...result, files: result.files?.filter(file => !OUTSIDE_ROOT.test(file.path)) }
  }

  async read(path: string, offset?: number, limit?: number): Promise<ReadResult> {
    return this.#refusal(path, '读取') ?? this.#folder.read(path, offset, limit)
  }

  async readRaw(path: string): Promise<ReadRawResult> {
    return this.#refusal(path, '读取') ?? this.#folder.readRaw(path)
  }

  async write(path: string, content: string) {
    const text = this.#restrictions.injectAigcFrontmatter
      ? maybeInjectAigcFrontmatter(path, content)
      : content
    return this.#refusal(path, '写入') ?? this.#folder.write(path, text)
  }

  async edit(path: string, oldString: string, newString: string, replaceAll?: boolean) {
    return this.#refusal(path, '编辑') ?? this.#folder.edit(path, oldString, newString, replaceAll)
  }

  uploadFiles(files: [string, Uint8Array][]) {
    return Promise.all(
      files.map(async ([path, bytes]) =>
        this.#refusal(path, '写入')
          ? { path, error: 'permission_denied' as const }
          : (await this.#folder.uploadFiles([[path, bytes]]))[0],
      ),
    )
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

  #refusal(path: string, operation: FileOperation) {
    if (this.#restrictions.readOnly && operation !== '读取') return { error: getReadOnlyError(operation) }
    if (!isAllowedFile(path, this.#restrictions)) return { error: getFileExtensionError(path, operation) }
  }
}
