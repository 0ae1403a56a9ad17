import { randomUUID } from 'node:crypto'
import { setImmediate } from 'node:timers/promises'
import { Command } from '@langchain/langgraph'
import type { SendMessage, WorkerAppEvent } from '../../common/agent/messages'
import { type TriggerSource, toTriggerSource } from '../../common/agent/protocol'
import { asText, fieldsOf, textOrUndefined } from '../../common/unknown-values'
import { untilAborted } from '../../common/until-aborted'
import type { AgentGraph } from '../agent/create-agent'
import { log } from '../log'
import type { Checkpointer } from '../persistence/checkpointer'
import { type PendingInterrupt, RunOutput } from '../streams/run-output'
import type { TransportStreams } from '../streams/transport-streams'
import { runWithUsageContext } from '../usage-context'
import { encodeStructuredError, isAuthErrorLike, isDiskFull, unwrapRunError } from './run-error'
import { prepareRunInput, type RunInput } from './run-input'
import { AgentTelemetryCallbackHandler } from './telemetry'
import { pendingInterruptsOf, type Threads } from './threads'

/** The window subscribes only after the run has started. A run that fails at once must not end before that. */
const SUBSCRIPTION_WAIT_MS = 500
const MEMORY_RELEASE_DELAY_MS = 1000
const SAVE_AGAIN_MS = 20_000

interface Dependencies {
  agent: AgentGraph
  threads: Threads
  checkpointer: Checkpointer
  streams: TransportStreams
  sendMessage: SendMessage
}

export interface RunRequest {
  input: unknown
  config?: unknown
  brandId: string
  /** The stream of the window that asked for the run. */
  streamId?: string
}

export interface ResumeRequest {
  resumePayload: unknown
  namespace?: string[]
  interruptId?: string
}

/** What a resume needs to know about the thread's latest run. */
interface AgentSession {
  brandId: string
  triggerSource: TriggerSource
}

interface Run extends AgentSession {
  threadId: string
  runId: string
  output: RunOutput
  telemetry: AgentTelemetryCallbackHandler
}

/** Starts, stops and resumes runs. Threads run side by side, but the work on one thread takes turns. */
export class SessionManager {
  readonly #dependencies: Dependencies
  readonly #sessions = new Map<string, AgentSession>()
  readonly #activeRuns = new Map<string, { run: Run; abortController: AbortController }>()
  readonly #lastTurns = new Map<string, Promise<unknown>>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Stops the thread's current run and starts a new one. `completion` resolves when it has ended in any way. */
  startRun(threadId: string, request: RunRequest): { runId: string; completion: Promise<void> } {
    const { configurable } = fieldsOf(request.config)
    const { run_id, trigger_source } = fieldsOf(configurable)
    const session = { brandId: request.brandId, triggerSource: toTriggerSource(trigger_source) }
    const run = this.#createRun(threadId, textOrUndefined(run_id) || randomUUID(), session)
    const abortController = new AbortController()
    this.#sessions.set(threadId, session)
    this.#activeRuns.get(threadId)?.abortController.abort()
    this.#activeRuns.set(threadId, { run, abortController })
    run.output.report('started')
    run.telemetry.reportLifecycle('start')

    const source = session.triggerSource === 'cron_job' ? 'scheduled_task' : 'agent_chat'
    const completion = this.inTurn(threadId, () =>
      runWithUsageContext({ run_id: run.runId, source, brandId: run.brandId }, () =>
        this.#processRun(run, request, abortController.signal),
      ),
    )
    return { runId: run.runId, completion }
  }

  /** Resolves when the run has ended and its partial answer is saved. Returns false if there was no run. */
  async stopRun(threadId: string): Promise<boolean> {
    const active = this.#activeRuns.get(threadId)
    if (!active) return false
    active.abortController.abort()
    this.#activeRuns.delete(threadId)
    await this.#lastTurns.get(threadId)
    return true
  }

