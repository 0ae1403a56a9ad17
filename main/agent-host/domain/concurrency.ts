import type { AcquireReply } from '../../../common/agent/domain-methods'
import { LLM_CONFIG } from '../../../common/agent/llm-config'
import type { WorkerIdentity } from '../../../common/agent/messages'
import { within } from '../../../common/within'
import { AsyncSemaphore } from '../../base/async-semaphore'
import type { DomainContext, DomainHandlers } from './handlers'

const ownerPrefix = ({ accountId, brandId }: WorkerIdentity) => `worker-${accountId}-${brandId}:`

/** Limits the model requests and the sub-agents of all workers together. */
export function createConcurrencyLimits() {
  const tokens = new AsyncSemaphore(LLM_CONFIG.GLOBAL_CONCURRENCY)
  const slots = new AsyncSemaphore(LLM_CONFIG.SUB_AGENT_CONCURRENCY)
  return {
    handlers: {
      'concurrency:acquireLLMToken': acquireFrom(tokens),
      'concurrency:releaseLLMToken': releaseTo(tokens),
      'concurrency:acquireSubAgentSlot': acquireFrom(slots),
      'concurrency:releaseSubAgentSlot': releaseTo(slots),
    } satisfies DomainHandlers,

    /** Frees what an exited worker held or waited for. */
    releaseWorker(worker: WorkerIdentity) {
      for (const semaphore of [tokens, slots]) semaphore.cleanupByPrefix(ownerPrefix(worker))
    },
  }
}

const acquireFrom =
  (semaphore: AsyncSemaphore) =>
  async ({ requestId, timeoutMs }: { requestId: string; timeoutMs: number }, { worker }: DomainContext) => {
    const owner = ownerPrefix(worker) + requestId
    const reply = (outcome: Pick<AcquireReply, 'ok' | 'error'>) => ({
      data: { ...outcome, activeCount: semaphore.active(), pendingCount: semaphore.pending() },
    })
    try {
      await within(timeoutMs, semaphore.acquire(owner), () => new Error('No lease became free'))
      return reply({ ok: true })
    } catch {
      semaphore.release(owner)
      return reply({ ok: false, error: 'acquire_timeout' })
    }
  }

const releaseTo =
  (semaphore: AsyncSemaphore) =>
  ({ requestId }: { requestId: string }, { worker }: DomainContext) => {
    semaphore.release(ownerPrefix(worker) + requestId)
    return { data: { ok: true } }
  }
