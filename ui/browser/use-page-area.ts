import { type RefObject, useEffect } from 'react'
import { browserAPI, isDesktopMode } from '../bridge'
import { useBrowserViewportStore } from './viewport-store'

/** Keeps the embedded page positioned over the element as the window and its panes change size. */
export function usePageArea(area: RefObject<HTMLElement | null>) {
  useEffect(() => {
    let frame = 0
    const measureSoon = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => measure(area.current!))
    }
    measure(area.current!)
    const observer = new ResizeObserver(measureSoon)
    observer.observe(area.current!)
    // The area also moves without changing its size: with the window's edge, and while its panel slides in.
    observer.observe(document.documentElement)
    document.addEventListener('animationend', measureSoon)
    const unsubscribe = useBrowserViewportStore.subscribe((now, before) => {
      if (before.isResizingPanel && !now.isResizingPanel) measureSoon()
    })
    return () => {
      cancelAnimationFrame(frame)
      observer.disconnect()
      document.removeEventListener('animationend', measureSoon)
      unsubscribe()
    }
  }, [area])
}

function measure(element: HTMLElement) {
  const known = useBrowserViewportStore.getState()
  if (known.isResizingPanel) return
  const { left, top, width, height } = element.getBoundingClientRect()
  const area = {
    containerLeft: Math.round(left),
    containerTop: Math.round(top),
    containerWidth: Math.round(width),
    containerHeight: Math.round(height),
  }
  if (Object.entries(area).every(([side, value]) => known[side as keyof typeof area] === value)) return
  useBrowserViewportStore.setState(area)
  if (isDesktopMode())
    void browserAPI.updateContainerBounds({
      left: area.containerLeft,
      width: area.containerWidth,
      height: area.containerHeight,
    })
}
