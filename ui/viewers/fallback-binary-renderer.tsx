import { File, FileArchive } from 'lucide-react'
import { memo } from 'react'
import { EmptyState } from '../kit/placeholders'
import { ARCHIVE_EXTENSIONS } from './file-types'

export const FallbackBinaryRenderer = memo(function FallbackBinaryRenderer({
  fileName,
  fileType,
}: {
  fileName?: string
  fileType: string
}) {
  return (
    <EmptyState
      className="h-full break-all"
      icon={ARCHIVE_EXTENSIONS.includes(fileType) ? <FileArchive className="text-warning" /> : <File />}
      title={fileName || 'Unknown File'}
      hint="此文件类型暂不支持直接在线预览或编辑"
    />
  )
})
