import { ChevronRight } from 'lucide-react'
import { memo } from 'react'
import { getDisplayPath } from '../../../common/knowledge'
import type { FileMatches } from '../../../common/knowledge-records'
import { KnowledgeFileIcon } from '../../chat/files/knowledge-file-icon'
import { cn } from '../../kit/cn'
import { excerptOf } from './line-excerpt'

const rowStyles = 'flex w-full items-center rounded-chip pr-2 text-left -outline-offset-2 hover:bg-surface'

/** One file of the results with its matching lines. */
export const FileGroup = memo(function FileGroup({
  file,
  isCollapsed,
  onCollapse,
  onOpenLine,
}: {
  file: FileMatches
  isCollapsed: boolean
  onCollapse(itemId: string, isCollapsed: boolean): void
  onOpenLine(filePath: string, lineNumber: number): void
}) {
  const { itemId, filePath, matches } = file
  const segments = getDisplayPath(filePath).split('/')
  const name = segments.pop()
  return (
    <li className="[contain-intrinsic-height:auto_52px] [content-visibility:auto]">
      <button
        type="button"
        aria-expanded={!isCollapsed}
        title={getDisplayPath(filePath)}
        className={cn(rowStyles, 'h-7 gap-2 pl-2 text-body-sm [text-autospace:no-autospace]')}
        onClick={() => onCollapse(itemId, !isCollapsed)}
      >
        <ChevronRight
          className={cn('-mr-1 size-3.5 shrink-0 text-muted-foreground', !isCollapsed && 'rotate-90')}
        />
        <KnowledgeFileIcon fileName={filePath} />
        <span className="truncate">{name}</span>
        <span className="min-w-0 flex-1 truncate text-caption text-muted-foreground">
          {segments.join('/')}
        </span>
        <span className="min-w-4.5 shrink-0 rounded-full bg-elevated px-1 py-px text-center text-count text-secondary-foreground">
          {matches.length}
        </span>
      </button>
      {!isCollapsed &&
        matches.map(match => (
          <button
            key={match.lineNumber}
            type="button"
            className={cn(
              rowStyles,
              'h-6 gap-3.5 pl-8 before:size-1 before:shrink-0 before:rounded-full before:bg-border-strong',
            )}
            onClick={() => onOpenLine(filePath, match.lineNumber)}
          >
            <code className="truncate text-caption text-secondary-foreground">
              {excerptOf(match).map(({ start, text, isMarked }) =>
                isMarked ? (
                  <mark key={start} className="rounded-[2px] bg-primary-soft font-semibold text-primary">
                    {text}
                  </mark>
                ) : (
                  text
                ),
              )}
            </code>
          </button>
        ))}
    </li>
  )
})
