import type { IpcError } from './ipc/request'
import type { KnowledgePath } from './knowledge-path'
import type { KnowledgeItem } from './schemas/knowledge-items'

/** A folder or file in the tree of a brand's knowledge base. */
export interface KnowledgeTreeNode {
  /** The same as `path`. */
  id: KnowledgePath
  name: string
  path: KnowledgePath
  kind: 'dir' | 'file'
  isSystemDir?: boolean
  /** The application may not list this folder, so its children are unknown. */
  isUnreadable?: boolean
  isSystemFile?: boolean
  systemFileDisplayName?: string
  children?: KnowledgeTreeNode[]
  /** Present only for files. */
  item?: KnowledgeTreeItem
  /** Milliseconds since the epoch. */
  updatedAt?: number
}

/** The record of a document that was just created or imported. */
export type KnowledgeItemSummary = Pick<
  KnowledgeItem,
  | 'id'
  | 'brand_id'
  | 'item_type'
  | 'title'
  | 'file_path'
  | 'status'
  | 'parse_status'
  | 'index_status'
  | 'created_at'
  | 'updated_at'
>

export type KnowledgeTreeItem = KnowledgeItemSummary &
  Pick<KnowledgeItem, 'original_file_name' | 'original_file_path'>

/** One document that a search found. */
export interface KnowledgeHit {
  id: KnowledgePath
  title: string
  tags: string[]
  file_path: KnowledgePath
  content_snippet: string
  source_url?: string
}

/** The results of one import, with the successful files first. */
export interface ImportBatchResult {
  results: (
    | { fileName: string; status: 'success'; itemId: KnowledgePath }
    | { fileName: string; status: 'failed'; error: IpcError }
  )[]
  succeededTasks: { fileName: string; status: 'success'; itemId: KnowledgePath }[]
  failedTasks: FailedImport[]
}

/** A batch of files that an earlier run of the application has not imported completely. */
export interface UnfinishedImport {
  id: string
  /** The names of the files that are missing. */
  fileNames: string[]
}

export interface FailedImport {
  /** The file's name. */
  identifier: string
  error: IpcError
  context: { filePath: string }
}

export type ConflictResolution = 'cancel' | 'keepBoth' | 'overwrite'

/** Empty when the item was moved. A conflict means that the target exists and nothing was moved. */
export type MoveResult = { conflict?: undefined } | { conflict: true; targetPath: KnowledgePath }

/** The matching lines of one file in a search over all files. */
export interface FileMatches {
  itemId: KnowledgePath
  /** The file's name without its extension. */
  title: string
  filePath: KnowledgePath
  matches: LineMatch[]
}

export interface LineMatch {
  /** Counted from 1. */
  lineNumber: number
  lineContent: string
  /** The matches within the first 2,000 characters of the line, from left to right. The end is exclusive. */
  marks: [start: number, end: number][]
}

export type GlobalSearchReply =
  | { success: true; data: FileMatches[] }
  /** `aborted` means that a newer search replaced this one. */
  | { success: false; aborted?: true; error?: string }

/** The outcome of comparing a brand's index with its files. */
export interface StartupReport {
  brandId: string
  driftedCount: number
  repairedCount: number
  totalItems: number
  healthy: number
  broken: number
}

export type DocumentExportResult =
  | { canceled: true; durationMs: number }
  | {
      canceled: false
      filePath: string
      byteSize: number
      durationMs: number
      /** How many pictures could not be loaded. */
      missingPictures: number
    }

/** The remote parse service's own record. "completed" and "failed" are its final states. */
export interface RemoteParseStatus {
  status: string
  [field: string]: unknown
}
