import { useState } from 'react'
import { toast } from 'sonner'
import type { IpcError } from '../../../common/ipc/request'
import type { ChosenFile } from '../../../common/ipc/requests-window'
import { documentOfCompanion, isCompanion, SUPPORTED_FILE_EXTENSIONS } from '../../../common/knowledge'
import { childPath, type KnowledgePath, parentPath } from '../../../common/knowledge-path'
import type { ImportBatchResult } from '../../../common/knowledge-records'
import { desktopAPI } from '../../bridge'
import { getIpcErrorMessage } from '../../requests/error-texts'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { noteUnfinished, unfinishedImports } from '../../viewers/editing/unsaved-files'
import { fileNameOf } from '../../viewers/file-types'
import { knowledgeApi } from '../knowledge-api'

const t = text('workspace')

export interface FileRow extends ChosenFile {
  status: 'pending' | 'importing' | 'success' | 'failed'
  error?: IpcError
}

export type FileImport = ReturnType<typeof useFileImport>

export interface BatchOutcome {
  summary: { success: number; failed: number }
  /** The name of each failed file and the reason. */
  failures: string[]
  /** Set when the batch was one file and it was imported. */
  documentId?: KnowledgePath
}

const summarize = (rows: FileRow[]) => ({
  success: rows.filter(row => row.status === 'success').length,
  failed: rows.filter(row => row.status === 'failed').length,
})

export const measure = (rows: FileRow[]) => ({
  file_count: rows.length,
  total_size_bytes: rows.reduce((sum, row) => sum + row.size, 0),
})

const describeFailures = (rows: FileRow[]) =>
  rows.flatMap(({ name, error }) => (error ? `${name}: ${getIpcErrorMessage(error)}` : []))

const isScannedPdf = ({ error }: FileRow) =>
  error?.code === 'parse_failed' && error.details?.type === 'scanned_pdf'

/** Failures are matched by path, because two chosen files can have the same name. */
function withOutcome(row: FileRow, { failedTasks }: ImportBatchResult): FileRow {
  const failure = failedTasks.find(task => task.context.filePath === row.path)
  return failure ? { ...row, status: 'failed', error: failure.error } : { ...row, status: 'success' }
}

/** The reply names the companion of a PDF or DOCX file, but the user expects the file itself. */
function documentIdOf({ fileName, itemId }: ImportBatchResult['succeededTasks'][number]) {
  const name = fileNameOf(itemId)
  const isOfDocument = isCompanion(name) && !/\.(md|txt)$/i.test(fileName)
  return isOfDocument ? childPath(parentPath(itemId), documentOfCompanion(name)) : itemId
}

/** Keeps the chosen files and imports them as one batch. */
export function useFileImport(
  brandId: string,
  targetDirPath: KnowledgePath,
  onEnd: (outcome: BatchOutcome) => void,
) {
  const [rows, setRows] = useState<FileRow[]>([])
  const isImporting = rows.some(row => row.status === 'importing')
  const hasEnded = !isImporting && rows.some(row => row.status !== 'pending')

  async function choose() {
    const filters = [{ name: t('knowledge.import.fileFilterName'), extensions: SUPPORTED_FILE_EXTENSIONS }]
    const { data, error } = await desktopAPI.dialogs.openFiles(filters)
    if (error) console.error('[ImportDialog] Failed to select files:', error.message)
    if (data?.length) setRows(data.map(file => ({ ...file, status: 'pending' })))
  }

  function finish(ended: FileRow[], error_message?: string) {
    setRows(ended)
    const summary = summarize(ended)
    tracker.track('workspace_knowledge_import_file', {
      brand_id: brandId,
      ...measure(ended),
      success_count: summary.success,
      failed_count: summary.failed,
      has_scanned_pdf_error: ended.some(isScannedPdf),
      status: !summary.failed ? 'success' : summary.success ? 'partial' : 'failure',
      error_message,
    })
    if (ended.some(isScannedPdf)) toast.error(t('knowledge.import.scannedPdfError', '目前暂不支持扫描件'))
    return summary
  }

  async function start() {
    setRows(rows.map(row => ({ ...row, status: 'importing' })))
    const importing = knowledgeApi
      .importBatch({ brandId, filePaths: rows.map(row => row.path), targetDirPath })
      .catch(error => console.error('[ImportDialog] Batch import failed:', error))
    noteUnfinished(unfinishedImports, importing)
    const batch = await importing
    if (!batch) {
      const error = { code: 'internal', message: t('knowledge.import.fileImportFailed') }
      return void finish(
        rows.map(row => ({ ...row, status: 'failed', error })),
        error.message,
      )
    }
    const ended = rows.map(row => withOutcome(row, batch))
    const summary = finish(ended)
    const [only] = rows.length === 1 ? batch.succeededTasks : []
    onEnd({ summary, failures: describeFailures(ended), documentId: only && documentIdOf(only) })
  }

  return {
    rows,
    isImporting,
    summary: hasEnded ? summarize(rows) : undefined,
    choose,
    remove: (row: FileRow) => setRows(rows.filter(other => other !== row)),
    start,
  }
}
