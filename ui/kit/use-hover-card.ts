import { type MouseEvent, useEffect, useRef, useState } from 'react'

/** Returns the props of a popover that also opens on hover. Only a card opened by keyboard moves the focus. */
export function useHoverCard(openDelayMs: number, closeDelayMs: number) {
  const [open, setOpen] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const isOpenedByPointer = useRef(false)
  useEffect(() => () => clearTimeout(timer.current), [])

  function show(next: boolean, delayMs = 0) {
    clearTimeout(timer.current)
    if (delayMs) timer.current = setTimeout(setOpen, delayMs, next)
    else setOpen(next)
  }
  const hover = {
    onPointerEnter() {
      if (!open) isOpenedByPointer.current = true
      show(true, openDelayMs)
    },
    onPointerLeave: () => show(false, closeDelayMs),
  }
  const keepFocus = (event: Event) => {
    if (isOpenedByPointer.current) event.preventDefault()
  }
  return {
    close: () => show(false),
    root: { open, onOpenChange: (next: boolean) => show(next) },
    /** For the element that opens the card on hover: the trigger, or something around it. */
    hover,
    trigger: {
      // A click usually comes after the hover has opened the card, so it must not toggle.
      onClick(event: MouseEvent) {
        event.preventDefault()
        isOpenedByPointer.current = event.detail > 0
        show(true)
      },
    },
    content: { ...hover, onOpenAutoFocus: keepFocus, onCloseAutoFocus: keepFocus },
  }
}
