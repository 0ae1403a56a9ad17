import { decodePath } from '../../../common/decode-path'
import { getDisplayPath } from '../../../common/knowledge'
import { readKnowledgePath } from '../../../common/knowledge-path'
import { cn } from '../../kit/cn'
import { splitLineRange } from './file-paths'
import { navigateToFileReference } from './file-references'
import { KnowledgeFileIcon } from './knowledge-file-icon'

/** A file, folder or passage inside a message or the composer. A click opens it. */
export function FileChip({
  name,
  path,
  isDirectory,
  threadId,
  messageId,
  tabIndex,
  className,
}: {
  name: string
  /** Encoded, with its line range. */
  path: string
  isDirectory: boolean
  threadId?: string | null
  messageId?: string
  tabIndex?: number
  className?: string
}) {
  const file = decodePath(splitLineRange(path).file)
  return (
    <button
      type="button"
      title={getDisplayPath(readKnowledgePath(file))}
      tabIndex={tabIndex}
      className={cn(
        'mx-0.5 inline-flex h-5.5 max-w-[calc(100%-4px)] cursor-pointer items-center gap-1 rounded-chip border border-border bg-card px-1.5 align-top text-caption transition-colors hover:border-primary',
        className,
      )}
      onClick={() =>
        navigateToFileReference(path, {
          event: 'workspace_chat_attachment_click',
          threadId,
          messageId,
          extra: { is_directory: isDirectory },
        })
      }
    >
      <KnowledgeFileIcon fileName={file} isDirectory={isDirectory} className="size-3.5 text-primary" />
      <span className="truncate [text-autospace:no-autospace]">{name}</span>
    </button>
  )
}
