import { serveRequests } from '../base/serve-requests'
import { markdownToHtml } from './markdown-to-html'
import { renderExportHtml } from './print-page'

export async function buildPrintPage(input: { markdown: string; title: string; knowledgeDir: string }) {
  return renderExportHtml(markdownToHtml(input.markdown, input.knowledgeDir), input.title)
}

serveRequests(buildPrintPage)
