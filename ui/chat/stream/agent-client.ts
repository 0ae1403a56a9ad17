import type { StateSnapshot, TransportMethod } from '../../../common/agent/protocol'
import { IpcStreamTransport, type StreamListener } from './stream-transport'
import { type AgentAddress, requestWorker } from './worker-request'

/** The window's client of one brand's agent. */
export class IpcAgentClient {
  readonly threads: IpcThreadsClient

  constructor(agent: AgentAddress) {
    this.threads = new IpcThreadsClient(agent)
  }
}

export class IpcThreadsClient {
  readonly #agent: AgentAddress

  constructor({ brandId, accountId }: AgentAddress) {
    this.#agent = { brandId, accountId }
  }

  /** Returns null when the state cannot be read. */
  getState(threadId: string): Promise<StateSnapshot | null> {
    return this.#request<StateSnapshot>('state.get', threadId, { threadId }).then(
      state => state ?? null,
      () => null,
    )
  }

  /** Returns the new state. The worker refuses with "run_active" while the thread has a run. */
  updateState(threadId: string, values: object, { asNode }: { asNode?: string } = {}) {
    return this.#request<StateSnapshot | undefined>('state.update', threadId, { values, asNode })
  }

  /** Returns whether the thread was deleted. */
  delete(threadId: string): Promise<boolean> {
    return this.#request('thread.delete', threadId, { threadId }).then(
      () => true,
      () => false,
    )
  }

  /** Creates a stream of the thread's events. It opens with its first command. */
  stream(threadId: string, listener: StreamListener) {
    return new IpcStreamTransport({ ...this.#agent, threadId }, listener)
  }

  async #request<Result>(type: TransportMethod, threadId: string, payload: object) {
    try {
      return await requestWorker<Result>({ type, threadId, ...this.#agent, payload })
    } catch (error) {
      console.warn(`[IpcThreadsClient] ${type} failed:`, error)
      throw error
    }
  }
}
