import { posix } from 'node:path'
import { documentOfCompanion, extensionOf, isCompanion } from '../../common/knowledge'
import type { KnowledgePath } from '../../common/knowledge-path'
import type { KnowledgeItemSummary } from '../../common/knowledge-records'
import type { KnowledgeItem } from '../../common/schemas/knowledge-items'
import type { KnowledgeRow } from '../db/knowledge-repo'

/** Rows of a lower version are indexed again. */
export const globalIndexVersion = 1

export const nowISO = () => new Date().toISOString()

/** Returns a stored row as callers see it: its id is its path. */
export const toItem = (row: KnowledgeRow): KnowledgeItem => ({
  ...row,
  id: row.file_path,
  index_version: row.index_version ?? 1,
})

export function itemTypeOf(path: string) {
  return isCompanion(posix.basename(path)) || ['pdf', 'docx'].includes(extensionOf(path)) ? 'file' : 'text'
}

/** Returns the record that the window gets for a file, without reading the index. */
export function summarize(
  brandId: string,
  path: KnowledgePath,
  { item_type, title }: Pick<KnowledgeItem, 'item_type' | 'title'>,
  time = nowISO(),
): KnowledgeItemSummary {
  return {
    id: path,
    brand_id: brandId,
    item_type,
    title,
    file_path: path,
    status: 'active',
    parse_status: 'completed',
    index_status: 'completed',
    created_at: time,
    updated_at: time,
  }
}

/** Fills in the columns that a summary leaves out. */
export const complete = (summary: KnowledgeItemSummary): KnowledgeItem => ({
  ...summary,
  content_hash: null,
  index_version: globalIndexVersion,
  file_mtime: null,
  file_size: null,
  source_url: null,
  canonical_url: null,
  original_file_name: null,
  original_file_path: null,
  file_mime: null,
  confidence: null,
  expire_at: null,
  last_verified_at: null,
  deleted_at: null,
})

/** Returns the columns of an index row that follow from its path. */
export function describePath(path: KnowledgePath) {
  const name = posix.basename(path)
  const original = isCompanion(name) ? documentOfCompanion(name) : null
  return {
    file_path: path,
    item_type: original === null ? 'text' : 'file',
    title: name.replace(/\.md$/, ''),
    original_file_name: original,
    original_file_path: original === null ? null : `${posix.dirname(path)}/${original}`,
  } as const
}

export function newRow(brandId: string, path: KnowledgePath): KnowledgeRow {
  const described = describePath(path)
  return { ...complete(summarize(brandId, path, described)), ...described }
}
