import type { TransportCall, TransportMethod } from '../../../common/agent/protocol'
import { asText, isRecord } from '../../../common/unknown-values'
import { agentTransport } from '../../bridge'
import { RendererAppError } from '../../requests/errors'

/** Names a brand's agent. Each account has its own. */
export interface AgentAddress {
  brandId: string
  accountId: string
}

export interface ThreadAddress extends AgentAddress {
  threadId: string
}

/** Calls a method of the agent's worker. Rejects with an error that carries the worker's code. */
export async function requestWorker<Result>(call: TransportCall & { type: TransportMethod }) {
  return (await agentTransport.request({ ...call }).catch(throwAsError)) as Result
}

/** The bridge rejects with plain records, which have no stack and fail `instanceof Error`. */
export function throwAsError(failure: unknown): never {
  if (failure instanceof Error) throw failure
  const { code, message } = isRecord(failure) ? failure : { code: '', message: failure }
  throw new RendererAppError(asText(code) || 'internal', asText(message) || 'IPC request failed', {
    originalError: failure,
  })
}
