import { type MouseEvent, useRef } from 'react'

export const isRepeatedClick = (event: MouseEvent) => event.detail > 1

/** Returns a click handler that runs only once for a double click. Buttons that open a window need it. */
export const oncePerDoubleClick = (action: () => unknown) => (event: MouseEvent) => {
  if (!isRepeatedClick(event)) action()
}

/**
 * Returns props for a view that a click opens under the pointer. After a double click, they keep the second click from
 * pressing whatever the view has there.
 */
export function useSecondClickGuard() {
  const hasOwnClick = useRef(false)
  function guard(event: MouseEvent) {
    hasOwnClick.current ||= !isRepeatedClick(event)
    if (hasOwnClick.current) return
    event.preventDefault()
    event.stopPropagation()
  }
  return { onMouseDownCapture: guard, onClickCapture: guard }
}
