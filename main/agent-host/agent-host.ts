import type { Database } from 'better-sqlite3'
import type { WorkerIdentity, WorkerMessage } from '../../common/agent/messages'
import type { AppWindow } from '../../runtime/types'
import { log } from '../base/log'
import type { Broadcast } from '../base/window-events'
import type { BrowserHost } from '../browser/browser-host'
import type { PageGate } from '../browser/page-gate'
import { BrandRepo } from '../db/brand-repo'
import type { TrackingManager } from '../telemetry/tracking-manager'
import { createScheduledRuns } from './cron/scheduled-runs'
import { createConcurrencyLimits } from './domain/concurrency'
import { createDispatcher } from './domain/dispatcher'
import type { DomainHandlers } from './domain/handlers'
import { DomainRequestServer } from './domain/request-server'
import { recordMetric } from './runtime-metrics'
import { StreamRoutes } from './stream-routes'
import { summarize } from './summarize'
import { AgentIpcBridge } from './transport-bridge'
import { WorkerEvents } from './worker-events'
import { AgentWorkerPool, type PoolOptions } from './worker-pool'
import { refreshWorkerToken } from './worker-token'

export type AgentHost = ReturnType<typeof createAgentHost>

export interface Dependencies extends Omit<PoolOptions, 'hasBrand' | 'isIdle'> {
  db: Database
  isPackaged: boolean
  track: TrackingManager['track']
  broadcast: Broadcast
  /** What the agent's tools can ask for. The concurrency methods are added here. */
  domainHandlers: DomainHandlers
  getBrowserHost(): BrowserHost | undefined
  pageGate: PageGate
  /** Sends the brands to the online service if they have changed. */
  pushBrands(): void
}

/** Creates the pool of agent workers and everything that talks to them. */
export function createAgentHost(dependencies: Dependencies) {
  const { db, userDataDir, workerPath, timing, keepIdleMs, track, isPackaged, getBrowserHost } = dependencies
  const brands = new BrandRepo(db)
  const hasBrand = (id: string) => (brands.find(id)?.status ?? 'archived') !== 'archived'
  const isIdle = (worker: WorkerIdentity) =>
    !events.hasRunOf(worker) && !scheduledRuns.registry.hasRunOf(worker) && !bridge.hasRequestsTo(worker)
  const pool = new AgentWorkerPool({ userDataDir, workerPath, timing, keepIdleMs, track, hasBrand, isIdle })
  const routes = new StreamRoutes()
  const events = new WorkerEvents(routes, track)
  const limits = createConcurrencyLimits()
  const scheduledRuns = createScheduledRuns({
    ...dependencies,
    pool,
    isChatOnPage: () => events.isChatOnPage(),
  })
  const dispatch = createDispatcher({
    ...dependencies,
    handlers: { ...dependencies.domainHandlers, ...limits.handlers },
  })
  const domainRequests = new DomainRequestServer({ pool, routes, dispatch })
  const stopScheduledRun = (threadId: string) => scheduledRuns.registry.stop(threadId)
  const bridge = new AgentIpcBridge({ pool, routes, domainRequests, stopScheduledRun })

  function handleWorkerMessage(worker: WorkerIdentity, message: WorkerMessage) {
    switch (message.type) {
      case 'CommandResult':
        return bridge.settle(message)
      case 'TransportStreamChunk':
      case 'TransportStreamClosed':
        return routes.deliver(message)
      case 'AppEvent': {
        const { event } = message
        // A renamed brand may get another model: the service recognises the practice brand by its name.
        if (event.type === 'ThreadRunChanged' && event.status === 'started') dependencies.pushBrands()
        return events.handleAppEvent(worker, event)
      }
      case 'RuntimeHealth':
        return events.handleHealth(worker, message)
      case 'AgentDomainRequest':
        events.handleDomainRequest(
          worker,
          message,
          getBrowserHost(),
          !!scheduledRuns.registry.running?.hasPage,
        )
        return domainRequests.serve(worker, message)
      case 'AgentDomainAbort':
        return domainRequests.abortRequest(message.requestId)
      case 'TokenRefreshRequest':
        return refreshWorkerToken(userDataDir, worker.accountId).then(outcome =>
          pool.sendIfRunning(worker, {
            type: 'TokenRefreshResponse',
            requestId: message.requestId,
            ...outcome,
          }),
        )
      case 'RuntimeMetrics':
        return recordMetric(message.payload, userDataDir, isPackaged)
      default:
        log.debug('[AgentIpcBridge] Unknown message type:', summarize(message))
    }
  }

  pool.on('message', handleWorkerMessage)
  pool.on('exit', (worker, exit) => {
    limits.releaseWorker(worker)
    domainRequests.abortWorkers(worker)
    bridge.failRequestsOf(worker)
    events.handleExit(worker, exit)
  })

  /** Sends the agents' events to a window until it closes. Its streams end with the page that opened them. */
  function addWindow(id: string, window: Pick<AppWindow, 'send' | 'on'>) {
    const closeStreams = () => {
      for (const streamId of routes.streamsOfWindow(window)) bridge.closeStream('StreamUnsubscribe', streamId)
    }
    routes.addWindow(id, window)
    window.on('didNavigate', closeStreams)
    window.on('closed', () => {
      closeStreams()
      routes.removeWindow(id)
    })
  }

  return { pool, bridge, scheduledRuns, addWindow }
}
