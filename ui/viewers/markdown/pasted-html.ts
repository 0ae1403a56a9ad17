import { BOLD_GUARD } from '../../../common/chinese-bold'

/** Prepares HTML from another program for the editor's converter. */
export function preparePastedHtml(html: string) {
  const template = Object.assign(document.createElement('template'), { innerHTML: html })
  const { content } = template
  showListMarkers(content)
  for (const table of content.querySelectorAll('table')) {
    splitCellsOf(table)
    // The converter escapes a "|" in a cell only outside these elements. Unescaped, it breaks up the table.
    for (const wrapper of table.querySelectorAll('span, font')) wrapper.replaceWith(...wrapper.childNodes)
  }
  guardEmphasis(content)
  return template.innerHTML
}

/** Word writes list items as paragraphs. Their bullet is a letter of a symbol font, followed by hard spaces. */
function showListMarkers(content: DocumentFragment) {
  for (const marker of content.querySelectorAll('p > span:first-child')) {
    const [, sign] = /^(\d+\.|[^\d\s])\xa0+\s*$/.exec(marker.textContent) ?? []
    if (sign) marker.textContent = sign.length > 1 ? `${sign} ` : '- '
  }
}

/**
 * The converter puts an invisible character between emphasis and a punctuation mark, which needs the same guard.
 * Emphasis around whole paragraphs would become plain asterisks. Some programs wrap everything in such an element.
 */
function guardEmphasis(content: DocumentFragment) {
  for (const element of content.querySelectorAll('b, strong, i, em')) {
    if (element.querySelector('p, div, h1, h2, h3, h4, h5, h6, ul, ol, table')) {
      element.replaceWith(...element.childNodes)
      continue
    }
    const text = element.textContent
    if (/^[\p{P}\p{S}]/u.test(text)) element.prepend(BOLD_GUARD)
    if (/[\p{P}\p{S}]$/u.test(text)) element.append(BOLD_GUARD)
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
