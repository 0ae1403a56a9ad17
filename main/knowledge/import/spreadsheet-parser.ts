import { read, utils } from '@e965/xlsx'
import type { ParseResult } from './parsers'

/** Returns one Markdown table per sheet, under the sheet's name when there are several. */
export function parseSpreadsheet(bytes: Buffer): ParseResult {
  const { SheetNames: sheetNames, Sheets: sheets } = read(bytes)
  const parts = sheetNames
    .filter(name => sheets[name])
    .map(name => {
      const rows = utils
        .sheet_to_json<unknown[]>(sheets[name], { header: 1, raw: true, defval: '', blankrows: false })
        .filter(row => row.some(cellToMarkdown))
      const table = rowsToMarkdownTable(rows) || '*（空工作表）*'
      return sheetNames.length > 1 ? `## ${name}\n\n${table}` : table
    })
  return { content: parts.join('\n\n'), metadata: { sheetNames } }
}

function rowsToMarkdownTable(rows: unknown[][]): string {
  if (!rows.length) return ''
  const width = rows.reduce((widest, row) => Math.max(widest, row.length), 0)
  const line = (row: unknown[]) =>
    `| ${Array.from({ length: width }, (_, i) => cellToMarkdown(row[i])).join(' | ')} |`
  return [rows[0], Array(width).fill('---'), ...rows.slice(1)].map(line).join('\n')
}

const cellToMarkdown = (cell: unknown) =>
  String(cell ?? '')
    .replaceAll('|', '\\|')
    .replace(/\r?\n/g, ' ')
    .trim()
