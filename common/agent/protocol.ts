// What the window and an agent worker exchange about a conversation.

export type TransportMethod =
  | 'run.start'
  | 'state.get'
  | 'state.listCheckpoints'
  | 'state.update'
  | 'input.respond'
  | 'subscription.subscribe'
  | 'subscription.unsubscribe'
  | 'subscription.reconnect'
  | 'thread.delete'

/** One call of a transport method. The worker reads the parameters from `params`, or else from `payload`. */
export interface TransportCall {
  /** A `TransportMethod`. The worker refuses any other with "unknown_method". */
  type?: string
  threadId?: string
  brandId?: string
  accountId?: string
  streamId?: string
  /** The window's own command id, which only the window uses. */
  requestId?: string | number
  params?: unknown
  payload?: unknown
}

/** What started a run: a scheduled task, or anything else. */
export type TriggerSource = 'cron_job' | 'user_click'

export const toTriggerSource = (value: unknown): TriggerSource =>
  value === 'cron_job' ? 'cron_job' : 'user_click'

export type ProtocolMethod = 'values' | 'updates' | 'messages' | 'input.requested' | 'tools' | 'lifecycle'

/** One streamed event of a run. */
export interface ProtocolEvent {
  type: 'event'
  /** Counts from 0 for each stream. Absent on the failure that the main process reports for a crashed worker. */
  seq?: number
  method: ProtocolMethod
  params: {
    /** Empty for the main agent. */
    namespace: string[]
    timestamp: number
    node?: string
    /** Of "values", the thread's state. A message that the stream has sent before consists of its id alone. */
    data: unknown
  }
}

/** A thread's state, as "state.get" and "state.update" return it. */
export interface StateSnapshot {
  values: Record<string, unknown>
  checkpoint: unknown
  next: string[]
  tasks: unknown[]
  metadata: unknown
  /** A run is going on. Its stream may stay silent for minutes. */
  isRunning?: boolean
}
