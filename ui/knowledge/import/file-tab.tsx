import { CircleCheck, CircleX, TriangleAlert, Upload, X } from 'lucide-react'
import { SUPPORTED_FILE_EXTENSIONS } from '../../../common/knowledge'
import { LIMITS } from '../../../common/limits'
import { KnowledgeFileIcon } from '../../chat/files/knowledge-file-icon'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { oncePerDoubleClick } from '../../kit/double-click'
import { IconButton } from '../../kit/icon-button'
import { Spinner } from '../../kit/spinner'
import { getIpcErrorMessage } from '../../requests/error-texts'
import { text } from '../../texts'
import type { FileImport, FileRow } from './use-file-import'

const t = text('workspace')

const TINTS: Record<FileRow['status'], string> = {
  pending: 'bg-surface dark:bg-elevated',
  importing: 'bg-info-soft',
  success: 'bg-success-soft',
  failed: 'bg-destructive-soft',
}

function formatFileSize(bytes: number) {
  if (bytes < 1024) return `${bytes}B`
  const kilobytes = Math.round(bytes / 1024)
  return kilobytes < 1024 ? `${kilobytes}KB` : `${Number((kilobytes / 1024).toFixed(1))}MB`
}

/** The picker, the chosen files and the outcome of each. */
export function FileTab({ files: { rows, isImporting, summary, choose, remove } }: { files: FileImport }) {
  if (!rows.length) return <PickerButton onClick={choose} />
  return (
    <div className="flex flex-col gap-2">
      <div role="status" className="flex min-h-8 flex-col justify-center">
        {summary ? (
          <Summary rows={rows} summary={summary} />
        ) : isImporting ? (
          <>
            {t('knowledge.import.batch.processing', { current: rows.length, total: rows.length })}
            <div className="mt-1 h-1 animate-pulse rounded-full bg-primary" />
          </>
        ) : (
          <div className="flex items-center justify-between">
            {t('knowledge.import.batch.selectedCount', { count: rows.length })}
            <Button variant="outline" size="sm" onClick={oncePerDoubleClick(choose)}>
              {t('knowledge.import.batch.selectFiles')}
            </Button>
          </div>
        )}
      </div>
      <ul className="flex max-h-60 flex-col gap-1 overflow-y-auto">
        {rows.map(row => (
          <li
            key={row.path}
            data-status={row.status}
            className={cn(
              'flex h-9 shrink-0 items-center gap-2 rounded-control pr-1.5 pl-3',
              TINTS[row.status],
            )}
          >
            <KnowledgeFileIcon fileName={row.name} />
            <span
              title={row.path}
              className="min-w-0 flex-1 truncate text-body-sm [text-autospace:no-autospace]"
            >
              {row.name}
            </span>
            <span className="text-caption text-muted-foreground">{formatFileSize(row.size)}</span>
            <StatusMark row={row} onRemove={() => remove(row)} />
          </li>
        ))}
      </ul>
    </div>
  )
}

const PickerButton = ({ onClick }: { onClick(): void }) => (
  <button
    type="button"
    data-autofocus
    data-dialog-input
    className="flex h-40 w-full flex-col items-center justify-center rounded-card border border-dashed border-border-strong text-caption text-muted-foreground transition-colors hover:border-primary hover:bg-surface"
    onClick={oncePerDoubleClick(onClick)}
  >
    <Upload aria-hidden className="size-5 text-primary" />
    <span className="mt-2 mb-1 text-body font-semibold text-foreground">
      {t('knowledge.import.batch.selectFiles')}
    </span>
    <span>
      {t('knowledge.import.supportedFormats', {
        formats: SUPPORTED_FILE_EXTENSIONS.join(', ').toUpperCase(),
      })}
    </span>
    <span>{t('knowledge.import.maxFileSize', { size: formatFileSize(LIMITS.MAX_FILE_SIZE) })}</span>
  </button>
)

function StatusMark({ row: { status, name }, onRemove }: { row: FileRow; onRemove(): void }) {
  if (status === 'importing') return <Spinner className="m-1 size-4 text-info" />
  if (status === 'success')
    return (
      <CircleCheck
        role="img"
        aria-label={t('knowledge.import.success')}
        className="m-1 size-4 text-success"
      />
    )
  return (
    <IconButton
      label={t('common:brand.add.files.removeAriaLabel', { name })}
      size="icon-xs"
      onClick={onRemove}
    >
      {status === 'failed' ? <CircleX className="size-4 text-destructive" /> : <X className="size-4" />}
    </IconButton>
  )
}

const Summary = ({ rows, summary }: { rows: FileRow[]; summary: NonNullable<FileImport['summary']> }) => (
  <>
    <p className="flex items-center gap-2 font-semibold">
      {summary.failed ? (
        <TriangleAlert className="size-4 text-warning" />
      ) : (
        <CircleCheck className="size-4 text-success" />
      )}
      {t('knowledge.import.batch.summary', summary)}
    </p>
    <div className="max-h-24 overflow-y-auto pl-6 text-caption wrap-anywhere text-destructive">
      {rows.map(
        ({ path, name, error }) =>
          error && (
            <p key={path} className="mt-1">
              {name}: {getIpcErrorMessage(error)}
            </p>
          ),
      )}
    </div>
  </>
)
