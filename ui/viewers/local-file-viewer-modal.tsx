import { useQuery } from '@tanstack/react-query'
import {
  Clock,
  File,
  FileArchive,
  FileCode,
  FileImage,
  FileSpreadsheet,
  FileText,
  HardDrive,
} from 'lucide-react'
import { decodePath } from '../../common/decode-path'
import { EXPORTABLE_TEXT_EXTENSIONS } from '../../common/knowledge'
import { desktopAPI } from '../bridge'
import { Dialog, DialogClose, DialogFooter, DialogHeader, DialogTitle } from '../kit/dialog'
import { unwrapIpcResult } from '../requests/ipc-result'
import { language } from '../texts'
import { useTrackScreen } from '../usage/use-track-screen'
import { useWorkspaceStore } from '../workspace-store'
import { ARCHIVE_EXTENSIONS, type FileLoadResult, fileNameOf } from './file-types'
import { UnifiedFileEditor } from './unified-file-editor'

const textExtensions = EXPORTABLE_TEXT_EXTENSIONS.filter(extension => extension !== 'markdown')

const icons = [
  { Icon: FileText, types: ['md', 'txt'] },
  { Icon: FileImage, types: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg'] },
  { Icon: FileSpreadsheet, types: ['csv', 'xlsx', 'xls'] },
  { Icon: FileCode, types: ['json', 'js', 'ts', 'tsx', 'py', 'html', 'css', 'yaml', 'yml'] },
  { Icon: FileArchive, types: ARCHIVE_EXTENSIONS },
]

const SIZE_UNITS = ['Bytes', 'KB', 'MB', 'GB']

function formatSize(bytes: number) {
  const unit = bytes && Math.min(SIZE_UNITS.length - 1, Math.floor(Math.log2(bytes) / 10))
  return `${Number((bytes / 1024 ** unit).toFixed(2))} ${SIZE_UNITS[unit]}`
}

async function readFile(path: string, fileType: string): Promise<FileLoadResult> {
  const { readText, getUrl } = desktopAPI.localfiles
  return textExtensions.includes(fileType)
    ? { content: unwrapIpcResult(await readText(path), 'localfiles:readText'), contentType: 'text' }
    : { content: unwrapIpcResult(await getUrl(path), 'localfiles:getUrl'), contentType: 'binary' }
}

const close = () => useWorkspaceStore.getState().setViewingLocalFilePath(null)

/** Shows a file that lies outside the knowledge base, read-only. */
export function LocalFileViewerModal() {
  const reference = useWorkspaceStore(store => store.viewingLocalFilePath)
  // The lines of a reference are already the store's scroll target.
  const path = reference?.replace(/#L?\d+([-~]L?\d+)?$/i, '') ?? ''
  useTrackScreen('local_file_viewer', { active: !!path, isModal: true })
  const { data: info } = useQuery({
    queryKey: ['local-file-info', path],
    // The read of the content fails for the same reasons and shows the toast.
    queryFn: async () =>
      unwrapIpcResult(await desktopAPI.localfiles.readInfo(path), {
        channel: 'localfiles:readInfo',
        silent: true,
      }),
    enabled: !!path,
  })
  if (!path) return null

  const shownPath = decodePath(path)
  const name = info?.name ?? fileNameOf(shownPath)
  const fileType = name.split('.').pop()!.toLowerCase()
  const Icon = icons.find(({ types }) => types.includes(fileType))?.Icon ?? File
  return (
    <Dialog open onClose={close} className="h-[80vh] max-w-240">
      <DialogHeader className="flex items-center gap-3 border-b border-border py-3 pr-14">
        <Icon className="size-5 shrink-0 text-muted-foreground" />
        <div className="min-w-0 [text-autospace:no-autospace]">
          <DialogTitle className="truncate pr-0 text-heading">{name}</DialogTitle>
          <p title={shownPath} className="flex items-center gap-1.5 text-caption text-muted-foreground">
            <HardDrive className="size-3.5 shrink-0" />
            <span className="truncate">{shownPath}</span>
          </p>
        </div>
        <DialogClose />
      </DialogHeader>
      <div data-autofocus tabIndex={-1} className="min-h-0 flex-1 outline-none">
        <UnifiedFileEditor
          readOnly
          scene="local-preview"
          fileKey={path}
          filePath={shownPath}
          fileType={fileType}
          onLoad={() => readFile(path, fileType)}
        />
      </div>
      {info && (
        <DialogFooter className="justify-between py-2 text-caption text-muted-foreground">
          <span>{`大小: ${formatSize(info.size)}`}</span>
          <span className="flex items-center gap-1.5">
            <Clock className="size-3.5" />
            {`修改时间: ${new Date(info.mtime).toLocaleString(language)}`}
          </span>
        </DialogFooter>
      )}
    </Dialog>
  )
}
