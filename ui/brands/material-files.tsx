import { FileText, Upload, X } from 'lucide-react'
import { type DragEvent, useState } from 'react'
import { toast } from 'sonner'
import { extensionOf, SUPPORTED_FILE_EXTENSIONS } from '../../common/knowledge'
import { LIMITS } from '../../common/limits'
import { desktopAPI } from '../bridge'
import { cn } from '../kit/cn'
import { oncePerDoubleClick } from '../kit/double-click'
import { IconButton } from '../kit/icon-button'
import { unwrapIpcResult } from '../requests/ipc-result'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import type { MaterialFile } from './create-brand'

const t = text('common')
const MIB = 1024 * 1024

/** The files that the user has chosen since the page was loaded. The main process lets the page import no others. */
const readablePaths = new Set<string>()
const isReadable = ({ path }: MaterialFile) => readablePaths.has(path)

/** Returns whether all files can still be read, and shows an error for the first one that must be chosen again. */
export function checkReadable(files: MaterialFile[]): boolean {
  const lost = files.find(file => !isReadable(file))
  if (lost) toast.error(`请重新选择文件「${lost.name}」，或将它移除`)
  return !lost
}

/** Returns whether all files are small enough, and shows an error for the first one that is not. */
export function checkSizes(files: MaterialFile[]): boolean {
  const tooLarge = files.find(({ size }) => size > LIMITS.MAX_FILE_SIZE)
  if (tooLarge)
    toast.error(t('brand.fileSizeLimit', { name: tooLarge.name, limit: LIMITS.MAX_FILE_SIZE / MIB }))
  return !tooLarge
}

async function pickFiles(): Promise<MaterialFile[]> {
  const filters = [{ name: t('brand.add.files.filterName'), extensions: SUPPORTED_FILE_EXTENSIONS }]
  return unwrapIpcResult(await desktopAPI.dialogs.openFiles(filters)) ?? []
}

async function readDrop(dropped: File[]): Promise<MaterialFile[]> {
  const located = await Promise.all(
    dropped.map(async file => ({
      path: await desktopAPI.localfiles.getPathFromDrag(file),
      name: file.name,
      size: file.size,
    })),
  )
  return located.filter(({ path }) => path)
}

/** Returns the files that can be imported and tells the user about the others. */
function onlySupported(files: MaterialFile[]): MaterialFile[] {
  const isSupported = ({ name }: MaterialFile) => SUPPORTED_FILE_EXTENSIONS.includes(extensionOf(name))
  const refused = files.filter(file => !isSupported(file))
  if (refused.length)
    toast.error(t('knowledge.unsupportedFileType'), {
      description: refused.map(({ name }) => name).join('、'),
    })
  return files.filter(isSupported)
}

const sizeText = (bytes: number) => (bytes < 1024 ? `${bytes}B` : `${Math.round(bytes / 1024)}KB`)

/** Lets the user pick or drop files for the brand's knowledge base. */
export function MaterialFiles({
  files,
  onChange,
}: {
  files: MaterialFile[]
  onChange: (change: (files: MaterialFile[]) => MaterialFile[]) => void
}) {
  const [isOver, setIsOver] = useState(false)

  async function add(choose: () => Promise<MaterialFile[]>) {
    try {
      // The system dialog's filter can be bypassed, so check the types again.
      const chosen = onlySupported(await choose())
      if (!chosen.length || !checkSizes(chosen)) return
      tracker.track('workspace_brand_file_upload', {
        file_count: chosen.length,
        total_size_bytes: chosen.reduce((sum, { size }) => sum + size, 0),
      })
      const newPaths = chosen.map(({ path }) => path).filter(path => !readablePaths.has(path))
      for (const path of newPaths) readablePaths.add(path)
      // A file that was listed before a restart is replaced by the one that can be read.
      onChange(files => [...files.filter(({ path }) => !newPaths.includes(path)), ...chosen])
    } catch (error) {
      console.error('Failed to select files:', error)
    }
  }

  function remove(file: MaterialFile) {
    tracker.track('workspace_brand_file_cancel', {
      file_name_extension: file.name.split('.').pop(),
      file_size_bytes: file.size,
    })
    onChange(files => files.filter(other => other !== file))
  }

  function onDrop(event: DragEvent) {
    event.preventDefault()
    setIsOver(false)
    const dropped = [...event.dataTransfer.files]
    void add(() => readDrop(dropped))
  }

  return (
    <div>
      <p className="mb-1 text-body-sm font-semibold">{t('brand.add.files.label')}</p>
      <button
        type="button"
        data-dialog-input
        onClick={oncePerDoubleClick(() => add(pickFiles))}
        onDragOver={event => {
          event.preventDefault()
          setIsOver(true)
        }}
        onDragLeave={() => setIsOver(false)}
        onDrop={onDrop}
        className={cn(
          'flex w-full items-center justify-center gap-3 rounded-control border border-dashed border-border-strong px-4 py-3.5 text-left transition-colors',
          isOver ? 'border-primary bg-primary-soft' : 'hover:bg-surface',
        )}
      >
        <Upload aria-hidden className="size-5 shrink-0 text-primary" />
        <span>
          <span className="block text-body">{t('brand.add.files.uploadText')}</span>
          <span className="block text-caption text-muted-foreground">
            {t('brand.add.files.supportedFormats')}
          </span>
        </span>
      </button>
      {files.length > 0 && (
        <ul className="mt-2">
          {files.map((file, index) => (
            // The key includes the index, because a file may have been chosen twice.
            <li key={`${file.path}${index}`} className="flex h-8 items-center gap-2">
              <FileText aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
              <span
                title={file.name}
                className="min-w-0 flex-1 truncate text-body-sm [text-autospace:no-autospace]"
              >
                {file.name}
              </span>
              <span
                className={cn('text-caption', isReadable(file) ? 'text-muted-foreground' : 'text-warning')}
              >
                {isReadable(file) ? sizeText(file.size) : '需要重新选择'}
              </span>
              <IconButton
                label={t('brand.add.files.removeAriaLabel', { name: file.name })}
                size="icon-xs"
                className="-mr-1.5 [&_svg]:size-3.5"
                onClick={() => remove(file)}
              >
                <X />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
    </div>
  )
}
