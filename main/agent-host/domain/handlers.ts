import type { DomainMethod, ValidPayload } from '../../../common/agent/domain-methods'
import type { DataDomain, WorkerIdentity } from '../../../common/agent/messages'
import type { TriggerSource } from '../../../common/agent/protocol'
import type { BrowserHost } from '../../browser/browser-host'

/** The security log. */
export interface AuditLog {
  log(type: string, details: Record<string, unknown>): void
}

/** What a handler knows about its request. Services are passed to the function that creates the handler. */
export interface DomainContext {
  worker: WorkerIdentity
  /** The worker's brand id, or an empty string if the payload's brand id is empty. */
  brandId: string
  triggerSource: TriggerSource
  /** Aborts when the run is cancelled, the worker gives up waiting or the worker exits. */
  signal: AbortSignal
  browserHost: BrowserHost
}

export interface DomainHandlerResult {
  /** The reply to the agent. */
  data?: unknown
  /** The stored data that the request has changed, which the window then reloads. */
  syncDomains?: DataDomain[]
}

/** A handler fails by throwing, normally an `AppError` with a message that the agent can act on. */
export type DomainHandlers = {
  [M in DomainMethod]?: (
    payload: ValidPayload<M>,
    context: DomainContext,
  ) => DomainHandlerResult | Promise<DomainHandlerResult>
}
