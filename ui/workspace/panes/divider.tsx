import { type KeyboardEvent, useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useBrowserViewportStore } from '../../browser/viewport-store'
import { cn } from '../../kit/cn'
import type { Resize } from './use-pane-widths'

const KEY_DIRECTIONS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 }
const STEP = 16
const LARGE_STEP = 64

/** The gap between two panes, which the pointer or the arrow keys can move. */
export function Divider({
  label,
  width,
  beginResize,
}: {
  label: string
  /** The current width of the pane that it resizes. */
  width: number
  beginResize(): Resize
}) {
  const [drag, setDrag] = useState<{ startX: number; resize: Resize }>()

  useEffect(() => {
    if (!drag) return
    let frame = 0
    const end = () => setDrag(undefined)
    const move = ({ clientX }: PointerEvent) => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => drag.resize.move(Math.round(clientX - drag.startX)) || end())
    }
    const listeners = new AbortController()
    addEventListener('pointermove', move, listeners)
    addEventListener('pointerup', end, listeners)
    addEventListener('pointercancel', end, listeners)
    useBrowserViewportStore.setState({ isResizingPanel: true })
    return () => {
      listeners.abort()
      cancelAnimationFrame(frame)
      useBrowserViewportStore.setState({ isResizingPanel: false })
      drag.resize.end('drag')
    }
  }, [drag])

  function step(event: KeyboardEvent) {
    const direction = KEY_DIRECTIONS[event.key]
    if (!direction) return
    event.preventDefault()
    const resize = beginResize()
    resize.move(direction * (event.shiftKey ? LARGE_STEP : STEP))
    resize.end('keyboard')
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: an hr element cannot hold the line that shows on hover
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={width}
      tabIndex={0}
      onKeyDown={step}
      onPointerDown={event => {
        if (event.button !== 0) return
        event.preventDefault()
        setDrag({ startX: event.clientX, resize: beginResize() })
      }}
      className="group window-no-drag flex w-2 shrink-0 cursor-col-resize touch-none justify-center py-3 outline-none"
    >
      <span
        className={cn(
          'w-0.5 rounded-full transition-colors group-focus-visible:bg-primary',
          drag ? 'bg-primary' : 'group-hover:bg-border-strong/50',
        )}
      />
      {/* Shows the resize cursor everywhere, and keeps frames and hover effects from taking the pointer. */}
      {drag && createPortal(<div className="fixed inset-0 z-40 cursor-col-resize" />, document.body)}
    </div>
  )
}
