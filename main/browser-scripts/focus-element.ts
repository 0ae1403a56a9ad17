import { elementOfRef } from './_refs'

/** Answers whether the element is there. */
export default function focusElement({ ref }: { ref: string }): boolean {
  const element = elementOfRef(ref)
  if (element && element !== document.activeElement) element.focus?.({ preventScroll: true })
  return element !== null
}
