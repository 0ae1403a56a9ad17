/** A right-click opens its menu before the release, and the browser's drag and drop replaces the release. */
const ENDS_OF_PRESS = ['pointerup', 'mouseup', 'contextmenu', 'pointercancel']

/**
 * Runs an action that moves the page, such as closing an editor that has lost the focus. While a pointer is pressed,
 * the action waits for the release, because the click would otherwise miss what was pressed.
 */
export function afterPress(action: () => void) {
  if (!document.querySelector(':active')) return action()
  const press = new AbortController()
  function finish() {
    press.abort()
    action()
  }
  for (const type of ENDS_OF_PRESS) addEventListener(type, finish, { capture: true, signal: press.signal })
}
