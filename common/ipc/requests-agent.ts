import { z } from 'zod'
import { request } from './request'

/** A value that is not a string becomes the empty string; the worker pool then refuses an empty account or brand. */
const text = z.string().catch('').optional().default('')
const thread = { threadId: text, brandId: text, accountId: text }
const stream = z.object({ streamId: text, threadId: text, accountId: text })
const unwrapped = { unwrapped: true } as const

/** Requests from the window to a brand's agent worker. A failed call rejects with the plain error record. */
export const agentRequests = {
  /** Takes a `TransportCall` and returns the result of its method. */
  'agent-transport:request': request(
    z.looseObject({
      ...thread,
      type: z.string().optional().catch(undefined),
      streamId: z.string().optional().catch(undefined),
      params: z.unknown().optional(),
      payload: z.unknown().optional(),
    }),
    unwrapped,
  ).returns<unknown>(),
  'agent-transport:generate-title': request(
    z.object({ ...thread, content: text, runId: text }),
    unwrapped,
  ).returns<{ title: string }>(),
  'agent-transport:open-stream': request(
    z.object({ ...thread, thread_id: text, streamId: text, payload: z.unknown().optional() }).prefault({}),
    unwrapped,
  ).returns<{ streamId: string }>(),
  'agent-transport:close-stream': request(stream, unwrapped).returns<void>(),
  'agent-transport:unsubscribe-stream': request(stream, unwrapped).returns<void>(),
  'agent-transport:cancel-run': request(z.object(thread), unwrapped).returns<void>(),
  /** Replaces the brand's worker process if it no longer replies or has no agent. */
  'agent-transport:restart-if-broken': request(
    z.object({ brandId: text, accountId: text }),
    unwrapped,
  ).returns<void>(),
  'agent-transport:log-to-file': request(
    z.object({ level: z.string(), scope: text, message: text, meta: z.unknown().optional() }),
    { args: ['level', 'scope', 'message', 'meta'] },
  ).returns<void>(),
}
