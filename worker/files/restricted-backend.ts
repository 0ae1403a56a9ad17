import {
  type BackendProtocolV2,
  type FileDownloadResponse,
  FilesystemBackend,
  type ReadRawResult,
  type ReadResult,
} from 'deepagents'
import { decodeText } from '../../common/decode-text'
import { maybeInjectAigcFrontmatter } from './aigc-label'
import { type FileOperation, getFileExtensionError, getReadOnlyError, isAllowedFile } from './file-types'

interface Restrictions {
  readOnly?: boolean
  allowScreenshots?: boolean
  injectAigcFrontmatter?: boolean
}

/** The library reports a match outside its root as "/" followed by the match's absolute path. */
const OUTSIDE_ROOT = /^\/(\/|[a-z]:\/)/i

/** The library takes every text file for UTF-8. */
const isMisread = (content: unknown): content is string =>
  typeof content === 'string' && content.includes('\ufffd')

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

  async write(path: string, content: string) {
    const text = this.#restrictions.injectAigcFrontmatter
      ? maybeInjectAigcFrontmatter(path, content)
      : content
    return this.#refusal(path, '写入') ?? this.#folder.write(path, text)
  }

  async edit(path: string, oldString: string, newString: string, replaceAll?: boolean) {
    const refusal = this.#refusal(path, '编辑')
    if (refusal) return refusal
    // The library writes back what it has read, so a text in another encoding is stored as UTF-8 first.
    if (isMisread((await this.#folder.read(path, 0, Number.POSITIVE_INFINITY)).content)) {
      const text = await this.#decode(path)
      if (text.includes(oldString)) await this.#folder.uploadFiles([[path, Buffer.from(text)]])
    }
    return this.#folder.edit(path, oldString, newString, replaceAll)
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

  async #decode(path: string) {
    const [{ content }] = await this.#folder.downloadFiles([path])
    return decodeText(Buffer.from(content ?? []))
  }

  #refusal(path: string, operation: FileOperation) {
    if (this.#restrictions.readOnly && operation !== '读取') return { error: getReadOnlyError(operation) }
    if (!isAllowedFile(path, this.#restrictions)) return { error: getFileExtensionError(path, operation) }
  }
}
