/**
 * Fills up the tables of pasted HTML, because Markdown has no merged cells. The text of a merged cell stays in its
 * first place, and every row gets as many cells as the widest.
 */
export function splitMergedCells(html: string) {
  if (!/<table/i.test(html)) return html
  const template = Object.assign(document.createElement('template'), { innerHTML: html })
  for (const table of template.content.querySelectorAll('table')) splitCellsOf(table)
  return template.innerHTML
}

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
