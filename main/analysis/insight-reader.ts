import { ThreadClient } from '../base/thread-client'
import type { SlowQueries, SlowQueryRequest } from './slow-queries'

/** Runs the slow dashboard queries in a worker thread with its own connection, so the main process keeps responding. */
export class InsightReader {
  readonly #thread: ThreadClient<SlowQueryRequest, unknown>
  #lastQuery: Promise<unknown> = Promise.resolve()

  /** In the application the script is `out/main/insight-thread.js`. */
  constructor(threadScript: string, databaseFile: string) {
    this.#thread = new ThreadClient(threadScript, { workerData: databaseFile })
  }

  read<Name extends keyof SlowQueries>(name: Name, query: Parameters<SlowQueries[Name]>[0]) {
    this.#lastQuery = this.#thread.send({ name, query })
    return this.#lastQuery as Promise<ReturnType<SlowQueries[Name]>>
  }

  /** Waits for running queries first, because ending a thread inside a native call is not safe. */
  async stop() {
    await this.#lastQuery.catch(() => {})
    await this.#thread.stop()
  }
}
