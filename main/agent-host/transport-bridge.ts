import { randomUUID } from 'node:crypto'
import type { CommandResult, WorkerIdentity, WorkerRequest } from '../../common/agent/messages'
import type { TransportCall } from '../../common/agent/protocol'
import { AppError } from '../../common/app-error'
import { untilAborted } from '../../common/until-aborted'
import type { DomainRequestServer } from './domain/request-server'
import type { AgentWindow, StreamRoutes } from './stream-routes'
import { type AgentWorkerPool, workerCrashed, workerKey } from './worker-pool'

interface Dependencies {
  pool: AgentWorkerPool
  routes: StreamRoutes
  domainRequests: DomainRequestServer
  /** Ends the thread's scheduled run, if it has one. The worker does not know a run that is still queued. */
  stopScheduledRun(threadId: string): void
}

interface ThreadAddress extends WorkerIdentity {
  threadId: string
}

interface PendingRequest {
  key: string
  resolve(result: unknown): void
  reject(error: Error): void
}

/** Turns the window's calls into commands for the worker of their account and brand, and returns the results. */
export class AgentIpcBridge {
  readonly #dependencies: Dependencies
  readonly #pending = new Map<string, PendingRequest>()
  /** The workers that have a request or are being started for one. */
  readonly #asked = new Set<WorkerIdentity>()
  /** The "run.start" calls without a result yet. A cancel fails those that still wait for their worker. */
  readonly #runStarts = new Map<AbortController, ThreadAddress>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async request(call: TransportCall & ThreadAddress): Promise<unknown> {
    const method = call.type ?? 'run.start'
    const cancellation = new AbortController()
    if (method === 'run.start') this.#runStarts.set(cancellation, call)
    if (method === 'thread.delete') this.#endRunsUnknownToWorker(call)
    try {
      const command = { type: 'TransportRequest', ...commandFor(call), method, payload: call } as const
      return await this.#ask(command, cancellation.signal)
    } finally {
      this.#runStarts.delete(cancellation)
    }
  }

  async generateTitle({ content, runId, ...thread }: ThreadAddress & { content: string; runId: string }) {
    return (await this.#ask({ type: 'GenerateTitle', ...commandFor(thread), content, runId })) as {
      title: string
    }
  }

  async openStream(window: AgentWindow, request: ThreadAddress & { streamId: string; payload?: unknown }) {
    const { routes, pool } = this.#dependencies
    const { accountId, brandId, threadId, payload } = request
    const worker = { accountId, brandId }
    const streamId = request.streamId || randomUUID()
    routes.bind(streamId, { worker, threadId, window })
    try {
      await this.#ask({ type: 'OpenTransportStream', ...commandFor(request), streamId, payload })
    } catch (error) {
      routes.unbind(streamId)
      throw error
    }
    // A close that came while the worker was starting never reached it.
    if (!routes.has(streamId))
      pool.sendIfRunning(worker, { type: 'CloseTransportStream', ...commandFor(request), streamId })
    return { streamId }
  }

  closeStream(type: 'CloseTransportStream' | 'StreamUnsubscribe', streamId: string) {
    const { routes, pool } = this.#dependencies
    const route = routes.unbind(streamId)
    if (!route) return
    const { worker, threadId } = route
    pool.sendIfRunning(worker, { type, ...commandFor({ ...worker, threadId }), streamId })
  }

  cancelRun(thread: ThreadAddress) {
    const { pool, domainRequests } = this.#dependencies
    this.#endRunsUnknownToWorker(thread)
    if (thread.threadId) domainRequests.abortThread(thread.threadId)
    else if (thread.accountId || thread.brandId) domainRequests.abortWorkers(thread)
    pool.sendIfRunning(thread, { type: 'CancelRun', ...commandFor(thread) })
  }

  hasRequestsTo(worker: WorkerIdentity) {
    return [...this.#asked].some(asked => workerKey(asked) === workerKey(worker))
  }

  /** Ignores a result that nobody waits for. */
  settle(result: CommandResult) {
    const pending = this.#pending.get(result.requestId)
    if (result.ok) pending?.resolve(result.result)
    else pending?.reject(new AppError(result.error.code, result.error.message))
  }

  failRequestsOf(worker: WorkerIdentity) {
    for (const { key, reject } of this.#pending.values())
      if (key === workerKey(worker)) reject(workerCrashed())
  }

  #endRunsUnknownToWorker({ threadId }: ThreadAddress) {
    for (const [cancellation, start] of this.#runStarts)
      if (start.threadId === threadId) cancellation.abort(new AppError('aborted', '任务被用户停止'))
    this.#dependencies.stopScheduledRun(threadId)
  }

  /** The signal only ends the wait for the worker's start. Once the command is sent, the worker decides. */
  async #ask(command: WorkerRequest, signal?: AbortSignal) {
    this.#asked.add(command)
    try {
      const { supervisor } = await untilAborted(this.#dependencies.pool.getOrCreateWorker(command), signal)
      signal?.throwIfAborted()
      return await new Promise((resolve, reject) => {
        this.#pending.set(command.requestId, { key: workerKey(command), resolve, reject })
        supervisor.sendCommand(command)
      })
    } finally {
      this.#pending.delete(command.requestId)
      this.#asked.delete(command)
    }
  }
}

const commandFor = ({ threadId, brandId, accountId }: ThreadAddress) => ({
  requestId: randomUUID(),
  threadId,
  brandId,
  accountId,
})
