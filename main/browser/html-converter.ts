import { MessageChannel, Worker } from 'node:worker_threads'
import type { ConvertedHtml } from './html-thread'
import type { HtmlPreprocessConfig } from './preprocess-html'

const REST_MS = 60_000

/** Cleans HTML and turns it into Markdown, in a thread that ends when nothing has come for a while. */
export class HtmlConverter {
  #thread: Worker | undefined
  #restTimer: NodeJS.Timeout | undefined

  /** In the application `out/main/html-thread.js`. */
  constructor(private readonly threadScript: string) {}

  async convert(html: string, preprocess?: HtmlPreprocessConfig): Promise<ConvertedHtml> {
    clearTimeout(this.#restTimer)
    const thread = (this.#thread ??= this.#start())
    const { port1: answer, port2: reply } = new MessageChannel()
    try {
      return await new Promise((resolve, reject) => {
        answer.once('message', ({ error, ...converted }) => (error ? reject(error) : resolve(converted)))
        answer.once('close', () => reject(new Error('The HTML could not be converted: its thread ended')))
        thread.postMessage({ html, preprocess, reply }, [reply])
      })
    } finally {
      clearTimeout(this.#restTimer)
      this.#restTimer = setTimeout(() => this.stop(), REST_MS).unref()
    }
  }

  stop() {
    clearTimeout(this.#restTimer)
    void this.#thread?.terminate()
    this.#thread = undefined
  }

  #start() {
    const thread = new Worker(this.threadScript)
    thread.unref()
    // Whoever waits learns of it by the closing of the reply.
    thread.on('error', () => {})
    thread.once('exit', () => {
      if (this.#thread === thread) this.#thread = undefined
    })
    return thread
  }
}
