import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { getConfig } from '@langchain/langgraph'
import type { BackendProtocolV2 } from 'deepagents'
import { RestrictedBackend } from './restricted-backend'

export const getConversationDir = (conversationsDir: string, threadId: string) =>
  join(conversationsDir, threadId.replace(/[^\w-]/g, '_'))

/**
 * A folder in which the agent library keeps what no longer fits into a conversation. Each conversation sees its own, so
 * that the agent never takes another one's text for its past.
 */
export class ConversationFiles implements BackendProtocolV2 {
  /** Earlier versions kept the files of all conversations together in the brand's folder. */
  readonly #earlierFiles: RestrictedBackend

  constructor(
    private readonly conversationsDir: string,
    private readonly name: string,
    projectRoot: string,
  ) {
    this.#earlierFiles = new RestrictedBackend(join(projectRoot, name))
  }

  ls = (path: string) => this.#open().ls(path)
  grep = (...search: Parameters<RestrictedBackend['grep']>) => this.#open().grep(...search)
  glob = (pattern: string, path?: string) => this.#open().glob(pattern, path)
  readRaw = (path: string) => this.#open().readRaw(path)
  write = (path: string, content: string) => this.#open().write(path, content)
  edit = (...change: Parameters<RestrictedBackend['edit']>) => this.#open().edit(...change)
  uploadFiles = (files: [string, Uint8Array][]) => this.#open().uploadFiles(files)
  downloadFiles = (paths: string[]) => this.#open().downloadFiles(paths)

  async read(path: string, offset?: number, limit?: number) {
    const result = await this.#open().read(path, offset, limit)
    return result.error ? this.#earlierFiles.read(path, offset, limit) : result
  }

  /** Opens the folder of the conversation whose run is calling. */
  #open() {
    const threadId = String(getConfig().configurable?.thread_id)
    const folder = join(getConversationDir(this.conversationsDir, threadId), this.name)
    mkdirSync(folder, { recursive: true })
    return new RestrictedBackend(folder)
  }
}
