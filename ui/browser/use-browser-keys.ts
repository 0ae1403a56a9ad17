import { useEffect, useEffectEvent } from 'react'
import type { WindowBrowserState } from './browser-state'

const TEXT_FIELDS = 'input, textarea, [contenteditable=true]'
/** These use Escape themselves, for example to close. */
const LAYERS = '[role=dialog], [role=alertdialog], [role=menu], [role=listbox]'
/** Without their arrow keys, the other tabs and menu items could not be reached. */
const KEYBOARD_CONTROLS = `${TEXT_FIELDS}, ${LAYERS}, [role=tablist]`

const isWithin = (target: EventTarget | null, selector: string) =>
  target instanceof Element && target.closest(selector) !== null

/**
 * Keeps the window's shortcuts quiet while automation drives the page, and lets Escape hand a page back. Of the
 * keys typed into the embedded page only F6 arrives here.
 */
export function useBrowserKeys(state: WindowBrowserState, release: () => void, leavePage: () => void) {
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    if (state === 'idle') return
    if (event.key === 'F6' && isWithin(event.target, 'web-view')) leavePage()
    else if (state !== 'taken_over') {
      if (!isWithin(event.target, KEYBOARD_CONTROLS)) event.stopPropagation()
    } else if (event.key === 'Escape') {
      if (isWithin(event.target, `${TEXT_FIELDS}, ${LAYERS}`)) return
      event.stopPropagation()
      event.preventDefault()
      release()
    } else if (event.key === 'k' && (event.ctrlKey || event.metaKey)) event.stopPropagation()
  })

  useEffect(() => {
    const listeners = new AbortController()
    document.addEventListener('keydown', event => handleKey(event), {
      capture: true,
      signal: listeners.signal,
    })
    return () => {
      listeners.abort()
      document.querySelector<HTMLElement>('web-view:focus-within')?.blur()
    }
  }, [])
}
