import type { FocusEvent } from 'react'

/**
 * Tells whether the user has left a field or a group of fields, which then saves its text. Another window and a dialog
 * that opens by itself only borrow the focus.
 */
export function hasLeft({ currentTarget, target, relatedTarget }: FocusEvent) {
  if (currentTarget.contains(relatedTarget) || document.activeElement === target) return false
  const dialog = relatedTarget?.closest('[data-slot=dialog]')
  return !dialog || dialog.contains(currentTarget)
}
