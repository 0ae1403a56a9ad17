import { MessageChannel, Worker } from 'node:worker_threads'
import { log } from './log'

const IDLE_TIMEOUT_MS = 60_000

/** A worker thread that handles requests in order. It starts with the first one and ends when it has been idle. */
export class ThreadClient<Request, Reply> {
  readonly #script: string
  readonly #workerData: unknown
  #thread: Worker | undefined
  #idleTimer: NodeJS.Timeout | undefined

  /** The script calls `serveRequests` of serve-requests.ts. */
  constructor(script: string, workerData?: unknown) {
    this.#script = script
    this.#workerData = workerData
  }

  async send(request: Request): Promise<Reply> {
    clearTimeout(this.#idleTimer)
    const thread = (this.#thread ??= this.#start())
    const { port1: receiver, port2: replyPort } = new MessageChannel()
    try {
      return await new Promise((resolve, reject) => {
        receiver.once('message', ({ error, reply }) => (error ? reject(error) : resolve(reply)))
        receiver.once('close', () => reject(new Error('The worker thread ended before it replied')))
        thread.postMessage({ request, replyPort }, [replyPort])
      })
    } finally {
      clearTimeout(this.#idleTimer)
      this.#idleTimer = setTimeout(() => this.stop(), IDLE_TIMEOUT_MS).unref()
    }
  }

  /** Ends the thread at once. Requests that are still waiting fail. */
  async stop() {
    clearTimeout(this.#idleTimer)
    const thread = this.#thread
    this.#thread = undefined
    await thread?.terminate()
  }

  #start() {
    const thread = new Worker(this.#script, { workerData: this.#workerData })
    thread.unref()
    // Callers notice a crash because their reply ports close.
    thread.on('error', error => log.error('A worker thread crashed:', error))
    thread.once('exit', () => {
      if (this.#thread === thread) this.#thread = undefined
    })
    return thread
  }
}
