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
