import { existsSync, mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { renameWithRetry } from '../../common/files'
import type { KnowledgePath } from '../../common/knowledge-path'
import type { KnowledgeItem } from '../../common/schemas/knowledge-items'
import { log } from '../base/log'
import type { KnowledgeRepo, KnowledgeRow } from '../db/knowledge-repo'
import { computeContentHash, splitIntoChunks } from './chunks'
import type { FileLocks } from './file-locks'
import type { KnowledgeFolder } from './folder'
import { newRow, nowISO, toItem } from './item-records'

export interface UpsertRequest {
  filePath: KnowledgePath
  content: string
  metadata: {
    itemType: KnowledgeItem['item_type']
    title: string
    sourceUrl?: string
    canonicalUrl?: string
    originalFileName?: string
    originalFilePath?: string
    fileMime?: string
  }
}

const temporaryOf = (file: string) => `${file}.tmp`

/**
 * Writes a file together with its index entry. The text goes to a temporary file, the row is committed as
 * "pending", and then the file is renamed, so a write that is cut off can be finished later.
 */
export class SafeWrites {
  readonly #repo: KnowledgeRepo
  readonly #locks: FileLocks

  constructor(repo: KnowledgeRepo, locks: FileLocks) {
    this.#repo = repo
    this.#locks = locks
  }

  async upsert(folder: KnowledgeFolder, request: UpsertRequest): Promise<KnowledgeItem> {
    const path = folder.resolve(request.filePath)
    const file = folder.absolute(path)
    return this.#locks.withFileLock(file, () => {
      mkdirSync(dirname(file), { recursive: true })
      try {
        writeFileSync(temporaryOf(file), request.content, { flush: true })
        return toItem(this.#finish(this.#commitPending(folder.brandId, path, request), file))
      } catch (error) {
        rmSync(temporaryOf(file), { force: true })
        throw error
      }
    })
  }

  /** Finishes the brand's interrupted writes, or marks them as failed. */
  repairPendingCommits(folder: KnowledgeFolder) {
    for (const row of this.#repo.listPending(folder.brandId)) {
      const file = folder.absolute(row.file_path)
      try {
        if (existsSync(temporaryOf(file))) {
          this.#finish(row, file)
          log.info(`[DocumentIndexer] Repaired pending item: ${row.file_path}`)
          continue
        }
        log.warn(`[DocumentIndexer] Marked item as broken (tmp file missing): ${row.file_path}`)
      } catch (error) {
        log.error(`[DocumentIndexer] Failed to repair pending item ${row.file_path}:`, error)
      }
      this.#repo.update(row, { index_status: 'failed', updated_at: nowISO() })
    }
  }

  #commitPending(brandId: string, path: KnowledgePath, { content, metadata }: UpsertRequest) {
    const repo = this.#repo
    const fresh = newRow(brandId, path)
    return repo.transaction(() => {
      const row = repo.save({
        ...fresh,
        created_at: repo.find(brandId, path)?.created_at ?? fresh.created_at,
        item_type: metadata.itemType,
        title: metadata.title,
        source_url: metadata.sourceUrl ?? null,
        canonical_url: metadata.canonicalUrl ?? null,
        original_file_name: metadata.originalFileName ?? null,
        original_file_path: metadata.originalFilePath ?? null,
        file_mime: metadata.fileMime ?? null,
        content_hash: computeContentHash(content),
        file_size: content.length,
        index_status: 'pending',
      })
      repo.removeChunks(row.id)
      repo.addChunks(row.id, 0, splitIntoChunks(content))
      return row
    })
  }

  #finish(row: KnowledgeRow, file: string): KnowledgeRow {
    renameWithRetry(temporaryOf(file), file)
    const { mtimeMs, size } = statSync(file)
    const changes = {
      index_status: 'completed',
      file_mtime: mtimeMs,
      file_size: size,
      updated_at: nowISO(),
    } as const
    this.#repo.update(row, changes)
    return { ...row, ...changes }
  }
}