  /** Also waits for runs that were stopped before and are still being saved. */
  async stopAllRuns() {
    for (const { abortController } of this.#activeRuns.values()) abortController.abort()
    await Promise.all(this.#lastTurns.values())
  }

  /** Without a run id, any run of the thread counts. */
  hasActiveRun(threadId: string, runId?: string): boolean {
    const active = this.#activeRuns.get(threadId)
    return !!active && (!runId || active.run.runId === runId)
  }

  /** Resolves when all work on the thread has ended, also work that begins during the wait. */
  async untilIdle(threadId: string) {
    while (this.#lastTurns.has(threadId)) await this.#lastTurns.get(threadId)
  }

  /** Answers an interrupt and runs the agent to its end. A resumed run is not streamed and cannot be stopped. */
  async resumeRun(
    threadId: string,
    request: ResumeRequest,
  ): Promise<{ ok: true } | { ok: false; error: string }> {
    const session = this.#sessions.get(threadId)
    if (!session) return { ok: false, error: `Session not found: ${threadId}` }
    if (request.resumePayload === undefined) return { ok: false, error: 'Resume payload is required' }
    const run = this.#createRun(threadId, randomUUID(), session)
    return this.inTurn(threadId, () =>
      runWithUsageContext({ run_id: run.runId, source: 'agent_chat', brandId: run.brandId }, () =>
        this.#processResume(run, request),
      ),
    )
  }

  /** Runs the work after all earlier work on the thread has ended. */
  inTurn<T>(threadId: string, work: () => Promise<T>): Promise<T> {
    const result = Promise.resolve(this.#lastTurns.get(threadId)).then(work)
    const forget = () => this.#lastTurns.get(threadId) === turn && this.#lastTurns.delete(threadId)
    const turn: Promise<unknown> = result.then(forget, forget)
    this.#lastTurns.set(threadId, turn)
    return result
  }

  #createRun(threadId: string, runId: string, session: AgentSession): Run {
    const { streams, sendMessage } = this.#dependencies
    const isSuperseded = () => (this.#activeRuns.get(threadId)?.run ?? run) !== run
    const run: Run = {
      ...session,
      threadId,
      runId,
      output: new RunOutput({ streams, sendMessage, threadId, runId, isSuperseded }),
      telemetry: new AgentTelemetryCallbackHandler({ ...session, sendMessage, threadId, runId }),
    }
    return run
  }

  async #processRun(run: Run, request: RunRequest, signal: AbortSignal) {
    const { threads, streams } = this.#dependencies
    const { threadId, output, telemetry } = run
    const configurable = fieldsOf(fieldsOf(request.config).configurable)
    const taskName = run.triggerSource === 'cron_job' ? asText(configurable.task_name) : undefined
    // A thread that cannot be read fails the run below.
    const earlier = await threads.messages(threadId).catch(() => [])
    const input = prepareRunInput(request.input, run.brandId, taskName, earlier)
    try {
      await threads.saveRemaining(threadId)
      await Promise.all([
        threads.removeOrphanToolCalls(threadId),
        streams.untilListening(threadId, request.streamId, AbortSignal.timeout(SUBSCRIPTION_WAIT_MS)),
      ])
      await this.#stream(run, input, configurable, signal)
      const interrupts = pendingInterruptsOf(await threads.read(threadId))
      telemetry.reportLifecycle('success')
      this.#finish(run, interrupts)
    } catch (failure) {
      const isStopped = signal.aborted
      if (isStopped) telemetry.reportLifecycle('cancel')
      // The runtime may be in the middle of storing a step, which it finishes within this turn of the event loop.
      await setImmediate()
      const error = isStopped ? undefined : unwrapRunError(failure)
      const values = await threads.commitUnfinishedRun(threadId, input, output.getActiveMessages(), error)
      this.#saveLater(threadId)
      // When the question is deleted or asked again, the window removes the answers that it knows.
      if (error && values) output.onStreamChunk({ namespace: [], mode: 'values', data: values })
      if (error) this.#fail(run, error)
      else output.report('completed')
    } finally {
      if (this.#activeRuns.get(threadId)?.run === run) this.#activeRuns.delete(threadId)
      setTimeout(() => this.#releaseMemory(), MEMORY_RELEASE_DELAY_MS).unref()
    }
  }

  /**
   * Saves what a full disk has refused as soon as there is room. Until then, the messages exist only in this process,
   * and each reminder of the full disk also keeps the main process from ending it as idle.
   */
  #saveLater(threadId: string) {
    const { threads, sendMessage } = this.#dependencies
    if (!threads.hasUnsaved(threadId)) return
    const save = () =>
      this.inTurn(threadId, () => threads.saveRemaining(threadId)).catch(error => {
        if (isDiskFull(error)) sendMessage({ type: 'AppEvent', event: { type: 'DiskFull' } })
        this.#saveLater(threadId)
      })
    setTimeout(save, SAVE_AGAIN_MS).unref()
  }

  /** The engine would keep the garbage of a run, often more than the agent itself needs, until the next run. */
  #releaseMemory() {
    if (this.#activeRuns.size === 0) globalThis.gc?.({ type: 'major', execution: 'async' })
  }

  async #stream(run: Run, input: RunInput, configurable: object, signal: AbortSignal) {
    signal.throwIfAborted()
    const stream = await this.#dependencies.agent.stream(input, {
      configurable: { ...configurable, ...configurableOf(run) },
      streamMode: ['values', 'updates', 'messages', 'tools'],
      subgraphs: true,
      signal,
      callbacks: [run.telemetry],
    })
    const items = stream[Symbol.asyncIterator]()
    try {
      for (;;) {
        const { done, value } = await untilAborted(items.next(), signal)
        if (done) return signal.throwIfAborted()
        const [namespace, mode, data] = value
        run.output.onStreamChunk({ namespace, mode, data })
      }
    } finally {
      await items.return?.().catch(() => {})
    }
  }

  async #processResume(run: Run, { resumePayload, namespace, interruptId }: ResumeRequest) {
    const { agent, threads } = this.#dependencies
    try {
      await agent.invoke(new Command({ resume: resumePayload }), {
        configurable: {
          ...configurableOf(run),
          ...(namespace?.length && { checkpoint_ns: namespace.join('|') }),
          ...(interruptId && { interrupt_id: interruptId }),
        },
      })
      const state = await threads.read(run.threadId)
      run.output.onStreamChunk({ namespace: [], mode: 'values', data: state.values })
      this.#finish(run, pendingInterruptsOf(state))
      return { ok: true as const }
    } catch (failure) {
      const error = unwrapRunError(failure)
      run.telemetry.reportError(error, 0)
      run.output.report('failed', encodeStructuredError(error))
      return { ok: false as const, error: error.message }
    }
  }

