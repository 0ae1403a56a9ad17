import { useEffect, useEffectEvent, useState } from 'react'
import { tracker } from '../../usage/tracker'
import type { Side } from './use-pane-widths'

const CLOSE_DELAY_MS = 300

/** Lets a pane play its closing animation before `onClosed` removes it. */
export function useClosing(panel: Side, onClosed: () => void) {
  const [isClosing, setIsClosing] = useState(false)
  const finish = useEffectEvent(onClosed)

  useEffect(() => {
    if (!isClosing) return
    const timer = setTimeout(() => finish(), CLOSE_DELAY_MS)
    return () => clearTimeout(timer)
  }, [isClosing])

  function close() {
    if (isClosing) return
    tracker.track('workspace_panel_toggle', { panel, action: 'collapse' })
    setIsClosing(true)
  }

  return { isClosing, close }
}
