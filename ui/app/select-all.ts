/**
 * Limits Ctrl+A to the field being edited, or to the document on show: the element marked `data-select-all`. The
 * browser would select every label in the window.
 */
export function keepSelectAllInFields() {
  document.addEventListener('keydown', event => {
    if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 'a') return
    // The first element of the composed path is the field itself, even inside a web view.
    const [field] = event.composedPath()
    const isEditable =
      field instanceof HTMLElement && (field.isContentEditable || field.matches('input, textarea'))
    if (isEditable) return
    event.preventDefault()
    const shown = findShownDocument()
    if (shown) getSelection()?.selectAllChildren(shown)
  })
}

/** A dialog hides the documents behind it. */
function findShownDocument() {
  const topDialog = [...document.querySelectorAll('[role=dialog]')].at(-1)
  return (topDialog ?? document).querySelector('[data-select-all]')
}
