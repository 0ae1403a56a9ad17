import { focusedElement } from './_components'
import { elementOfRef } from './_refs'

/** Focuses the element and returns whether it exists. */
export default function focusElement({ ref }: { ref: string }): boolean {
  const element = elementOfRef(ref)
  if (element && element !== focusedElement()) element.focus?.({ preventScroll: true })
  return element !== null
}
