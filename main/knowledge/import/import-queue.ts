import { randomUUID } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { AppError } from '../../../common/app-error'
import { MAX_NAME_LENGTH, shortenFileName } from '../../../common/file-names'
import { companionName, withoutExtension } from '../../../common/knowledge'
import { childPath, type KnowledgePath, parentPath } from '../../../common/knowledge-path'
import type { KnowledgeItemSummary } from '../../../common/knowledge-records'
import { LIMITS } from '../../../common/limits'
import { AsyncSemaphore } from '../../base/async-semaphore'
import { isDiskFull } from '../../base/disk-full'
import { log } from '../../base/log'
import { type DocumentIndexer, updateIndex } from '../document-indexer'
import type { KnowledgeFolder } from '../folder'
import { nowISO, summarize } from '../item-records'
import type { ParseResult } from './parsers'
import { storeUnderFreeName } from './store-files'

const MIB = 1024 * 1024
const REMOTE_UPLOADS_AT_ONCE = 3
/** These are kept as they are, with their text in a companion. */
const KEPT_EXTENSIONS = ['.pdf', '.docx', '.csv']

interface ImportJob {
  id: string
  status: 'pending' | 'parsing' | 'completed' | 'failed'
  progress?: number
  startedAt: string
  completedAt?: string
  result?: KnowledgeItemSummary
  error?: string
}

/** Receives the paths that the document and its companion are about to get. */
type BeforeNaming = (paths: KnowledgePath[]) => void

interface Dependencies {
  folder: KnowledgeFolder
  /** Tells where the files go, or null if that folder was deleted. */
  findDirectory(): KnowledgePath | null
  indexer: DocumentIndexer
  parse(filePath: string, size: number): Promise<ParseResult>
}

/** Imports files into one folder of a knowledge base, one after another. */
export class ImportQueue {
  readonly #dependencies: Dependencies
  readonly #jobs: ImportJob[] = []
  readonly #uploads = new AsyncSemaphore(REMOTE_UPLOADS_AT_ONCE)
  #lastJob: Promise<unknown> = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Returns the record of the indexed text, which is the companion for a PDF, DOCX or CSV file. */
  importFile(originalPath: string, beforeNaming?: BeforeNaming): Promise<KnowledgeItemSummary> {
    const job: ImportJob = { id: randomUUID(), status: 'pending', startedAt: nowISO() }
    this.#jobs.push(job)
    const outcome = this.#lastJob.then(() => this.#run(job, originalPath, beforeNaming))
    this.#lastJob = outcome.catch(() => {})
    return outcome
  }

  /** Finds a job by its own id or by the id of the document that it produced. */
  getJobStatus(id: string) {
    return this.#jobs.find(job => job.id === id || job.result?.id === id)
  }

  getAllJobs() {
    return [...this.#jobs]
  }

  async enqueueRemoteUpload<T>(upload: () => Promise<T>): Promise<T> {
    const owner = randomUUID()
    await this.#uploads.acquire(owner)
    try {
      return await upload()
    } finally {
      this.#uploads.release(owner)
    }
  }

  async #run(job: ImportJob, originalPath: string, beforeNaming?: BeforeNaming) {
    job.status = 'parsing'
    try {
      const result = await this.#import(originalPath, progress => (job.progress = progress), beforeNaming)
      Object.assign(job, { status: 'completed', progress: 100, completedAt: nowISO(), result })
      return result
    } catch (cause) {
      const error = describeFailure(cause)
      Object.assign(job, { status: 'failed', completedAt: nowISO(), error: error.message })
      log.error('[KB:ImportQueue] import failed at step:', job.progress, cause)
      throw error
    }
  }

  async #import(originalPath: string, report: (progress: number) => void, beforeNaming?: BeforeNaming) {
    const { folder, indexer, parse } = this.#dependencies
    report(20)
    const { size } = await stat(originalPath)
    if (size > LIMITS.MAX_FILE_SIZE)
      throw new AppError(
        'constraint',
        `文件超过大小限制（${LIMITS.MAX_FILE_SIZE / MIB}MB），当前为 ${(size / MIB).toFixed(1)}MB`,
      )
    report(50)
    const { content, error, errorType } = await parse(originalPath, size)
    if (error && errorType) throw new AppError('parse_failed', error, { type: errorType })
    if (error) throw new AppError('internal', error)
    report(80)
    const item = await this.#store(originalPath, content, beforeNaming)
    report(90)
    await updateIndex(() => indexer.reindexItemByPath(folder, item.file_path))
    return item
  }

  async #store(originalPath: string, content: string, beforeNaming?: BeforeNaming) {
    const { folder, findDirectory } = this.#dependencies
    // A leading dot would hide the document from the tree.
    const ownName = basename(originalPath).replace(/^\.+(?=.+\.)/, '')
    const title = withoutExtension(ownName)
    const base = shortenFileName(title)
    const extension = extname(ownName).toLowerCase().replace('.markdown', '.md')

    if (!KEPT_EXTENSIONS.includes(extension)) {
      const naming = { first: title + extension, base, extension }
      const path = await storeUnderFreeName(folder, findDirectory, naming, [{ content }], beforeNaming)
      return summarize(folder.brandId, path, { item_type: 'text', title })
    }
    // The companion needs a longer name than the document.
    const first = Buffer.byteLength(companionName(ownName)) > MAX_NAME_LENGTH ? base + extension : ownName
    const files = [{ content: await readFile(originalPath) }, { content, nameFrom: companionName }]
    const naming = { first, base, extension }
    const path = await storeUnderFreeName(folder, findDirectory, naming, files, beforeNaming)
    const name = basename(path)
    const described = { item_type: 'file', title: withoutExtension(name) } as const
    return summarize(folder.brandId, childPath(parentPath(path), companionName(name)), described)
  }
}

function describeFailure(error: unknown) {
  if (isDiskFull(error)) return new AppError('disk_full', '磁盘空间不足，无法保存文件')
  if (!(error instanceof AppError)) return new AppError('internal', String(error))
  // An error from the parser's thread loses its class but keeps its details.
  return error.details?.parseType
    ? new AppError('parse_failed', 'PDF 可能为扫描件，目前暂不支持扫描件', { type: 'scanned_pdf' })
    : error
}
