/** Where Enter acts. In a text it writes lines. */
const CONTROLS = 'a, button, input, [role^=menuitem], [role=option], [role=treeitem]'

/**
 * Lets a held Enter key act only once. The system repeats the key, which would otherwise also press what the first
 * press has opened, such as the button of a confirmation, or submit a field in which it has only completed a word.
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
