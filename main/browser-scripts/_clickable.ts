import { renderedParent } from './_components'

const LEVELS = 5

/** Pages mark clickable elements by the cursor style. */
export const isClickable = (element: Element) => getComputedStyle(element).cursor === 'pointer'

/** Clicks the element and returns whether that succeeded. A listener of the page may throw. */
export function click(element: Element): boolean {
  try {
    if (element instanceof HTMLElement) element.click()
    else element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
    return true
  } catch {
    return false
  }
}

/** Returns the element and its nearest ancestors, one of which may be the clickable one. */
export function withAncestors(element: Element) {
  const found = []
  for (let at: Element | null = element; at && found.length < LEVELS; at = renderedParent(at)) found.push(at)
  return found
}
