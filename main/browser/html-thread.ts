// Runs beside the main process's own work: a long page takes a second.
import { serveRequests } from '../base/serve-requests'
import { htmlToMarkdown } from './html-to-markdown'
import { type HtmlPreprocessConfig, preprocessHtml } from './preprocess-html'

export interface Conversion {
  html: string
  preprocess?: HtmlPreprocessConfig
}

export interface ConvertedHtml {
  /** After the clean-up. */
  html: string
  markdown: string
}

serveRequests(({ html, preprocess }: Conversion): ConvertedHtml => {
  const cleaned = preprocessHtml(html, preprocess)
  return { html: cleaned, markdown: htmlToMarkdown(cleaned) }
})
