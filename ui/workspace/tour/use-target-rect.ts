import { useEffect, useState } from 'react'
import { computeUnionRect, type Rect } from './popover-position'

/**
 * Returns the rectangle around all elements with the marker. It measures on every frame, because the elements move
 * in many ways while the tour is open: panes slide in, the tab strip scrolls, the window is resized.
 */
export function useTargetRect(marker: string | undefined) {
  const [rect, setRect] = useState<Rect>()
  useEffect(() => {
    if (!marker) return
    let frame = requestAnimationFrame(function measure() {
      const elements = [...document.querySelectorAll(`[data-tour="${marker}"]`)]
      const next = computeUnionRect(elements.map(element => element.getBoundingClientRect()))
      setRect(last => (JSON.stringify(last) === JSON.stringify(next) ? last : next))
      frame = requestAnimationFrame(measure)
    })
    return () => cancelAnimationFrame(frame)
  }, [marker])
  return marker ? rect : undefined
}
