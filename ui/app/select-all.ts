/** Ctrl+A marks the text of the field that is being edited; elsewhere it would mark every label in the window. */
export function keepSelectAllInFields() {
  document.addEventListener('keydown', event => {
    if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 'a') return
    // The first element is the field itself, also inside a web view.
    const [field] = event.composedPath()
    const isEditable =
      field instanceof HTMLElement && (field.isContentEditable || field.matches('input, textarea'))
    if (!isEditable) event.preventDefault()
  })
}
