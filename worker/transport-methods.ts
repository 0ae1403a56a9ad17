import type { TransportCall, TransportMethod } from '../common/agent/protocol'
import { AppError } from '../common/app-error'
import { errorMessage } from '../common/error-message'
import { fieldsOf, textOrUndefined } from '../common/unknown-values'
import { untilAborted } from '../common/until-aborted'
import type { Conversations } from './conversations'
import type { DomainRequests } from './domain-requests'
import { log } from './log'
import { type AccessTokens, renewToken } from './model/access-key'
import type { TransportStreams } from './streams/transport-streams'

interface Dependencies {
  conversations: Conversations
  streams: TransportStreams
  tokens: AccessTokens
  domainRequests: DomainRequests
}

/** A call whose missing ids have become empty texts. */
interface Call {
  threadId: string
  brandId: string
  streamId: string
  params: Record<string, any>
}

/** Serves the transport methods: checks their parameters and gives each failure its code. */
export class TransportMethods {
  readonly #conversations: Conversations
  readonly #streams: TransportStreams
  readonly #tokens: AccessTokens
  readonly #domainRequests: DomainRequests
  /** The runs that have not begun yet, so that a cancel can reach them. */
  readonly #unregisteredRuns = new Map<AbortController, { threadId: string; runId: unknown }>()
  #isPersistenceOpen = true

  constructor({ conversations, streams, tokens, domainRequests }: Dependencies) {
    this.#conversations = conversations
    this.#streams = streams
    this.#tokens = tokens
    this.#domainRequests = domainRequests
  }

  readonly #methods: Record<TransportMethod, (call: Call) => unknown> = {
    'run.start': call => this.#startRun(call),

    'state.get': ({ threadId }) =>
      failingAs('state_get_failed', () => this.#conversations.getState(threadId)),

    'state.listCheckpoints': ({ threadId, params: { limit } }) =>
      failingAs('list_checkpoints_failed', async () => ({
        checkpoints: await this.#conversations.listCheckpoints(
          threadId,
          typeof limit === 'number' ? limit : undefined,
        ),
      })),

    'state.update': ({ threadId, params: { values, asNode } }) => {
      if (this.#conversations.hasActiveRun(threadId))
        throw new AppError('run_active', 'Thread has an active run, cannot update state')
      if (!values) throw new AppError('invalid_params', 'values is required')
      return failingAs('state_update_failed', () =>
        this.#conversations.updateState(threadId, values, textOrUndefined(asNode)),
      )
    },

    'input.respond': async ({ threadId, params }) => {
      const outcome = await this.#conversations.resumeRun(threadId, {
        resumePayload: params.response,
        namespace: Array.isArray(params.namespace) ? params.namespace : undefined,
        interruptId: textOrUndefined(params.interrupt_id),
      })
      if (!outcome.ok) throw new AppError('resume_failed', outcome.error)
      return {}
    },

    'subscription.subscribe': ({ streamId, params }) => {
      const id = this.#streams.subscribe(streamId, params)
      if (id === undefined) throw new AppError('stream_not_found', 'Transport 连接不存在')
      return { subscription_id: id }
    },

    'subscription.unsubscribe': ({ streamId, params }) => {
      if (!this.#streams.unsubscribe(streamId, params)) throw new AppError('not_found', '订阅不存在')
      return {}
    },

    'subscription.reconnect': ({ streamId, threadId, params }) => {
      if (!streamId) throw new AppError('reconnect_failed', '无法重新附着：缺少 streamId')
      return this.#streams.reconnect(streamId, threadId, params)
    },

    'thread.delete': async ({ threadId }) => {
      if (!threadId) throw new AppError('invalid_params', 'threadId is required')
      if (!this.#isPersistenceOpen) throw new AppError('persistence_not_available', '持久化层不可用')
      await this.cancelRun(threadId)
      await failingAs('thread_delete_failed', () => this.#conversations.deleteThread(threadId))
      return { ok: true }
    },
  }

  call({ type, threadId = '', brandId = '', streamId = '', params, payload }: TransportCall): unknown {
    if (!type || !Object.hasOwn(this.#methods, type))
      throw new AppError('unknown_method', `未知的 transport 方法: ${type}`)
    return this.#methods[type as TransportMethod]({
      threadId,
      brandId,
      streamId,
      params: fieldsOf(params ?? payload),
    })
  }

  /** Resolves when the thread's run has wound down. With a run id, any other run of the thread goes on. */
  async cancelRun(threadId: string, runId?: string) {
    for (const [start, run] of this.#unregisteredRuns)
      if (run.threadId === threadId && (!runId || run.runId === runId))
        start.abort(new AppError('aborted', '任务被用户停止'))
    if (runId && !this.#conversations.hasActiveRun(threadId, runId)) return
    this.#domainRequests.abandonThread(threadId)
    await this.#conversations.stopRun(threadId)
  }

  /** Stops every run, which saves the answers so far, and closes the databases. */
  async close() {
    if (!this.#isPersistenceOpen) return
    this.#isPersistenceOpen = false
    await this.#conversations.stopAllRuns()
    this.#conversations.close()
  }

  async #startRun({ threadId, streamId, params: { input, config }, ...call }: Call) {
    if (!threadId) throw new AppError('invalid_params', 'threadId is required')
    const configurable = fieldsOf(fieldsOf(config).configurable)
    const isScheduled = configurable.trigger_source === 'cron_job'
    const start = new AbortController()
    this.#unregisteredRuns.set(start, { threadId, runId: configurable.run_id })
    try {
      await untilAborted(this.#ensureAccessToken(), start.signal)
      // The user may have written in the run's conversation while the run was queued, and waits for an answer.
      if (isScheduled) await untilAborted(this.#conversations.untilIdle(threadId), start.signal)
      start.signal.throwIfAborted()
    } finally {
      this.#unregisteredRuns.delete(start)
    }

    const brandId = call.brandId || textOrUndefined(configurable.brand_id)
    if (!brandId) throw new AppError('missing_brand_id', '缺少品牌 ID，无法启动 Agent 运行')
    return failingAs('start_run_failed', async () => {
      const { runId, completion } = this.#conversations.startRun(threadId, {
        input,
        config,
        brandId,
        streamId,
      })
      if (isScheduled) await completion
      return { runId }
    })
  }

  async #ensureAccessToken() {
    if (this.#tokens.getAccessToken()) return
    log.info('[RuntimeService] No access token is stored; asking the main process for a new one')
    await renewToken(this.#tokens)
  }
}

async function failingAs<T>(code: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    throw new AppError(code, errorMessage(error), undefined, { cause: error })
  }
}
