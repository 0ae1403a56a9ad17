import { ThreadClient } from '../base/thread-client'
import type { Conversion, ConvertedHtml } from './html-thread'
import type { HtmlPreprocessConfig } from './preprocess-html'

/** A long page takes about a second. */
const TIMEOUT_MS = 20_000

/** Cleans HTML and turns it into Markdown in a worker thread, whose script is `out/main/html-thread.js`. */
export class HtmlConverter extends ThreadClient<Conversion, ConvertedHtml> {
  constructor(script: string) {
    super(script, { timeoutMs: TIMEOUT_MS })
  }

  convert(html: string, preprocess?: HtmlPreprocessConfig) {
    return this.send({ html, preprocess })
  }
}
