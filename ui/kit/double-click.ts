import type { MouseEvent } from 'react'

export const isRepeatedClick = (event: MouseEvent) => event.detail > 1

/** Returns a click handler that runs only once for a double click. Buttons that open a window need it. */
export const oncePerDoubleClick = (action: () => unknown) => (event: MouseEvent) => {
  if (!isRepeatedClick(event)) action()
}
