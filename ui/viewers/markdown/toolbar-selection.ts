/** Code, formulas and tables do not take most of the formats that the toolbar offers. */
const TEXT_BLOCK = ':is(p, h1, h2, h3, h4, h5, h6, li):not(.vditor-wysiwyg__block *, table *)'

/** Markdown has no lists or code blocks in table cells. The editor would take the table apart. */
const UNFIT_FOR_TABLES = ['list', 'ordered-list', 'check', 'code']

/** Prepares the selection for the pressed button of the toolbar, where the editor alone would destroy text. */
export function prepareSelection(event: Event, surface: HTMLElement, lastRange?: Range) {
  ensureCaret(event, surface, lastRange)
  excludeFrontMatter(surface)
  const node = findCaret(surface, lastRange)
  const element = node instanceof Element ? node : node?.parentElement
  const button = (event.target as Element).closest<HTMLElement>('[data-type]')?.dataset.type ?? ''
  if (element?.closest('table') && UNFIT_FOR_TABLES.includes(button)) event.stopPropagation()
  // A selected word that is bold would be deleted instead of moving into the code block.
  const marked = element?.closest('strong, em, s, code, a')
  const selection = getSelection()!
  if (button === 'code' && marked && !selection.isCollapsed) selection.getRangeAt(0).selectNode(marked)
}

/** Pressing a button can take the selection out of the text. The editor then uses the last one. */
function findCaret(surface: HTMLElement, lastRange?: Range) {
  const { anchorNode } = getSelection()!
  return surface.contains(anchorNode) ? anchorNode : lastRange?.startContainer
}

/**
 * Puts the caret into the first text in view, unless it is in the text already. Without a caret, the list buttons would
 * empty the first paragraph of the document, and others would write in front of its front matter.
 */
function ensureCaret(event: Event, surface: HTMLElement, lastRange?: Range) {
  const node = findCaret(surface, lastRange)
  if (!surface.firstChild || (node && node !== surface && surface.contains(node))) return
  const blocks = [...surface.querySelectorAll(TEXT_BLOCK)]
  const { top } = surface.getBoundingClientRect()
  const block = blocks.find(block => block.getBoundingClientRect().top >= top) ?? blocks[0]
  if (!block) return event.stopPropagation()
  surface.focus({ preventScroll: true })
  getSelection()!.collapse(block, 0)
}

/** Formats would destroy front matter, so they apply to the rest of the selected text. */
function excludeFrontMatter(surface: HTMLElement) {
  const selection = getSelection()!
  const block = surface.querySelector(':scope > [data-type=yaml-front-matter]')
  if (!block || selection.isCollapsed || !selection.containsNode(block, true)) return
  const range = selection.getRangeAt(0)
  const text = block.nextElementSibling
  if (text && !block.contains(range.endContainer)) range.setStart(text, 0)
}
