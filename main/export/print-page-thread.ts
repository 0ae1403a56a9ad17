import { parseArticleFrontMatter } from '../../common/front-matter'
import { serveRequests } from '../base/serve-requests'
import { markdownToHtml } from './markdown-to-html'
import { renderExportHtml } from './print-page'

export async function buildPrintPage(input: { markdown: string; title: string; knowledgeDir: string }) {
  const { title, text } = parseArticleFrontMatter(input.markdown, input.title)
  return renderExportHtml(markdownToHtml(text, input.knowledgeDir), title)
}

serveRequests(buildPrintPage)
