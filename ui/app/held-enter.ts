/** What Enter presses. In a text it writes lines, and in a field it searches on. */
const CONTROLS = 'a, button, [role^=menuitem], [role=option], [role=treeitem]'

/**
 * Lets a held Enter key press only one control. The system repeats the key, which would otherwise also press what the
 * first press has opened, such as the button of a confirmation.
 */
export function pressOncePerEnter() {
  document.addEventListener(
    'keydown',
    event => {
      const { key, repeat, target } = event
      if (key !== 'Enter' || !repeat || !(target as Element).closest(CONTROLS)) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
}
