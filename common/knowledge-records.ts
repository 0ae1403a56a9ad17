import type { IpcError } from './ipc/request'

/** A folder or file of a brand's knowledge base, as its tree shows it. */
export interface KnowledgeTreeNode {
  /** The path below the knowledge folder; a system folder's key. */
  id: string
  name: string
  /** Begins with "knowledge/". */
  path: string
  kind: 'dir' | 'file'
  isSystemDir?: boolean
  isSystemFile?: boolean
  systemFileDisplayName?: string
  children?: KnowledgeTreeNode[]
  /** Of a file. */
  item?: KnowledgeTreeItem
  /** Milliseconds since the epoch. */
  updatedAt?: number
}

export interface KnowledgeTreeItem {
  id: string
  brand_id: string
  item_type: 'file' | 'text'
  title: string
  file_path: string
  original_file_name: string | null
  original_file_path: string | null
  created_at: string
  updated_at: string
}

/** One document that a search found. */
export interface KnowledgeHit {
  id: string
  title: string
  tags: string[]
  file_path: string
  content_snippet: string
  source_url: string | null
}

/** The files of one import, those that succeeded first. */
export interface ImportBatchResult {
  results: (
    | { fileName: string; status: 'success'; itemId: string }
    | { fileName: string; status: 'failed'; error: string }
  )[]
  succeededTasks: { fileName: string; status: 'success'; itemId: string }[]
  failedTasks: FailedImport[]
}

export interface FailedImport {
  /** The file's name. */
  identifier: string
  error: IpcError
  context: { filePath: string }
}

/** Empty when the item was moved; else nothing was, because the place is taken. */
export type MoveResult = { conflict?: undefined } | { conflict: true; targetPath: string }

/** The lines of one file that a search over all files found. */
export interface FileMatches {
  itemId: string
  /** The file's name without its extension. */
  title: string
  filePath: string
  matches: { lineNumber: number; lineContent: string }[]
}

export type GlobalSearchReply =
  | { success: true; data: FileMatches[] }
  /** `aborted`: a newer search took this one's place. */
  | { success: false; aborted?: true; error?: string }
