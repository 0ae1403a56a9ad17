import type TurndownService from 'turndown'

/** HTML allows no wider cells. */
const MAX_COLSPAN = 1000
const DELIMITERS: Record<string, string> = { left: ':---', center: ':---:', right: '---:' }

/** A Turndown plugin that also converts tables with merged cells, lists or headings, and tables used for layout. */
export function tables(converter: TurndownService) {
  // Cells are converted before their table, which then needs to know where each text belongs.
  const texts = new WeakMap<Node, string>()
  converter.addRule('tableCell', {
    filter: ['th', 'td'],
    replacement(text, cell) {
      texts.set(cell, text)
      return ''
    },
  })
  converter.addRule('caption', { filter: 'caption', replacement: text => `\n\n${text}\n\n` })
  converter.addRule('table', {
    filter: 'table',
    replacement(caption, node) {
      const table = node as HTMLTableElement
      const textOf = (cell: Node) => texts.get(cell)!.trim()
      const content = isLayout(table)
        ? cellsOf(table).map(textOf).filter(Boolean).join('\n\n')
        : toMarkdownTable(table, textOf)
      return `\n\n${caption.trim()}\n\n${content}\n\n`
    },
  })
}

/** `rows` would include those of inner tables in the DOM that Turndown uses. */
const cellsOf = (table: HTMLTableElement) =>
  Array.from(table.querySelectorAll('th, td')).filter(cell => cell.closest('table') === table)

const isLayout = (table: HTMLTableElement) =>
  table.querySelector('table') !== null ||
  cellsOf(table).length === 1 ||
  (table.rows.length === 1 && table.querySelector('h1, h2, h3, h4, p ~ p') !== null)

/** The text of a merged cell stands in its first place, and the others stay empty. */
function toMarkdownTable(table: HTMLTableElement, textOf: (cell: Node) => string): string {
  const rows: string[][] = Array.from(table.rows, () => [])
  const delimiters: string[] = []
  for (const [top, { cells }] of Array.from(table.rows).entries()) {
    let left = 0
    for (const cell of Array.from(cells)) {
      while (rows[top][left] !== undefined) left++
      const width = Math.min(Number(cell.getAttribute('colspan')) || 1, MAX_COLSPAN)
      const covered = rows.slice(top, top + (Number(cell.getAttribute('rowspan')) || 1))
      for (const row of covered) for (let column = left; column < left + width; column++) row[column] ??= ''
      rows[top][left] = toCellText(textOf(cell))
      delimiters[left] = (width === 1 && DELIMITERS[alignmentOf(cell)]) || delimiters[left] || '---'
    }
  }
  const [header, ...others] = rows.filter(row => row.some(Boolean))
  if (!header) return ''
  // In a column without a delimiter, no cell begins.
  const columns = [...delimiters.keys()].filter(column => delimiters[column])
  const line = (row: string[]) => `| ${columns.map(column => row[column] ?? '').join(' | ')} |`
  return [header, delimiters, ...others].map(line).join('\n')
}

/** A cell is one line, and Markdown knows no headings in it. */
const toCellText = (text: string) =>
  text
    .replace(/^#{1,6} /gm, '')
    .replaceAll('|', '\\|')
    .replace(/\s*\n\s*/g, '<br>')

const alignmentOf = (cell: HTMLElement) => (cell.getAttribute('align') || cell.style.textAlign).toLowerCase()
