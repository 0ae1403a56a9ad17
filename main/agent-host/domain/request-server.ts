import type { AgentDomainRequest, Outcome, WorkerIdentity } from '../../../common/agent/messages'
import { AppError } from '../../../common/app-error'
import { errorMessage } from '../../../common/error-message'
import { log } from '../../base/log'
import type { StreamRoutes } from '../stream-routes'
import type { AgentWorkerPool } from '../worker-pool'
import type { Dispatch } from './dispatcher'

interface Dependencies {
  pool: AgentWorkerPool
  routes: StreamRoutes
  dispatch: Dispatch
}

interface RunningRequest extends WorkerIdentity {
  requestId: string
  threadId?: string
}

/** Gives every domain request exactly one response. An abort only signals the handler, whose outcome is still sent. */
export class DomainRequestServer {
  readonly #dependencies: Dependencies
  readonly #running = new Map<AbortController, RunningRequest>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async serve(worker: WorkerIdentity, request: AgentDomainRequest) {
    const { pool, routes, dispatch } = this.#dependencies
    const { requestId, threadId } = request
    const respond = (outcome: Outcome) =>
      pool.sendIfRunning(worker, { type: 'AgentDomainResponse', requestId, ...worker, ...outcome })
    const controller = new AbortController()
    this.#running.set(controller, { ...worker, requestId, threadId })
    try {
      const { data, syncDomains = [] } = await dispatch(worker, request, controller.signal)
      respond({ ok: true, result: data })
      for (const domain of syncDomains) routes.broadcast({ type: 'DomainDataSynced', domain })
    } catch (error) {
      const message = errorMessage(error)
      log.debug('[AgentIpcBridge] AgentDomainRequest 处理异常:', message)
      respond({ ok: false, error: { code: error instanceof AppError ? error.code : 'internal', message } })
    } finally {
      this.#running.delete(controller)
    }
  }

  abortRequest(requestId: string) {
    this.#abort(request => request.requestId === requestId)
  }

  abortThread(threadId: string) {
    this.#abort(request => request.threadId === threadId)
  }

  /** An empty account or brand matches every one. */
  abortWorkers({ accountId, brandId }: WorkerIdentity) {
    this.#abort(
      request => (!accountId || request.accountId === accountId) && (!brandId || request.brandId === brandId),
    )
  }

  #abort(isMeant: (request: RunningRequest) => boolean) {
    for (const [controller, request] of this.#running) {
      if (!isMeant(request)) continue
      log.info(`[AgentIpcBridge] Aborting domain request ${request.requestId}`)
      this.#running.delete(controller)
      controller.abort(new AppError('aborted', '任务被中断'))
    }
  }
}
