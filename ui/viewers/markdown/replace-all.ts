const withoutSpace = (text: string) => text.replace(/[\s\u200b]/g, '')

/** Only a document that begins or ends with a code block, a formula or front matter needs special care. */
function isAllSelected(surface: HTMLElement) {
  const selection = getSelection()!
  const ends = [surface.firstElementChild, surface.lastElementChild]
  return (
    !selection.isCollapsed &&
    ends.some(block => block?.matches('.vditor-wysiwyg__block')) &&
    ends.every(block => selection.containsNode(block!, true)) &&
    // biome-ignore lint/performance/useDomNodeTextContent: the text content includes hidden sources, which cannot be selected
    withoutSpace(selection.toString()) === withoutSpace(surface.innerText)
  )
}

/**
 * Empties the text before something replaces all of it. The engine would keep the frame of a code block or of front
 * matter at the beginning, and put the new text into it.
 */
export function clearBeforeReplacement(surface: HTMLElement) {
  function clear() {
    surface.replaceChildren()
    getSelection()!.collapse(surface, 0)
    return true
  }
  const clearIfSelected = () => isAllSelected(surface) && clear()
  surface.addEventListener(
    'paste',
    event => {
      if (!clearIfSelected()) return
      // The event's target is no longer in the document, so the paste starts anew.
      event.stopImmediatePropagation()
      event.preventDefault()
      surface.dispatchEvent(new ClipboardEvent(event.type, event))
    },
    true,
  )
  surface.addEventListener('compositionstart', clearIfSelected, true)
  for (const type of ['copy', 'cut'])
    surface.addEventListener(
      type,
      () => {
        if (!isAllSelected(surface)) return
        // The engine's own selection leaves out a code block at the beginning.
        getSelection()!.selectAllChildren(surface)
        if (type === 'cut') setTimeout(clear)
      },
      true,
    )
  surface.addEventListener(
    'keydown',
    ({ key, ctrlKey, metaKey, altKey }) => {
      const isTyped = key.length === 1 && !ctrlKey && !metaKey && !altKey
      if (isTyped || ['Enter', 'Backspace', 'Delete'].includes(key)) clearIfSelected()
    },
    true,
  )
}
