import { type PointerEvent, type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { KnowledgePath } from '../../../common/knowledge-path'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'
import { folderIdOf, isLocked, ROW_HEIGHT, TOP_PADDING } from './rows'
import type { TreeState } from './use-tree-state'

const DRAG_THRESHOLD = 5
const OPEN_AFTER_MS = 800
const SCROLL_EDGE = 24
const SCROLL_STEP = 8

export interface Drag {
  /** The node under the pointer when the drag began. */
  grabbed: KnowledgeTreeNode
  nodes: KnowledgeTreeNode[]
  x: number
  y: number
  /** The tree's place in the window. */
  bounds: DOMRect
}

/**
 * Drags rows onto folders. It uses pointer events instead of the browser's drag and drop, which loses its source
 * when the row is scrolled out of the page and competes with files that are dropped onto the window.
 */
export function useTreeDrag({
  tree,
  scroller,
  scrollTop,
  onDrop,
}: {
  tree: TreeState
  scroller: RefObject<HTMLElement | null>
  scrollTop: number
  onDrop(node: KnowledgeTreeNode, folderId: KnowledgePath): void
}) {
  const press = useRef<{ node: KnowledgeTreeNode; x: number; y: number }>(undefined)
  const hasDragged = useRef(false)
  const [drag, setDrag] = useState<Drag>()

  const isInside = !!drag && contains(drag.bounds, drag)
  const hovered = isInside
    ? tree.rows[Math.floor(Math.max(0, drag.y - drag.bounds.top + scrollTop - TOP_PADDING) / ROW_HEIGHT)]
        ?.node
    : undefined
  const folderId = folderIdOf(hovered)
  const targetId = isInside && !`${folderId}/`.startsWith(`${drag.nodes[0].id}/`) ? folderId : undefined

  const hoveredFolderId = hovered?.id === targetId ? targetId : undefined
  const open = useEffectEvent(tree.open)
  useEffect(() => {
    if (!hoveredFolderId) return
    const timer = setTimeout(() => open(hoveredFolderId), OPEN_AFTER_MS)
    return () => clearTimeout(timer)
  }, [hoveredFolderId])

  const direction = drag ? scrollDirection(drag) : 0
  useEffect(() => {
    if (!direction) return
    const timer = setInterval(() => scroller.current?.scrollBy(0, direction * SCROLL_STEP), 16)
    return () => clearInterval(timer)
  }, [direction, scroller])

  function cancel() {
    press.current = undefined
    setDrag(undefined)
  }

  return {
    drag,
    /** The folder that would take the drop. */
    targetId,
    cancel,
    /** The browser ends a drag with a click, which must not count as one. */
    isEndOfDrag: () => hasDragged.current,
    onRowPointerDown({ button, clientX: x, clientY: y }: PointerEvent, node: KnowledgeTreeNode) {
      if (button === 0 && !isLocked(node)) press.current = { node, x, y }
    },
    scrollerProps: {
      onPointerDownCapture() {
        press.current = undefined
        hasDragged.current = false
      },
      onPointerMove({ clientX: x, clientY: y, buttons, currentTarget, pointerId }: PointerEvent) {
        const start = press.current
        if (!start || buttons !== 1) return
        if (drag) return setDrag({ ...drag, x, y })
        if (Math.hypot(x - start.x, y - start.y) < DRAG_THRESHOLD) return
        currentTarget.setPointerCapture(pointerId)
        hasDragged.current = true
        const selected = tree.selectedNodes()
        const nodes = selected.some(({ id }) => id === start.node.id) ? selected : [start.node]
        setDrag({ grabbed: start.node, nodes, x, y, bounds: currentTarget.getBoundingClientRect() })
      },
      onPointerUp() {
        if (drag && targetId !== undefined) onDrop(drag.nodes[0], targetId)
        cancel()
      },
      onLostPointerCapture: cancel,
    },
  }
}

const contains = ({ left, right, top, bottom }: DOMRect, { x, y }: Drag) =>
  x >= left && x < right && y >= top && y < bottom

const scrollDirection = ({ y, bounds }: Drag) =>
  y < bounds.top + SCROLL_EDGE ? -1 : y > bounds.bottom - SCROLL_EDGE ? 1 : 0
