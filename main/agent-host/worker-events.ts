import { BROWSER_METHODS, mayUsePage } from '../../common/agent/domain-methods'
import type {
  AgentDomainRequest,
  RuntimeHealth,
  WorkerAppEvent,
  WorkerIdentity,
} from '../../common/agent/messages'
import { type ProtocolEvent, toTriggerSource } from '../../common/agent/protocol'
import { formatStructuredError } from '../../common/agent/structured-error'
import type { BrowserHost } from '../browser/browser-host'
import type { TrackingManager } from '../telemetry/tracking-manager'
import type { StreamRoutes } from './stream-routes'
import type { WorkerExit } from './supervisor'
import { workerCrashed, workerKey } from './worker-pool'

/** The user reads an answer before they go on, and then expects to find the page as it was. */
const PAGE_KEPT_FOR_CHAT_MS = 2 * 60_000

interface Run {
  runId: string
  /** Present once the run has used the embedded page. */
  releasePage?: () => void
  /** Whether a chat's agent has worked on the page itself, and not only asked AI platforms. */
  isChatOnPage?: boolean
}

/** Passes the workers' events on to the window, and tells it what has stopped when a worker crashes. */
export class WorkerEvents {
  readonly #routes: StreamRoutes
  readonly #track: TrackingManager['track']
  /** The run of each running thread, by worker. */
  readonly #runs = new Map<string, Map<string, Run>>()
  /** The threads whose run has stopped to ask the user something, by worker. */
  readonly #asking = new Map<string, Set<string>>()
  readonly #exited = new Set<string>()
  #chatLeftPageAt = -Infinity

  constructor(routes: StreamRoutes, track: TrackingManager['track']) {
    this.#routes = routes
    this.#track = track
  }

  handleAppEvent(worker: WorkerIdentity, event: WorkerAppEvent) {
    if (event.type === 'TrackingTelemetry') return this.#track(event.eventName, event.properties)
    if (event.type === 'ThreadRunChanged') {
      const runs = this.#runs.get(workerKey(worker)) ?? new Map<string, Run>()
      this.#runs.set(workerKey(worker), runs)
      const { threadId, runId, status } = event
      const run = runs.get(threadId)
      const asking = this.#asking.get(workerKey(worker)) ?? new Set()
      this.#asking.set(workerKey(worker), asking)
      if (status === 'interrupted') asking.add(threadId)
      else asking.delete(threadId)
      // A replaced run reports its end after its successor has started and taken over the page.
      if (status === 'started') runs.set(threadId, { ...run, runId })
      else if (run?.runId === runId) {
        runs.delete(threadId)
        run.releasePage?.()
        if (run.isChatOnPage) this.#chatLeftPageAt = performance.now()
      }
    }
    this.#routes.broadcast(event)
  }

  /** Also true while a run waits for the user's answer, which only this process can continue with. */
  hasRunOf(worker: WorkerIdentity) {
    const key = workerKey(worker)
    return !!this.#runs.get(key)?.size || !!this.#asking.get(key)?.size
  }

  /**
   * Keeps the embedded page open until the thread's run ends, whichever conversation is in view. Chats are refused while
   * a scheduled run has the page, and then don't work on it.
   */
  handleDomainRequest(
    worker: WorkerIdentity,
    { method, threadId = '', payload }: Pick<AgentDomainRequest, 'method' | 'threadId' | 'payload'>,
    browserHost: Pick<BrowserHost, 'keepOpen'> | undefined,
    isPageTaken: boolean,
  ) {
    const run = this.#runs.get(workerKey(worker))?.get(threadId)
    if (!run || !mayUsePage(method)) return
    run.releasePage ??= browserHost?.keepOpen()
    const isScheduled = toTriggerSource(Object(payload).triggerSource) === 'cron_job'
    run.isChatOnPage ||= !isScheduled && !isPageTaken && BROWSER_METHODS.has(method)
  }

  /** Whether a chat whose agent works on the embedded page is still going on. */
  isChatOnPage() {
    if (performance.now() - this.#chatLeftPageAt < PAGE_KEPT_FOR_CHAT_MS) return true
    return [...this.#runs.values()].some(runs => [...runs.values()].some(run => run.isChatOnPage))
  }

  handleHealth(worker: WorkerIdentity, health: RuntimeHealth) {
    this.#routes.broadcast(health)
    // The window's streams belong to the process that has ended.
    if (health.status === 'ready' && this.#exited.delete(workerKey(worker)))
      this.#routes.broadcast({
        type: 'RuntimeRestarted',
        reason: 'worker_restarted',
        brandId: worker.brandId,
      })
  }

  handleExit(worker: WorkerIdentity, { wasRequested }: WorkerExit) {
    const key = workerKey(worker)
    const runs = this.#runs.get(key) ?? []
    this.#runs.delete(key)
    this.#asking.delete(key)
    this.#exited.add(key)
    for (const [, { releasePage }] of runs) releasePage?.()
    if (wasRequested) return

    const { message } = workerCrashed()
    for (const [threadId, { runId }] of runs) {
      this.#routes.broadcast({ type: 'ThreadRunChanged', threadId, runId, status: 'failed' })
      for (const streamId of this.#routes.streamsOf(worker, threadId))
        this.#routes.deliver({ type: 'TransportStreamChunk', streamId, chunk: runFailed(message) })
    }
    this.#routes.broadcast({ type: 'RuntimeCrashed', brandId: worker.brandId, error: message })
  }
}

/** Has no `seq`, because the restarted worker counts from 0 again. */
function runFailed(message: string): ProtocolEvent {
  const error = formatStructuredError({ name: 'AppError', code: 'TransportStreamClosed', message })
  return {
    type: 'event',
    method: 'lifecycle',
    params: { namespace: [], timestamp: Date.now(), data: { event: 'failed', error } },
  }
}
