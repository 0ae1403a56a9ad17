import { gfm } from '@joplin/turndown-plugin-gfm'
import TurndownService from 'turndown'

/** Converts to GitHub-flavoured Markdown: "#" headings, fenced code, "-" list markers and tables. */
export function htmlToMarkdown(html: string): string {
  const converter = new TurndownService({
    headingStyle: 'atx',
    codeBlockStyle: 'fenced',
    bulletListMarker: '-',
  })
  converter.use(gfm)
  // The table plugin would leave tables that contain lists or headings as HTML.
  converter.addRule('everyTable', { filter: 'table', replacement: finishTable })
  return converter.turndown(html)
}

/** Adds an empty header row to a table that has none. A table that wraps other content is treated as layout. */
function finishTable(content: string, table: Node) {
  const rows = content.trim().split(/\n+/)
  if (!rows[0].startsWith('|')) return `\n\n${content}\n\n`
  if (!/^\| :?---/.test(rows[1])) {
    const columns = Math.max(...Array.from((table as HTMLTableElement).rows, row => row.cells.length))
    rows.unshift(`|${'     |'.repeat(columns)}`, `|${' --- |'.repeat(columns)}`)
  }
  const caption = (table as HTMLTableElement).querySelector('caption')?.textContent.trim()
  return `\n\n${caption ? `${caption}\n\n` : ''}${rows.join('\n')}\n\n`
}
