import { type MouseEvent, type PointerEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { useWorkspaceStore } from '../../workspace-store'
import type { TabId } from '../tab-order'
import { edgeScrollStep, gapPositions, getDropIndex, moveTab } from './tab-positions'

const LONG_PRESS_MS = 300
const DRAG_THRESHOLD = 5
const DRAG_SCROLL_FACTOR = 1.5

interface Reorder {
  tab: TabId
  mouseX: number
  mouseY: number
  /** Where the drop indicator stands among the tabs; undefined while the pointer is outside the strip. */
  indicatorLeft?: number
}

/** Handles presses on the tab strip: a drag scrolls the strip, and a long press on a tab picks the tab up. */
export function useTabReorder(stripRef: RefObject<HTMLElement | null>) {
  const [reorder, setReorder] = useState<Reorder>()
  const press = useRef<{ x: number; y: number; scrollLeft: number; longPress?: number }>(undefined)
  const dragListeners = useRef<AbortController>(undefined)
  const dropsClick = useRef(false)

  function endPress() {
    clearTimeout(press.current?.longPress)
    press.current = undefined
  }

  useEffect(
    () => () => {
      clearTimeout(press.current?.longPress)
      dragListeners.current?.abort()
    },
    [],
  )

  function pickUp(tab: TabId, x: number, y: number) {
    endPress()
    dropsClick.current = true
    const strip = stripRef.current!
    const stripLeft = strip.getBoundingClientRect().left
    const gaps = gapPositions(
      [...strip.querySelectorAll<HTMLElement>('[role=tab]')].map(({ offsetLeft, offsetWidth }) => ({
        left: offsetLeft,
        right: offsetLeft + offsetWidth,
      })),
    )
    const follow = (mouseX: number, mouseY: number) => {
      const gap = getDropIndex(gaps, mouseX - stripLeft, strip)
      setReorder({ tab, mouseX, mouseY, indicatorLeft: gaps[gap] })
      return gap
    }
    follow(x, y)

    let dropIndex = -1
    const listeners = (dragListeners.current = new AbortController())
    const move = ({ clientX, clientY }: { clientX: number; clientY: number }) => {
      strip.scrollLeft += edgeScrollStep(clientX - stripLeft, strip.clientWidth)
      dropIndex = follow(clientX, clientY)
    }
    const end = ({ type }: Event) => {
      listeners.abort()
      setReorder(undefined)
      const { tabOrder, setTabOrder } = useWorkspaceStore.getState()
      const order = moveTab(tabOrder, tabOrder.indexOf(tab), dropIndex)
      if (order && type === 'pointerup') setTabOrder(order)
    }
    addEventListener('pointermove', move, listeners)
    addEventListener('pointerup', end, listeners)
    addEventListener('pointercancel', end, listeners)
  }

  const stripHandlers = {
    onPointerDown({ button, clientX: x, clientY: y, target, currentTarget }: PointerEvent) {
      if (button !== 0) return
      endPress()
      dropsClick.current = false
      const tab = (target as Element).closest<HTMLElement>('[role=tab]')?.dataset.tab as TabId | undefined
      const longPress = tab && window.setTimeout(() => pickUp(tab, x, y), LONG_PRESS_MS)
      press.current = { x, y, scrollLeft: currentTarget.scrollLeft, longPress }
    },
    onPointerMove({ clientX, clientY, currentTarget }: PointerEvent) {
      if (!press.current) return
      const { x, y, scrollLeft, longPress } = press.current
      if (Math.max(Math.abs(clientX - x), Math.abs(clientY - y)) > DRAG_THRESHOLD) clearTimeout(longPress)
      const distance = (clientX - x) * DRAG_SCROLL_FACTOR
      currentTarget.scrollLeft = scrollLeft - distance
      if (Math.abs(distance) > DRAG_THRESHOLD) dropsClick.current = true
    },
    onPointerUp: endPress,
    onPointerLeave: endPress,
    onClickCapture(event: MouseEvent) {
      // A click that comes from the keyboard has no click count.
      if (dropsClick.current && event.detail > 0) event.stopPropagation()
    },
  }

  return { reorder, stripHandlers }
}
