/** Pages show by the pointer's shape what reacts to a click. */
export const isClickable = (element: Element) => getComputedStyle(element).cursor === 'pointer'

/** Whether it went through: a page's own listener may fail. */
export function click(element: Element): boolean {
  try {
    if (element instanceof HTMLElement) element.click()
    else element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
    return true
  } catch {
    return false
  }
}
