import { highlightedCodeBlock, strikethrough, taskListItems } from '@joplin/turndown-plugin-gfm'
import TurndownService from 'turndown'
import { tables } from './tables-to-markdown'

/** Converts to GitHub-flavoured Markdown: "#" headings, fenced code, "-" list markers and tables. */
export function htmlToMarkdown(html: string): string {
  const converter = new TurndownService({
    headingStyle: 'atx',
    codeBlockStyle: 'fenced',
    bulletListMarker: '-',
  })
  converter.use([highlightedCodeBlock, strikethrough, taskListItems, tables])
  return converter.turndown(html)
}
