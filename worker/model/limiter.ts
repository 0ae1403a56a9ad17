import { randomUUID } from 'node:crypto'
import type { AcquireReply } from '../../common/agent/domain-methods'
import type { WorkerIdentity } from '../../common/agent/messages'
import { untilAborted } from '../../common/until-aborted'
import type { DomainRequests } from '../domain-requests'

export const LIMITS = {
  llmToken: {
    acquire: 'concurrency:acquireLLMToken',
    release: 'concurrency:releaseLLMToken',
    idPrefix: 'fetch',
    queueTimeoutMs: 60_000,
  },
  subAgentSlot: {
    acquire: 'concurrency:acquireSubAgentSlot',
    release: 'concurrency:releaseSubAgentSlot',
    idPrefix: 'subagent',
    queueTimeoutMs: 300_000,
  },
} as const

/** Leaves the main process time to reply that its queue has timed out. */
const REPLY_MARGIN_MS = 10_000

export interface Grant {
  wait: { waitMs: number; activeCount: number; pendingCount: number }
  release(): Promise<unknown>
}

/** Waits for a slot. Returns undefined when the queue times out, and throws when the request fails or is aborted. */
export type Acquire = (signal?: AbortSignal) => Promise<Grant | undefined>

/** Returns the function that acquires a slot in one of the limits that the main process keeps for all workers. */
export function createLimiter(
  limit: keyof typeof LIMITS,
  domainRequests: DomainRequests,
  { accountId, brandId }: WorkerIdentity,
): Acquire {
  const { acquire, release, idPrefix, queueTimeoutMs } = LIMITS[limit]

  async function request(): Promise<Grant | undefined> {
    const askedAt = Date.now()
    const owner = { requestId: `${idPrefix}-${askedAt}-${randomUUID().slice(0, 8)}`, accountId, brandId }
    const reply = await domainRequests.send<AcquireReply>(
      acquire,
      { ...owner, timeoutMs: queueTimeoutMs },
      { timeoutMs: queueTimeoutMs + REPLY_MARGIN_MS },
    )
    if (!reply.ok) return undefined
    const { activeCount = 0, pendingCount = 0 } = reply
    return {
      wait: { waitMs: Date.now() - askedAt, activeCount, pendingCount },
      release: () => domainRequests.send(release, owner),
    }
  }

  return signal => {
    const pending = request()
    return untilAborted(pending, signal).catch(error => {
      // The grant may already be on its way, and would otherwise stay taken until the worker exits.
      pending.then(grant => grant?.release()).catch(() => {})
      throw error
    })
  }
}
