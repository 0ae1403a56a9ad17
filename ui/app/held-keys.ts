/** Where Enter acts. In a text it writes lines. */
const CONTROLS = 'a, button, input, [role^=menuitem], [role=option], [role=treeitem]'

/**
 * Lets a held Enter or Escape key act only once. The system repeats the key, which would otherwise also press the
 * button of the dialog that it has opened, submit a field in which it has completed a word, or close the form around a
 * list that it has closed.
 */
export function actOncePerHeldKey() {
  document.addEventListener(
    'keydown',
    event => {
      const { key, repeat, target } = event
      const acts = key === 'Escape' || (key === 'Enter' && (target as Element).closest(CONTROLS))
      if (!repeat || !acts) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
