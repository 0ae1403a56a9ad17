import { randomUUID } from 'node:crypto'
import { BROWSER_METHODS, type DomainMethod, type DomainPayload } from '../common/agent/domain-methods'
import type { Outcome, SendMessage } from '../common/agent/messages'
import { toTriggerSource } from '../common/agent/protocol'
import { AppError } from '../common/app-error'

const DEFAULT_TIMEOUT_MS = 180_000
/** Before it begins, the call may wait ten minutes for a chat's agent and two more for the user. */
const SCHEDULED_BROWSER_TIMEOUT_MS = 15 * 60_000

interface DomainRequestOptions {
  /** `Infinity` waits without end. Defaults to the method's own limit. */
  timeoutMs?: number
  /** After the timeout, the handler is told to stop and has this long to return its partial result. */
  graceAfterTimeoutMs?: number
  /** A request that names its thread is abandoned when the thread's run is cancelled. */
  threadId?: string
  /** Abandons the request. */
  signal?: AbortSignal
}

const methodLimits: Partial<Record<DomainMethod, DomainRequestOptions>> = {
  queryDbData: { timeoutMs: 90_000 },
  browserTakeover: { timeoutMs: Infinity },
  // A search limits itself, without the time that its question waits for its turn.
  'aiPlatform:search': { timeoutMs: Infinity },
  'workflow:executePlatformQuestionSearch': { timeoutMs: 720 * 60_000, graceAfterTimeoutMs: 300_000 },
  'platformPublish:publish': { timeoutMs: 300_000 },
}

interface PendingRequest {
  threadId?: string
  settle(outcome: Outcome): void
  abandon(): void
}

/** Asks the main process to act for the agent's tools and limits, and pairs the responses with the requests. */
export class DomainRequests {
  readonly #pending = new Map<string, PendingRequest>()
  readonly #sendMessage: SendMessage

  constructor(sendMessage: SendMessage) {
    this.#sendMessage = sendMessage
  }

  /** Returns the method's data. Throws an `AppError`: the main process's own, "timeout" or "aborted". */
  send<Result = unknown, M extends DomainMethod = DomainMethod>(
    method: M,
    payload: DomainPayload<M>,
    { threadId, signal, ...limits }: DomainRequestOptions = {},
  ): Promise<Result> {
    const isScheduledBrowserCall = payload.triggerSource === 'cron_job' && BROWSER_METHODS.has(method)
    const defaultTimeoutMs = isScheduledBrowserCall ? SCHEDULED_BROWSER_TIMEOUT_MS : DEFAULT_TIMEOUT_MS
    const timeoutMs = limits.timeoutMs ?? methodLimits[method]?.timeoutMs ?? defaultTimeoutMs
    const graceMs = limits.graceAfterTimeoutMs ?? methodLimits[method]?.graceAfterTimeoutMs ?? 0
    const requestId = randomUUID()
    if (signal?.aborted) return Promise.reject(new AppError('aborted', '任务被中断'))

    return new Promise((resolve, reject) => {
      const stopHandler = () => this.#sendMessage({ type: 'AgentDomainAbort', requestId, method })
      const settle = (outcome: Outcome) => {
        clearTimeout(timer)
        signal?.removeEventListener('abort', abandon)
        this.#pending.delete(requestId)
        if (outcome.ok) resolve(outcome.result as Result)
        else reject(new AppError(outcome.error.code, outcome.error.message))
      }
      const abandon = () => {
        stopHandler()
        settle({ ok: false, error: { code: 'aborted', message: '任务被中断' } })
      }
      const timeOut = () => {
        stopHandler()
        const error = { code: 'timeout', message: `请求超时：${method} 在 ${timeoutMs / 1000} 秒内没有完成` }
        timer = setTimeout(() => settle({ ok: false, error }), graceMs)
      }

      let timer = Number.isFinite(timeoutMs) ? setTimeout(timeOut, timeoutMs) : undefined
      signal?.addEventListener('abort', abandon)
      this.#pending.set(requestId, { threadId, settle, abandon })
      this.#sendMessage({ type: 'AgentDomainRequest', requestId, method, payload, threadId })
    })
  }

  /** Ignores a response that nobody waits for any more. */
  settle(response: { requestId: string } & Outcome) {
    this.#pending.get(response.requestId)?.settle(response)
  }

  abandonThread(threadId: string) {
    for (const request of this.#pending.values()) if (request.threadId === threadId) request.abandon()
  }
}

interface ToolConfiguration {
  configurable?: Record<string, unknown>
}

/** Returns the brand of the run that calls a tool, or the empty text. */
export function extractBrandId(config?: ToolConfiguration): string {
  const brandId = config?.configurable?.brand_id
  return typeof brandId === 'string' ? brandId : ''
}

export const extractTriggerSource = (config?: ToolConfiguration) =>
  toTriggerSource(config?.configurable?.trigger_source)
