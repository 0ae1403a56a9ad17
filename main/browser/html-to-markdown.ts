import { gfm } from '@joplin/turndown-plugin-gfm'
import TurndownService from 'turndown'

/** GitHub's Markdown: headings with "#", fenced code, "-" before list items, tables. */
export function htmlToMarkdown(html: string): string {
  const converter = new TurndownService({
    headingStyle: 'atx',
    codeBlockStyle: 'fenced',
    bulletListMarker: '-',
  })
  converter.use(gfm)
  // The extension leaves tables that hold lists or headings as HTML.
  converter.addRule('everyTable', { filter: 'table', replacement: finishTable })
  return converter.turndown(html)
}

/** The rows are there; a table without a heading row needs an empty one. One around other content is only layout. */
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
