/** The elements that act on a click. Panels with a role do no harm, since a double click on their text stays in them. */
const CONTROLS = 'a, button, [role]'
/** Presses that follow each other faster belong together. */
const PAUSE_MS = 500

/**
 * Keeps the second click of a double click from anything but the control that got the first. It would otherwise press
 * what the first click has opened there, or what a closed dialog has uncovered. Whoever clicks a third time is no
 * longer double-clicking but wants each click to count, for example to remove one item of a list after the other.
 */
export function keepDoubleClicksOnOneControl() {
  let control: Element | null = null
  let isRepeating = false
  let lastPress = 0
  function guard(event: MouseEvent) {
    const { type, detail, target, timeStamp } = event
    if (!(target instanceof Element)) return
    if (type === 'mousedown') {
      // The engine counts to three and then starts again.
      isRepeating = detail === 3 || (isRepeating && timeStamp - lastPress < PAUSE_MS)
      lastPress = timeStamp
    }
    const isSecond = detail === 2 && !isRepeating
    if (type === 'mousedown' && !isSecond) control = target.closest(CONTROLS)
    if (!isSecond || !control || control.contains(target)) return
    event.preventDefault() // A press would select text.
    if (type === 'click') event.stopPropagation()
  }
  document.addEventListener('mousedown', guard, true)
  document.addEventListener('click', guard, true)
}
