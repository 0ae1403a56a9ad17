import { raiseDigits } from '../../../common/raised-digits'

/** Markdown has only lines in table cells. */
const BLOCKS_IN_CELLS =
  ':is(td, th) :is(p, div, h1, h2, h3, h4, h5, h6, ul, ol, li, blockquote, pre, table, tbody, tr, td)'

/** Prepares HTML from another program for the editor. */
export function preparePastedHtml(html: string) {
  const template = Object.assign(document.createElement('template'), { innerHTML: html })
  const { content } = template
  // Pages show a placeholder until a picture is scrolled into view.
  for (const picture of content.querySelectorAll<HTMLImageElement>('img[data-src]'))
    picture.setAttribute('src', picture.dataset.src!)
  for (const element of content.querySelectorAll('sup, sub'))
    if (!element.querySelector('a')) element.textContent = raiseDigits(element.textContent, element.localName)
  for (const source of content.querySelectorAll('.katex annotation')) {
    const formula = Object.assign(document.createElement('code'), {
      textContent: `$${source.textContent.trim()}$`,
    })
    formula.dataset.source = 'formula'
    source.closest('.katex')!.replaceWith(formula)
  }
  for (const code of content.querySelectorAll('pre')) joinLines(code)
  if (!html.includes('data-pm-slice'))
    for (const block of content.querySelectorAll('ul, ol, li, blockquote'))
      if (!block.textContent.trim() && !block.querySelector('img, hr, table')) block.remove()
  collectListItems(content)
  for (const caption of content.querySelectorAll('table > caption')) {
    const paragraph = document.createElement('p')
    paragraph.append(...caption.childNodes)
    caption.parentElement!.before(paragraph)
    caption.remove()
  }
  for (const table of content.querySelectorAll('table')) splitCellsOf(table)
  for (const block of content.querySelectorAll(BLOCKS_IN_CELLS)) {
    if (block.previousSibling) block.before(document.createElement('br'))
    block.replaceWith(...block.childNodes)
  }
  // Some programs wrap everything that is copied in such an element.
  for (const element of content.querySelectorAll('b, strong, i, em'))
    if (element.querySelector('p, div, h1, h2, h3, h4, h5, h6, ul, ol, table'))
      element.replaceWith(...element.childNodes)
  // A heading is bold without it, and its asterisks would appear where the title is used.
  const headings = ':is(h1, h2, h3, h4, h5, h6)'
  for (const element of content.querySelectorAll<HTMLElement>(`${headings}, ${headings} *`)) {
    element.style.fontWeight = ''
    if (element.matches('b, strong')) element.replaceWith(...element.childNodes)
  }
  return template.innerHTML
}

/** Some programs put each line of code into an element of its own. */
function joinLines(code: HTMLPreElement) {
  for (const line of code.querySelectorAll('br, div, p, code + code')) {
    if (line.localName === 'br') line.replaceWith('\n')
    else if (line.previousSibling && !line.previousSibling.textContent!.endsWith('\n')) line.before('\n')
  }
  const text = code.textContent.replace(/\n$/, '')
  const first = code.querySelector(':scope > code')
  if (first) code.replaceChildren(first)
  ;(first ?? code).textContent = text
}

const isCollected = (element: Element | null): element is Element => !!element?.matches('[data-collected]')

/** Word writes list items as paragraphs. Their bullet is a letter of a symbol font, followed by hard spaces. */
function collectListItems(content: DocumentFragment) {
  for (const marker of content.querySelectorAll('p > span:first-child')) {
    const [, sign] = /^(\d+\.|[^\d\s])\xa0+\s*$/.exec(marker.textContent) ?? []
    if (!sign) continue
    const paragraph = marker.parentElement!
    const name = sign.length > 1 ? 'ol' : 'ul'
    const level = Number(/mso-list:\s*\S+\s+level(\d)/.exec(paragraph.getAttribute('style') ?? '')?.[1] ?? 1)
    let list = paragraph.previousElementSibling
    let item: Element | undefined
    for (let depth = 1; depth < level && isCollected(list); depth++) {
      item = list.lastElementChild!
      list = item.lastElementChild
    }
    if (!isCollected(list) || list.localName !== name) {
      list = document.createElement(name)
      list.setAttribute('data-collected', '')
      // A list goes on after a paragraph that interrupts it.
      if (name === 'ol') list.setAttribute('start', `${Number.parseInt(sign, 10)}`)
      if (item) item.append(list)
      else paragraph.before(list)
    }
    marker.remove()
    list.append(document.createElement('li'))
    list.lastElementChild!.append(paragraph)
  }
}

/**
 * Fills up a table, because Markdown has no merged cells. The text of a merged cell stays in its first place, and every
 * row gets as many cells as the widest.
 */
function splitCellsOf(table: HTMLTableElement) {
  const rows = [...table.rows]
  const grid: (HTMLTableCellElement | 'covered' | undefined)[][] = rows.map(() => [])
  // Pages often give a cell more columns than the table has, so only real cells count.
  let width = 0
  for (const [top, row] of rows.entries())
    for (const cell of row.cells) {
      let left = 0
      while (grid[top][left]) left++
      width = Math.max(width, left + 1)
      for (const line of grid.slice(top, top + (cell.rowSpan || rows.length)))
        for (let column = left; column < left + cell.colSpan; column++) line[column] ??= 'covered'
      grid[top][left] = cell
    }
  for (const [top, row] of rows.entries()) {
    const name = row.cells[0]?.localName ?? 'td'
    const cells = Array.from({ length: width }, (_, column) => {
      const cell = grid[top][column]
      return cell instanceof HTMLElement ? cell : document.createElement(name)
    })
    for (const cell of cells) for (const span of ['colspan', 'rowspan']) cell.removeAttribute(span)
    row.replaceChildren(...cells)
  }
}
