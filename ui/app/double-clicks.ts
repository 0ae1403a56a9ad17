/** The elements that act on a click. Panels with a role do no harm, since a double click on their text stays in them. */
const CONTROLS = 'a, button, [role]'

/**
 * Keeps the second click of a double click from anything but the control that got the first. It would otherwise press
 * what the first click has opened there, or what a closed dialog has uncovered.
 */
export function keepDoubleClicksOnOneControl() {
  let control: Element | null = null
  function guard(event: MouseEvent) {
    const { type, detail, target } = event
    if (!(target instanceof Element)) return
    const isSecond = detail > 0 && detail % 2 === 0
    if (type === 'mousedown' && !isSecond) control = target.closest(CONTROLS)
    if (!isSecond || !control || control.contains(target)) return
    event.preventDefault() // A press would select text.
    if (type === 'click') event.stopPropagation()
  }
  document.addEventListener('mousedown', guard, true)
  document.addEventListener('click', guard, true)
}
