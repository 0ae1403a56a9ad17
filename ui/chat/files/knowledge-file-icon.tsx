import {
  File,
  FileBraces,
  FileCode,
  FileSpreadsheet,
  FileText,
  FileType,
  Folder,
  FolderOpen,
  Link,
  Lock,
} from 'lucide-react'
import type { ComponentType } from 'react'
import { cn } from '../../kit/cn'
import { splitLineRange } from './file-paths'

interface IconProps {
  className?: string
}

const LetterFileIcon = ({ letter, className }: IconProps & { letter: string }) => (
  <svg
    aria-hidden="true"
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth={2}
    strokeLinecap="round"
    strokeLinejoin="round"
    className={cn('lucide', className)}
  >
    <path d="M6 2h8l6 6v12a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2zM14 2v6h6" />
    <text
      x={12}
      y={16.5}
      textAnchor="middle"
      fontSize={8.5}
      fontWeight="bold"
      fill="currentColor"
      stroke="none"
    >
      {letter}
    </text>
  </svg>
)

const FileMarkdownIcon = (props: IconProps) => <LetterFileIcon letter="M" {...props} />
const FilePdfIcon = (props: IconProps) => <LetterFileIcon letter="P" {...props} />

const iconsByExtension = new Map<string, ComponentType<IconProps>>([
  ['md', FileMarkdownIcon],
  ['txt', FileType],
  ['csv', FileSpreadsheet],
  ['json', FileBraces],
  ['pdf', FilePdfIcon],
  ['docx', FileText],
  ['doc', FileText],
  ['html', FileCode],
])

const iconOfFile = (fileName: string) =>
  iconsByExtension.get(splitLineRange(fileName).file.split('.').pop()!.toLowerCase()) ?? File

/** The icon of a folder, a web page or a file by its type. System entries get a lock. */
export function KnowledgeFileIcon({
  fileName = '',
  isDirectory = false,
  isOpen = false,
  isSystem = false,
  isUrl = false,
  isSelected = false,
  className,
}: IconProps & {
  fileName?: string
  isDirectory?: boolean
  isOpen?: boolean
  isSystem?: boolean
  isUrl?: boolean
  isSelected?: boolean
}) {
  const FolderIcon = isOpen ? FolderOpen : Folder
  const Icon = isDirectory ? FolderIcon : isUrl ? Link : iconOfFile(fileName)
  return (
    <span
      className={cn(
        'relative inline-flex size-4 shrink-0 select-none',
        isSelected ? 'text-foreground' : 'text-muted-foreground',
        className,
      )}
    >
      <Icon className="size-full" />
      {isSystem && (
        <span
          title={isDirectory ? '系统目录' : '系统文件'}
          className="absolute -right-1 -bottom-0.5 rounded-full bg-card p-px"
        >
          <Lock className="size-2 stroke-3!" />
        </span>
      )}
    </span>
  )
}
