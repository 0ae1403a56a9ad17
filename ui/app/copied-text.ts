/** Elements without which their children lose their layout in another program. */
const FRAMES = 'table, thead, tbody, tr, ul, ol, pre, pre code, .whitespace-pre-wrap'

/**
 * Copies the structure of the selected text without the window's styles. With them, office programs draw a box around
 * every paragraph, and text from the dark theme is hardly visible.
 */
export function copyWithoutStyles() {
  document.addEventListener('copy', event => {
    const selection = getSelection()
    const { target, clipboardData } = event
    const isInField =
      target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'))
    if (event.defaultPrevented || isInField || !clipboardData || !selection || selection.isCollapsed) return
    event.preventDefault()
    clipboardData.setData('text/plain', selection.toString())
    const html = structureOf(selection.getRangeAt(0))
    if (html) clipboardData.setData('text/html', html)
  })
}

/** Returns the HTML of the text, or nothing if it has no structure. */
function structureOf(range: Range) {
  const copy = document.createElement('div')
  copy.append(range.cloneContents())
  if (!copy.childElementCount) return
  for (
    let frame: Node | null = range.commonAncestorContainer;
    frame instanceof Element && frame.matches(FRAMES);
    frame = frame.parentNode
  ) {
    const shell = frame.cloneNode() as Element
    shell.append(...copy.childNodes)
    copy.append(shell)
  }
  for (const element of copy.querySelectorAll('.select-none, svg')) element.remove()
  for (const link of copy.querySelectorAll('button')) link.replaceWith(...link.childNodes)
  for (const element of copy.querySelectorAll('.whitespace-pre-wrap'))
    element.innerHTML = element.innerHTML.replaceAll('\n', '<br>')
  return copy.innerHTML
}
