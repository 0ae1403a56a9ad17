import { useEffect, useRef, useState } from 'react'
import { tracker } from '../../usage/tracker'
import { useWorkspaceStore } from '../../workspace-store'
import {
  calculateLeftDrag,
  calculateRightDrag,
  hasRoomForAll,
  limitWidths,
  loadWidths,
  type PaneWidths,
  saveWidths,
} from './pane-widths'

export type Side = keyof PaneWidths

/** One movement of a divider. Offsets count from where the movement began. */
export interface Resize {
  /** Returns false when the pane collapsed, which ends the movement. */
  move(offset: number): boolean
  end(trigger: 'drag' | 'keyboard'): void
}

/** Holds the widths of the side panes, keeps them within the window and stores them. */
export function usePaneWidths(isLeftOpen: boolean, onCollapseLeft: () => void) {
  const container = useRef<HTMLDivElement>(null)
  const [containerWidth, setContainerWidth] = useState(innerWidth)
  const [chosen, setChosen] = useState(loadWidths)
  const [dragged, setDragged] = useState<{ layout: string; widths: PaneWidths }>()
  const layout = `${containerWidth} ${isLeftOpen}`
  // The divider follows the pointer beyond the limit, which counts again when the window or the navigation changes.
  const fitting =
    dragged?.layout === layout ? dragged.widths : limitWidths(chosen, containerWidth, isLeftOpen)
  // A narrow window has no room for both chosen widths. The navigation gives way, as it does during a drag.
  const widths = calculateRightDrag(containerWidth, isLeftOpen, fitting, 0)

  useEffect(() => saveWidths(chosen), [chosen])

  useEffect(() => {
    const measure = () => setContainerWidth(container.current!.clientWidth)
    measure()
    // The engine sends at most one resize event per frame.
    addEventListener('resize', measure)
    return () => removeEventListener('resize', measure)
  }, [])

  function beginResize(panel: Side): Resize {
    let latest = widths
    return {
      move(offset) {
        const { clientWidth } = container.current!
        const { shouldCollapse, ...next } =
          panel === 'left'
            ? calculateLeftDrag(clientWidth, widths, offset)
            : { ...calculateRightDrag(clientWidth, isLeftOpen, widths, offset), shouldCollapse: false }
        latest = next
        setDragged({ layout, widths: next })
        setChosen({
          // A pane that the movement leaves alone keeps its chosen width, even where it does not fit at present.
          left: next.left === widths.left ? chosen.left : next.left,
          right: next.right === widths.right ? chosen.right : next.right,
        })
        if (shouldCollapse) onCollapseLeft()
        return !shouldCollapse
      },
      end(trigger) {
        if (latest[panel] === widths[panel]) return
        const brand_id = useWorkspaceStore.getState().currentBrand?.id
        tracker.track('workspace_panel_resize', { panel, width: latest[panel], trigger, brand_id })
      },
    }
  }

  return { container, widths, beginResize, hasRoomForAll: hasRoomForAll(containerWidth, isLeftOpen) }
}
