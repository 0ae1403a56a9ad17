import { MessageChannel, Worker } from 'node:worker_threads'
import { AppError } from '../../common/app-error'
import { untilAborted } from '../../common/until-aborted'
import { log } from './log'
import type { Outcome } from './serve-requests'

const IDLE_TIMEOUT_MS = 60_000
/** The limits leave room on a slow computer for a 20 MB Word file of text only, which takes 30 s and 2.5 GB here. */
const REQUEST_TIMEOUT_MS = 5 * 60_000
const MAX_MEMORY_MB = 3072
const MEMORY_CHECK_INTERVAL_MS = 100
/**
 * The engine's own limit is only the last resort: it does not count buffers, and when a single large allocation exceeds
 * it, the whole process ends.
 */
const ENGINE_LIMIT_MB = 8192

interface Options {
  workerData?: unknown
  /** How long one request may take. */
  timeoutMs?: number
  /** The heap and the buffers of the thread together. */
  maxMemoryMb?: number
}

/**
 * A worker thread that handles requests in order. It starts with the first one and ends when it has been idle. An
 * aborted request, and one that exceeds the limits of time and memory, ends the thread; the next one starts another.
 */
export class ThreadClient<Request, Reply> {
  readonly #script: string
  readonly #options: Options
  #thread: Worker | undefined
  #idleTimer: NodeJS.Timeout | undefined
  #lastRequest: Promise<unknown> = Promise.resolve()

  /** The script calls `serveRequests` of serve-requests.ts. */
  constructor(script: string, options: Options = {}) {
    this.#script = script
    this.#options = options
  }

  /** An `AppError` of the handler keeps its code and details. */
  send(request: Request, signal?: AbortSignal): Promise<Reply> {
    const reply = this.#lastRequest.then(() => this.#handle(request, signal))
    this.#lastRequest = reply.catch(() => {})
    return untilAborted(reply, signal)
  }

  /** Ends the thread at once. The request that it is handling fails. */
  readonly stop = async () => {
    clearTimeout(this.#idleTimer)
    const thread = this.#thread
    this.#thread = undefined
    await thread?.terminate()
  }

  async #handle(request: Request, signal?: AbortSignal): Promise<Reply> {
    signal?.throwIfAborted()
    clearTimeout(this.#idleTimer)
    const thread = (this.#thread ??= this.#start())
    const { timeoutMs = REQUEST_TIMEOUT_MS, maxMemoryMb = MAX_MEMORY_MB } = this.#options
    const timer = setTimeout(this.stop, timeoutMs)
    const memoryCheck = setInterval(async () => {
      if ((await memoryMbOf(thread)) > maxMemoryMb) await this.stop()
    }, MEMORY_CHECK_INTERVAL_MS)
    signal?.addEventListener('abort', this.stop)
    try {
      const outcome = await exchange<Reply>(thread, request).catch(async error => {
        await this.stop() // A thread that has run out of memory takes a moment to end.
        throw error
      })
      if ('reply' in outcome) return outcome.reply
      const { code, message, details } = outcome.failure
      throw code ? new AppError(code, message, details) : new Error(message)
    } finally {
      clearTimeout(timer)
      clearInterval(memoryCheck)
      signal?.removeEventListener('abort', this.stop)
      this.#idleTimer = setTimeout(this.stop, IDLE_TIMEOUT_MS).unref()
    }
  }

  #start() {
    const { workerData } = this.#options
    const resourceLimits = { maxOldGenerationSizeMb: ENGINE_LIMIT_MB }
    const thread = new Worker(this.#script, { workerData, resourceLimits })
    thread.unref()
    // Callers notice a crash because their reply ports close.
    thread.on('error', error => log.error('A worker thread crashed:', error))
    thread.once('exit', () => {
      if (this.#thread === thread) this.#thread = undefined
    })
    return thread
  }
}

/** Handles one request in a thread of its own, which frees all that the script's libraries held. */
export async function runJob<Job extends (input: any) => Promise<unknown>>(
  script: string,
  input: Parameters<Job>[0],
  { signal, ...limits }: { signal?: AbortSignal; timeoutMs?: number } = {},
): Promise<Awaited<ReturnType<Job>>> {
  const thread = new ThreadClient<Parameters<Job>[0], Awaited<ReturnType<Job>>>(script, limits)
  try {
    return await thread.send(input, signal)
  } finally {
    void thread.stop()
  }
}

function exchange<Reply>(thread: Worker, request: unknown): Promise<Outcome<Reply>> {
  const { port1: receiver, port2: replyPort } = new MessageChannel()
  return new Promise((resolve, reject) => {
    receiver.once('message', resolve)
    receiver.once('close', () =>
      reject(new AppError('too_complex', '内容过大或过于复杂，处理它所需的时间或内存超出了限制')),
    )
    thread.postMessage({ request, replyPort }, [replyPort])
  })
}

/** The thread answers this even while it is busy. */
const memoryMbOf = (thread: Worker) =>
  thread.getHeapStatistics().then(
    ({ total_heap_size, external_memory }) => (total_heap_size + external_memory) / 1024 ** 2,
    () => 0, // It has ended.
  )
