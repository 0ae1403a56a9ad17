import {
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { KNOWLEDGE_ROOT, type KnowledgePath } from '../../../common/knowledge-path'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'
import { cn } from '../../kit/cn'
import type { MenuState } from './context-menu'
import { NameInput } from './name-input'
import { ROW_HEIGHT, TOP_PADDING } from './rows'
import { actionOfKey, type NodeActions } from './tree-keys'
import { KnowledgeDragPreview, KnowledgeTreeRow } from './tree-row'
import { useTreeDrag } from './use-tree-drag'
import type { TreeState } from './use-tree-state'

const SPARE_ROWS = 10
/** Leaves room below the last row for a drop or a right-click on the top level. */
const BOTTOM_PADDING = 56

interface TreeViewProps extends NodeActions {
  ref: RefObject<HTMLDivElement | null>
  tree: TreeState
  /** The node whose menu is open. */
  menuNodeId: string | undefined
  onMenu(menu: MenuState): void
  onMove(node: KnowledgeTreeNode, folderId: KnowledgePath): void
  onFinishNaming(name: string): void
  onClearSelection(): void
}

/** Draws the rows that are in view, and turns clicks, keys and drags into actions on their nodes. */
export function TreeView({
  ref,
  tree,
  menuNodeId,
  onMenu,
  onMove,
  onFinishNaming,
  onClearSelection,
  ...actions
}: TreeViewProps) {
  const { rows, cursor } = tree
  const cursorRowId = useId()
  const [scrollTop, setScrollTop] = useState(0)
  const rowsPerPage = Math.ceil(useHeight(ref) / ROW_HEIGHT)
  const dragging = useTreeDrag({ tree, scroller: ref, scrollTop, onDrop: onMove })

  const cursorIndex = tree.indexOf(cursor?.id)
  const scrolledTo = useRef<typeof cursor>(undefined)
  const cursorRow = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (cursorIndex < 0 || scrolledTo.current === cursor) return
    scrolledTo.current = cursor
    scrollToRow(ref.current!, cursorIndex)
  }, [cursor, cursorIndex, ref])

  // The rows of the cursor and of the name editor stay in the page when they are scrolled out of view.
  const first = Math.floor(scrollTop / ROW_HEIGHT) - SPARE_ROWS
  const inView = Array.from({ length: rowsPerPage + 2 * SPARE_ROWS }, (_, offset) => first + offset)
  const drawn = [...new Set([...inView, cursorIndex, tree.indexOf(tree.namedId)])]
    .filter(index => rows[index])
    .sort((a, b) => a - b)

  function onRowClick(event: MouseEvent, node: KnowledgeTreeNode) {
    event.stopPropagation()
    if (node.id === tree.namedId) return
    if (event.shiftKey) return tree.selectUpTo(node.id)
    if (event.ctrlKey || event.metaKey) return tree.toggleSelected(node.id)
    tree.select(node.id)
    actions.onActivate(node)
  }

  function openMenuAtPointer(event: MouseEvent, node?: KnowledgeTreeNode) {
    event.preventDefault()
    event.stopPropagation()
    if (!tree.namedId) onMenu({ x: event.clientX, y: event.clientY, node })
  }

  function openMenuAtCursor() {
    if (cursorIndex >= 0) scrollToRow(ref.current!, cursorIndex)
    const { left, top } = (cursorRow.current ?? ref.current!).getBoundingClientRect()
    onMenu({ x: left + 48, y: top + ROW_HEIGHT, node: rows[cursorIndex]?.node })
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.target !== event.currentTarget) return
    const { key, shiftKey } = event
    let action = actionOfKey(event, tree, rowsPerPage - 1, actions)
    if (key === 'Escape') action = dragging.drag ? dragging.cancel : onClearSelection
    if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) action = openMenuAtCursor
    if (!action) return
    event.preventDefault()
    action()
  }

  return (
    <div
      ref={ref}
      role="tree"
      aria-label="文档目录"
      aria-multiselectable
      aria-activedescendant={cursorIndex >= 0 ? cursorRowId : undefined}
      tabIndex={0}
      className={cn(
        'group/tree min-h-0 flex-1 overflow-x-hidden overflow-y-auto -outline-offset-2 select-none [overflow-anchor:none]',
        cursorIndex >= 0 && 'outline-none',
        dragging.drag && (dragging.targetId === undefined ? 'cursor-no-drop' : 'cursor-grabbing'),
        dragging.targetId === KNOWLEDGE_ROOT && 'bg-primary-soft/50',
      )}
      onScroll={event => setScrollTop(event.currentTarget.scrollTop)}
      onKeyDown={onKeyDown}
      onClick={() => dragging.isEndOfDrag() || onClearSelection()}
      onContextMenu={openMenuAtPointer}
      {...dragging.scrollerProps}
    >
      <div className="relative" style={{ height: TOP_PADDING + rows.length * ROW_HEIGHT + BOTTOM_PADDING }}>
        {drawn.map(index => {
          const { node } = rows[index]
          const hasCursor = index === cursorIndex
          return (
            <KnowledgeTreeRow
              key={node.id}
              {...(hasCursor && { id: cursorRowId, ref: cursorRow })}
              row={rows[index]}
              index={index}
              isOpen={tree.openIds.has(node.id)}
              isSelected={tree.selectedIds.has(node.id)}
              hasCursor={hasCursor}
              isMarked={node.id === dragging.targetId || node.id === menuNodeId}
              nameInput={node.id === tree.namedId && <NameInput node={node} onFinish={onFinishNaming} />}
              onToggle={() => tree.toggle(node.id)}
              onMenu={anchor => onMenu({ ...anchor, node })}
              onClick={event => onRowClick(event, node)}
              onContextMenu={event => openMenuAtPointer(event, node)}
              onPointerDown={event => node.id === tree.namedId || dragging.onRowPointerDown(event, node)}
            />
          )
        })}
      </div>
      {dragging.drag && <KnowledgeDragPreview drag={dragging.drag} />}
    </div>
  )
}

function useHeight(element: RefObject<HTMLElement | null>) {
  const [height, setHeight] = useState(window.innerHeight)
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([{ contentRect }]) => setHeight(contentRect.height))
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [element])
  return height
}

/** Scrolls as little as needed to show a row next to the view. A row farther away is brought to the middle. */
function scrollToRow(scroller: HTMLElement, index: number) {
  const { scrollTop, clientHeight } = scroller
  const highest = index * ROW_HEIGHT
  const lowest = highest + ROW_HEIGHT + 2 * TOP_PADDING - clientHeight
  const nearest = Math.min(highest, Math.max(lowest, scrollTop))
  scroller.scrollTop = Math.abs(nearest - scrollTop) > 2 * ROW_HEIGHT ? (highest + lowest) / 2 : nearest
}
