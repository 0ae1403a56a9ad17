import { useEffect, useEffectEvent } from 'react'
import { useWorkspaceStore } from '../../workspace-store'
import { type LineRange, parseLineRange } from './line-range'
import './highlight.css'

export const HIGHLIGHT_CLS = 'velmora-ref-highlight'
const HIGHLIGHT_DURATION = 2000

/** Highlights the store's line target once the view is ready. `highlight` returns the function that removes its mark. */
export function useScrollTarget(isReady: boolean, highlight: (range: LineRange) => () => void) {
  const target = useWorkspaceStore(store => store.editorScrollTarget)
  const mark = useEffectEvent(highlight)
  useEffect(() => {
    if (!isReady || !target) return
    const clearTarget = () => useWorkspaceStore.getState().setEditorScrollTarget(null)
    const range = parseLineRange(target)
    if (!range) return clearTarget()
    const removeMark = mark(range)
    const timer = setTimeout(clearTarget, HIGHLIGHT_DURATION)
    return () => {
      clearTimeout(timer)
      removeMark()
    }
  }, [isReady, target])
}
