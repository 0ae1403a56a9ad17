import { Worker } from 'node:worker_threads'
import { AppError } from '../../common/app-error'
import type { GlobalSearchReply } from '../../common/knowledge-records'
import { log } from '../base/log'
import type { FromThread, LineSearchOptions, ToThread } from './line-search-thread'

const LONGEST_SILENCE_MS = 300
/** On a busy computer the thread may be silent because it gets no processor time, and on a slow drive because it reads. */
const LONGEST_IDLE_SILENCE_MS = 10_000

interface PendingSearch {
  searchId: number
  options: LineSearchOptions
  /** The search that this one replaced may be blocking the thread, so this one gets a second try in a new thread. */
  mayRetry: boolean
  resolve(reply: GlobalSearchReply): void
  reject(error: AppError): void
}

/** Runs one line search at a time in a thread, and ends the thread when a pattern blocks it. */
export class LineSearch {
  readonly #threadScript: string
  readonly #userDataDir: string
  #thread: Worker | undefined
  #isThreadReady = false
  #pending: PendingSearch | undefined
  #guard: NodeJS.Timeout | undefined
  /** Searches are numbered here, because two requests of the window can carry the same id. */
  #lastSearchId = 0

  constructor(threadScript: string, userDataDir: string) {
    this.#threadScript = threadScript
    this.#userDataDir = userDataDir
  }

  /** Replaces the pending search, whose caller is told that it was aborted. */
  async search(options: LineSearchOptions): Promise<GlobalSearchReply> {
    if (!options.query.trim()) return { success: true, data: [] }
    const replaced = this.#take()
    if (replaced) {
      this.#post({ type: 'abort', searchId: replaced.searchId })
      replaced.resolve({ success: false, aborted: true })
    }
    return new Promise((resolve, reject) =>
      this.#begin({ searchId: ++this.#lastSearchId, options, mayRetry: !!replaced, resolve, reject }),
    )
  }

  close() {
    this.#take()?.resolve({ success: false, aborted: true })
    this.#endThread()
  }

  #begin(search: PendingSearch) {
    this.#pending = search
    this.#thread ??= this.#startThread()
    const { searchId, options } = search
    this.#post({ type: 'search', searchId, userDataDir: this.#userDataDir, options })
    if (this.#isThreadReady) this.#restartGuard()
  }

  #startThread() {
    const thread = new Worker(this.#threadScript)
    thread.on('message', message => thread === this.#thread && this.#receive(message))
    thread.on('error', error => {
      log.error('Search Worker crashed:', error)
      if (thread !== this.#thread) return
      this.#endThread()
      this.#fail(error.message)
    })
    return thread
  }

  #receive(message: FromThread) {
    if (message.type === 'ready') {
      this.#isThreadReady = true
      if (this.#pending) this.#restartGuard()
      return
    }
    if (message.searchId !== this.#pending?.searchId) return
    if (message.type === 'success') this.#take()?.resolve({ success: true, data: message.data })
    else if (message.type === 'failure') this.#fail(message.error)
    else if (message.type === 'matching') this.#restartGuard()
    else this.#stopGuard()
  }

  #stopGuard() {
    clearTimeout(this.#guard)
    this.#guard = undefined
  }

  #restartGuard(silentSince = Date.now()) {
    clearTimeout(this.#guard)
    const thread = this.#thread!
    const cpuBefore = cpuMsOf(thread)
    const guard = setTimeout(async () => {
      const cpuMs = (await cpuMsOf(thread)) - (await cpuBefore)
      // When the main process itself was busy, messages may be queued. They are delivered before this callback runs.
      setImmediate(() => {
        if (this.#guard !== guard) return
        const isWorking = cpuMs > LONGEST_SILENCE_MS / 2
        if (isWorking || Date.now() - silentSince > LONGEST_IDLE_SILENCE_MS) this.#endBlockedThread()
        else this.#restartGuard(silentSince)
      })
    }, LONGEST_SILENCE_MS)
    this.#guard = guard
  }

  #endBlockedThread() {
    log.warn('Search Worker is blocked (possible ReDoS deadlock). Force terminating and restarting...')
    this.#endThread()
    if (this.#pending?.mayRetry) this.#begin({ ...this.#pending, mayRetry: false })
    else this.#fail('WorkerDeadlockError')
  }

  #fail(message: string) {
    this.#take()?.reject(new AppError(message === 'INVALID_REGEX' ? 'validation' : 'internal', message))
  }

  #take() {
    const search = this.#pending
    this.#stopGuard()
    this.#pending = undefined
    return search
  }

  #endThread() {
    void this.#thread?.terminate()
    this.#thread = undefined
    this.#isThreadReady = false
  }

  #post(message: ToThread) {
    this.#thread?.postMessage(message)
  }
}

/** The thread answers this even while it is busy. */
const cpuMsOf = (thread: Worker) =>
  thread.cpuUsage().then(
    ({ user, system }) => (user + system) / 1000,
    () => 0, // It has ended.
  )
