import { ChevronRight, EllipsisVertical } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { extensionOf } from '../../../common/knowledge'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'
import { KnowledgeFileIcon } from '../../chat/files/knowledge-file-icon'
import { Badge } from '../../kit/badge'
import { cn } from '../../kit/cn'
import { isLocked, lastSegment, ROW_HEIGHT, type Row, TOP_PADDING } from './rows'
import type { Drag } from './use-tree-drag'

const INDENT = 14

const NodeIcon = ({ node, ...props }: { node: KnowledgeTreeNode; isOpen?: boolean; className?: string }) => (
  <KnowledgeFileIcon
    fileName={node.path || 'temp.md'}
    isDirectory={node.kind === 'dir'}
    isSystem={isLocked(node)}
    {...props}
  />
)

const labelOf = ({ name, path, isSystemFile }: KnowledgeTreeNode) =>
  isSystemFile ? `${name}.${extensionOf(path)}` : name

export function KnowledgeTreeRow({
  row: { node, level },
  index,
  isOpen,
  isSelected,
  hasCursor,
  isMarked,
  nameInput,
  onToggle,
  onMenu,
  ...props
}: ComponentProps<'div'> & {
  row: Row
  index: number
  isOpen: boolean
  isSelected: boolean
  hasCursor: boolean
  /** The row is the target of a drag, or its menu is open. */
  isMarked: boolean
  /** Replaces the name while it is edited. */
  nameInput?: ReactNode
  onToggle(): void
  onMenu(anchor: { x: number; y: number }): void
}) {
  const isFolder = node.kind === 'dir'
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the tree keeps the focus and names its active row
    <div
      role="treeitem"
      data-id={node.id}
      aria-label={labelOf(node)}
      aria-level={level + 1}
      aria-selected={isSelected}
      aria-expanded={isFolder ? isOpen : undefined}
      data-marked={isMarked || undefined}
      style={{ top: TOP_PADDING + index * ROW_HEIGHT, height: ROW_HEIGHT, paddingLeft: 4 + level * INDENT }}
      className={cn(
        'group/row absolute inset-x-[calc(var(--page-inset,--spacing(4))_-_--spacing(2))] flex items-center rounded-chip pr-1 text-body-sm -outline-offset-1 outline-primary',
        isSelected ? 'bg-primary-soft font-semibold text-primary' : 'hover:bg-surface',
        hasCursor && 'group-focus-visible/tree:outline',
        'data-marked:outline',
      )}
      {...props}
    >
      <span
        aria-hidden
        className="flex h-full w-5.5 shrink-0 items-center justify-center text-muted-foreground"
        onClick={event => {
          if (!isFolder) return
          event.stopPropagation()
          onToggle()
        }}
      >
        {isFolder && <ChevronRight className={cn('size-3.5 transition-transform', isOpen && 'rotate-90')} />}
      </span>
      <NodeIcon node={node} isOpen={isOpen} className={cn('mr-2', isSelected && 'text-primary')} />
      {nameInput || (
        <>
          <span
            title={node.isSystemFile ? lastSegment(node.path) : node.name}
            className="min-w-0 flex-1 truncate [text-autospace:no-autospace]"
          >
            {labelOf(node)}
          </span>
          {node.isUnreadable && (
            <span
              title="应用没有读取此文件夹的权限"
              className="ml-2 shrink-0 text-caption font-normal text-muted-foreground"
            >
              无法读取
            </span>
          )}
          <button
            type="button"
            title="更多操作"
            aria-haspopup="menu"
            tabIndex={hasCursor ? 0 : -1}
            className={cn(
              'flex size-5.5 shrink-0 items-center justify-center rounded-chip text-muted-foreground opacity-0 -outline-offset-2',
              'group-hover/row:opacity-100 hover:bg-elevated hover:text-foreground focus-visible:opacity-100',
              hasCursor && 'group-focus-visible/tree:opacity-100',
            )}
            onClick={event => {
              event.stopPropagation()
              const { left, bottom } = event.currentTarget.getBoundingClientRect()
              onMenu({ x: left, y: bottom })
            }}
          >
            <EllipsisVertical className="size-3.5" />
          </button>
        </>
      )}
    </div>
  )
}

/** The chip that follows the pointer while nodes are dragged. */
export const KnowledgeDragPreview = ({ drag: { x, y, grabbed, nodes } }: { drag: Drag }) =>
  createPortal(
    <div
      data-slot="drag-preview"
      style={{ transform: `translate(${x + 12}px, ${y + 8}px)` }}
      className="pointer-events-none fixed top-0 left-0 z-[70] flex h-8 items-center gap-2 rounded-control border border-border bg-popover px-2.5 text-body-sm shadow-menu"
    >
      <NodeIcon node={grabbed} />
      <span className="max-w-40 truncate">{grabbed.name}</span>
      {nodes.length > 1 && (
        <Badge tone="primary" className="rounded-full">
          +{nodes.length - 1}
        </Badge>
      )}
    </div>,
    document.body,
  )
