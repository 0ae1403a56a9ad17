// Converts HTML in a worker thread, because a long page takes about a second.
import { serveRequests } from '../base/serve-requests'
import { htmlToMarkdown } from './html-to-markdown'
import { type HtmlPreprocessConfig, preprocessHtml } from './preprocess-html'

export interface Conversion {
  html: string
  preprocess?: HtmlPreprocessConfig
}

export interface ConvertedHtml {
  /** The HTML after preprocessing. */
  html: string
  markdown: string
}

serveRequests(({ html, preprocess }: Conversion): ConvertedHtml => {
  const cleaned = preprocessHtml(html, preprocess)
  return { html: cleaned, markdown: htmlToMarkdown(cleaned) }
})