  #finish({ threadId, output }: Run, interrupts: PendingInterrupt[]) {
    for (const interrupt of interrupts) output.onInterrupt(interrupt)
    if (interrupts.length > 0) return output.report('interrupted')
    output.report('completed')
    try {
      const count = this.#dependencies.checkpointer.cleanupSubagentCheckpoints(threadId)
      if (count > 0) log.debug(`[SessionManager] Removed ${count} checkpoint rows that are no longer needed`)
    } catch (error) {
      log.warn('[SessionManager] cleanupSubagentCheckpoints failed:', error)
    }
  }

  #fail({ runId, output, telemetry }: Run, error: Error) {
    const announce = (event: WorkerAppEvent) => this.#dependencies.sendMessage({ type: 'AppEvent', event })
    const isAuthError = isAuthErrorLike(error)
    log.error(`[SessionManager] Run ${runId} failed: ${error.stack}`)
    telemetry.reportLifecycle('failure', error)
    telemetry.reportError(error)
    if (isAuthError) announce({ type: 'LLMAuthError', code: 401, message: error.message })
    output.report('failed', encodeStructuredError(error))
    if (!isAuthError) announce({ type: 'RuntimeCrashed', error: error.message })
  }
}

/** Every tool reads the thread, the brand and the trigger from here. */
const configurableOf = ({ threadId, runId, brandId, triggerSource }: Run) => ({
  thread_id: threadId,
  run_id: runId,
  brand_id: brandId,
  trigger_source: triggerSource,
})
