// Runs beside the main process's own work: a long page takes a second.
import { type MessagePort, parentPort } from 'node:worker_threads'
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

parentPort!.on('message', ({ html, preprocess, reply }: Conversion & { reply: MessagePort }) => {
  try {
    const cleaned = preprocessHtml(html, preprocess)
    reply.postMessage({ html: cleaned, markdown: htmlToMarkdown(cleaned) })
  } catch (error) {
    reply.postMessage({ error })
  }
  reply.close()
})
