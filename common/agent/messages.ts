// The records that cross the channel between the main process and an agent worker. They travel as JSON.
import type { ProtocolEvent, TransportCall } from './protocol'

export interface ErrorRecord {
  code: string
  message: string
}

export type Outcome = { ok: true; result?: unknown } | { ok: false; error: ErrorRecord }

/** There is one worker for each account and brand. */
export interface WorkerIdentity {
  accountId: string
  brandId: string
}

interface ThreadCommand extends WorkerIdentity {
  requestId: string
  threadId: string
}

/** Commands that the worker replies to with exactly one `CommandResult`. */
export type WorkerRequest = ThreadCommand &
  (
    | { type: 'TransportRequest'; method: string; payload: TransportCall }
    | { type: 'OpenTransportStream'; streamId: string; payload?: unknown }
    | { type: 'CloseTransportStream'; streamId: string }
    | { type: 'StreamUnsubscribe'; streamId: string }
    /** Without a run id, it ends whatever runs in the thread. */
    | { type: 'CancelRun'; runId?: string }
    | { type: 'GenerateTitle'; content: string; runId: string }
  )

export type AgentDomainResponse = { type: 'AgentDomainResponse'; requestId: string } & WorkerIdentity &
  Outcome

export interface TokenRefreshResponse {
  type: 'TokenRefreshResponse'
  requestId: string
  ok: boolean
  token: string | null
  error?: string
  /** Set when the refresh failed but the session still exists, so that the user must not be signed out. */
  code?: 'network_error'
}

/** From the main process to a worker. */
export type WorkerCommand = WorkerRequest | AgentDomainResponse | TokenRefreshResponse | { type: 'Shutdown' }

export type HealthStatus = 'starting' | 'ready' | 'degraded' | 'stopping'

export interface RuntimeHealth {
  type: 'RuntimeHealth'
  status: HealthStatus
  detail?: string
}

export interface RuntimeFatal {
  type: 'RuntimeFatal'
  reason: 'uncaughtException' | 'unhandledRejection'
  error: { message: string; stack?: string }
}

export type CommandResult = { type: 'CommandResult'; requestId: string } & Outcome

export type StreamMessage =
  | { type: 'TransportStreamChunk'; streamId: string; chunk: ProtocolEvent }
  | { type: 'TransportStreamClosed'; streamId: string }

export interface AgentDomainRequest {
  type: 'AgentDomainRequest'
  requestId: string
  /** A `DomainMethod`. */
  method: string
  payload?: unknown
  threadId?: string
}

export type RuntimeMetric =
  | {
      type: 'llm_queue_wait' | 'subagent_queue_wait'
      waitMs: number
      activeCount: number
      pendingCount: number
    }
  | { type: 'llm_retry'; attempt: number; delayMs: number; reason: 'network_error' | '429' }
  | { type: 'llm_retry_exhausted'; totalAttempts: number; lastDelayMs: number }

/** From a worker to the main process. */
export type WorkerMessage =
  | RuntimeHealth
  | RuntimeFatal
  | CommandResult
  | StreamMessage
  | AgentDomainRequest
  | { type: 'AgentDomainAbort'; requestId: string; method: string }
  | { type: 'AppEvent'; event: WorkerAppEvent }
  | { type: 'TokenRefreshRequest'; requestId: string; accountId: string }
  | { type: 'RuntimeMetrics'; payload: RuntimeMetric }

/** Posts a record to the main process. Never throws. */
export type SendMessage = (message: WorkerMessage) => void

export interface ThreadRunChanged {
  type: 'ThreadRunChanged'
  threadId: string
  runId: string
  /** A stopped run is reported as completed. */
  status: 'started' | 'completed' | 'interrupted' | 'failed'
  /** The cause of a failed run, as written by `formatStructuredError`. */
  error?: string
}

type RunEvent =
  | ThreadRunChanged
  /** The file with the brand's conversations was damaged and has been replaced by an empty one. */
  | { type: 'ConversationsLost' }
  /** The worker is about to exit because it cannot save a conversation. */
  | { type: 'DiskFull' }
  | { type: 'LLMAuthError'; code: 401; message: string }
  /** Carries the brand only when the worker process itself has exited. */
  | { type: 'RuntimeCrashed'; error: string; brandId?: string }

/** What a worker announces. Usage events go to the tracker, everything else to the window. */
export type WorkerAppEvent =
  RunEvent | { type: 'TrackingTelemetry'; eventName: string; properties: Record<string, unknown> }

/** Stored data that the window reloads when the agent or a scheduled run has changed it. */
export type DataDomain =
  | 'brand_identity'
  | 'brand_analysis_status'
  | 'opportunities'
  | 'questions'
  | 'products'
  | 'competitors'
  | 'cron_tasks'
  | 'chats'

/** What the window receives on "agent:app-event". */
export type AgentAppEvent =
  | RunEvent
  | RuntimeHealth
  | { type: 'RuntimeRestarted'; reason: 'worker_restarted'; brandId: string }
  | { type: 'DomainDataSynced'; domain: DataDomain }
