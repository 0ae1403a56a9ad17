type Side = 'top' | 'bottom' | 'left' | 'right'
export type Placement = Side | 'floating'

export interface Rect {
  left: number
  top: number
  right: number
  bottom: number
}
interface Size {
  width: number
  height: number
}

const GAP = 12
const WINDOW_MARGIN = 16
const FLOATING_INSET = 24

/** The last side of each list is taken whether or not the card fits. */
const SIDES_TO_TRY: Record<Side, Side[]> = {
  top: ['top', 'bottom', 'right', 'left'],
  bottom: ['bottom', 'top', 'right', 'left'],
  left: ['left', 'right', 'bottom', 'top'],
  right: ['right', 'left', 'bottom', 'top'],
}

export function computeUnionRect(rects: Rect[]): Rect | undefined {
  if (!rects.length) return undefined
  const edges = (side: Side) => rects.map(rect => rect[side])
  return {
    left: Math.min(...edges('left')),
    top: Math.min(...edges('top')),
    right: Math.max(...edges('right')),
    bottom: Math.max(...edges('bottom')),
  }
}

export function computePopoverPosition(
  target: Rect | undefined,
  { width, height }: Size,
  placement: Placement,
  window: Size,
): { top: number; left: number; adjustedPlacement: Placement } {
  if (!target || placement === 'floating')
    return {
      top: window.height - height - FLOATING_INSET,
      left: window.width - width - FLOATING_INSET,
      adjustedPlacement: 'floating',
    }

  const maxLeft = window.width - width - WINDOW_MARGIN
  const maxTop = window.height - height - WINDOW_MARGIN
  const left = Math.min(Math.max((target.left + target.right - width) / 2, WINDOW_MARGIN), maxLeft)
  const top = Math.min(Math.max((target.top + target.bottom - height) / 2, WINDOW_MARGIN), maxTop)
  const places = {
    top: { left, top: target.top - GAP - height },
    bottom: { left, top: target.bottom + GAP },
    left: { top, left: target.left - GAP - width },
    right: { top, left: target.right + GAP },
  }
  const fits = {
    top: places.top.top >= WINDOW_MARGIN,
    bottom: places.bottom.top <= maxTop,
    left: places.left.left >= WINDOW_MARGIN,
    right: places.right.left <= maxLeft,
  }
  const sides = SIDES_TO_TRY[placement]
  const side = sides.find(side => fits[side]) ?? sides.at(-1)!
  return { ...places[side], adjustedPlacement: side }
}
