import type { ProtocolEvent, TransportMethod } from '../../../common/agent/protocol'
import { errorMessage } from '../../../common/error-message'
import { asList } from '../../../common/unknown-values'
import { type ChatMessage, deletionRange } from '../message'
import type { IpcThreadsClient } from './agent-client'
import { type EventFilter, type IpcStreamTransport, streamClosedError } from './stream-transport'
import { ThreadContent } from './thread-content'
import type { ThreadState } from './thread-state'
import { ThrottledStore } from './throttled-store'

const filters: EventFilter[] = [
  { channels: ['lifecycle', 'input', 'messages', 'tools'] },
  { channels: ['values'], namespaces: [[]], depth: 0 },
]

export interface RunOptions {
  config?: { configurable?: Record<string, unknown> }
  metadata?: Record<string, unknown>
}

/** A run that this page started or resumed. */
interface LocalRun {
  /** The worker has taken the command. An end that is reported before then belongs to an earlier run. */
  isAccepted: boolean
  onEnd(): void
}

interface Dependencies {
  threads: IpcThreadsClient
  threadId: string
  /** Called when the worker reports the end of a run that this page started. */
  onCompleted(): void
}

/** Follows one thread: loads its state, listens to its runs wherever they were started, and starts new ones. */
export class ThreadStream {
  readonly store: ThrottledStore<ThreadState>
  readonly #dependencies: Dependencies
  readonly #content = new ThreadContent()
  #connection?: { transport: IpcStreamTransport; subscribed: Promise<unknown> }
  #hydration?: Promise<void>
  #isHydrated = false
  #isAttached = false
  #isStreaming = false
  /** How many ends of runs have been seen. */
  #endCount = 0
  #run?: LocalRun
  #error?: Error

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.store = new ThrottledStore(() => this.#readState())
  }

  /** Starts following the thread. The returned function stops that and leaves a run going. */
  attach() {
    this.#isAttached = true
    void this.#hydrate()
    return () => {
      this.#isAttached = false
      this.#disconnect()
      // Deferred, because React's strict mode detaches and attaches again at once.
      queueMicrotask(() => this.#isAttached || this.stop())
    }
  }

  /** Starts the worker if it has ended, so that it is ready when the user has written the message. */
  wakeWorker() {
    this.#connect()
      .then(transport => transport.reconnect())
      .catch(error => console.debug('[ThreadStream] The worker is not ready yet:', error))
  }

  /**
   * Starts a run. Resolves at its end, with whether the worker has kept the input. A failure becomes `error`. The input
   * takes the place of the question with the id `replacedId` and of its answer.
   */
  async submit(
    input: { messages: ChatMessage[] },
    options: RunOptions = {},
    onAccepted?: () => void,
    replacedId?: string,
  ): Promise<boolean> {
    await this.#hydrate()
    if (!this.#isAttached) return false
    const messages = input.messages.map(message => ({ id: crypto.randomUUID(), ...message }))
    const show = () => {
      for (const message of messages) this.#content.messages.put(message)
    }
    const replace = async (question: string) => {
      await this.removeMessages(idsOfTurn(question, this.#content.messages.list)).catch(error =>
        console.error('Failed to replace the question:', error),
      )
      show()
      this.store.publishNow()
    }
    if (!replacedId) show()
    const configurable = { ...options.config?.configurable, thread_id: this.#dependencies.threadId }
    this.#content.interrupts = []
    const params = {
      ...options,
      input: { ...input, messages },
      config: { ...options.config, configurable },
      assistant_id: '_',
    }
    const prepare = replacedId ? () => replace(replacedId) : undefined
    const wasReceived = await this.#runCommand('run.start', params, { prepare, onAccepted })
    if (!wasReceived && !this.#error) {
      // The user has stopped it before the worker had the message, which returns to where it was written.
      this.#content.messages.discard(messages.map(({ id }) => id))
      this.store.publishNow()
    }
    // The question that it was to replace still stands.
    if (!wasReceived && replacedId && this.#content.messages.isSaved(replacedId)) return true
    if (!wasReceived || !this.#error) return wasReceived
    // A run can fail before its input is saved, for example on a full disk.
    const state = await this.#dependencies.threads.getState(this.#dependencies.threadId)
    const saved = asList(state?.values.messages) as ChatMessage[]
    return messages.every(({ id }) => saved.some(message => message.id === id))
  }

  /** Resumes the run at an interrupt. When that fails, the interrupt is pending again and the promise rejects. */
  async respond(response: unknown, { interruptId, namespace }: { interruptId: string; namespace: string[] }) {
    const pending = this.#content.interrupts
    this.#content.interrupts = pending.filter(({ id }) => id !== interruptId)
    const params = { namespace, interrupt_id: interruptId, response }
    if (await this.#runCommand('input.respond', params)) return
    this.#content.interrupts = pending
    this.store.publishNow()
    throw this.#error ?? streamClosedError()
  }

  /** Ends the loading state at once. Cancelling the run in the worker is a request of its own. */
  stop() {
    if (!this.#run && !this.#isStreaming) return
    this.#content.stopAnswers()
    this.#endRun()
  }

  /** Removes messages from the saved state. Returns whether they are gone. */
  async removeMessages(ids: string[]): Promise<boolean> {
    await this.#hydrate()
    const { threads, threadId } = this.#dependencies
    const remove = (ids: string[]) =>
      threads.updateState(threadId, { messages: ids.map(id => ({ id, type: 'remove' })) })
    const stillSaved = (values: Record<string, unknown>) => {
      const saved = asList(values.messages) as ChatMessage[]
      return ids.filter(id => saved.some(message => message.id === id))
    }

    const state = await remove(ids).catch(async error => {
      // The worker refuses the whole removal when one of the messages was never saved.
      if (!/doesn't exist|not exist/.test(errorMessage(error))) throw error
      const current = await threads.getState(threadId)
      return current && stillSaved(current.values).length > 0 ? remove(stillSaved(current.values)) : current
    })
    if (!state) return false
    this.#content.messages.discard(ids)
    this.#content.setValues(state.values)
    this.#error = undefined
    this.store.publishNow()
    return stillSaved(state.values).length === 0
  }

  /** Subscribes before it reads the state, so that no step of a run falls between the two. */
  #hydrate() {
    const subscribed = this.#connect().catch(error => {
      if (this.#isAttached) console.warn('[ThreadStream] Not subscribed:', error)
    })
    this.#hydration ??= subscribed.then(async () => {
      if (!this.#isAttached) return void (this.#hydration = undefined)
      const ends = this.#endCount
      const state = await this.#dependencies.threads.getState(this.#dependencies.threadId)
      if (state) this.#content.hydrate(state)
      if (state?.isRunning && ends === this.#endCount) this.#isStreaming = true
      this.#isHydrated = true
      this.store.publishNow()
    })
    return this.#hydration
  }

  async #connect() {
    // Child components run their effects before the provider attaches this stream.
    await Promise.resolve()
    if (!this.#isAttached) throw streamClosedError()
    const connection = (this.#connection ??= this.#createConnection())
    try {
      await connection.subscribed
      return connection.transport
    } catch (error) {
      if (this.#connection === connection) this.#disconnect()
      throw error
    }
  }

  #createConnection() {
    const transport = this.#dependencies.threads.stream(this.#dependencies.threadId, {
      onEvent: event => this.#receive(event),
      onClosed: () => {
        this.#connection = undefined
        if (this.#run || this.#isStreaming) this.#endRun(streamClosedError())
      },
    })
    return { transport, subscribed: Promise.all(filters.map(filter => transport.subscribe(filter))) }
  }

  #disconnect() {
    this.#connection?.transport.close()
    this.#connection = undefined
    this.store.cancel()
  }

  async #runCommand(
    method: TransportMethod,
    params: object,
    { prepare, onAccepted }: { prepare?: () => Promise<void>; onAccepted?: () => void } = {},
  ): Promise<boolean> {
    this.#run?.onEnd()
    const run: LocalRun = { isAccepted: false, onEnd() {} }
    const ended = new Promise<void>(resolve => (run.onEnd = resolve))
    this.#run = run
    this.#error = undefined
    this.store.publishNow()
    try {
      const transport = await this.#connect()
      await transport.reconnect()
      if (this.#run === run) await prepare?.()
      if (this.#run !== run) return false
      // The worker replies to "input.respond" only after the resumed run has ended.
      if (method === 'input.respond') this.#accept(run)
      await transport.send(method, params)
      this.#accept(run)
      onAccepted?.()
    } catch (error) {
      if (this.#run === run) this.#endRun(error as Error)
      return false
    }
    await ended
    return true
  }

  #receive(event: ProtocolEvent) {
    const { namespace, data } = event.params
    if (event.method === 'lifecycle') {
      if (namespace.length === 0) this.#applyLifecycle(data as { event: string; error?: string })
      return
    }
    if (event.method === 'messages' || event.method === 'tools') this.#isStreaming = true
    this.#content.apply(event)
    this.store.publishSoon()
  }

  #applyLifecycle({ event, error }: { event: string; error?: string }) {
    const run = this.#run
    if (event === 'started') {
      if (run) this.#accept(run)
      this.#error = undefined
      this.store.publishSoon()
    } else if (!run || run.isAccepted) {
      this.#endRun(event === 'failed' ? new Error(error) : undefined)
      if (run) this.#dependencies.onCompleted()
    }
  }

  #accept(run: LocalRun) {
    run.isAccepted = true
    this.store.publishSoon()
  }

  #endRun(error?: Error) {
    this.#run?.onEnd()
    this.#run = undefined
    this.#isStreaming = false
    this.#endCount++
    this.#error = error ?? this.#error
    this.#content.endRun()
    this.store.publishNow()
  }

  #readState(): ThreadState {
    const { messages, tools, values = noValues, interrupts } = this.#isHydrated ? this.#content : noContent
    return {
      messages: messages.list,
      toolCalls: tools.toolCalls,
      subagents: tools.subagents,
      values,
      interrupts,
      interrupt: interrupts[0],
      isLoading: !!this.#run && interrupts.length === 0,
      isStreaming: this.#isHydrated && this.#isStreaming,
      isUnreadable: this.#isHydrated && !this.#content.values,
      isAwaitingReply: !this.#isHydrated || (!!this.#run && !this.#run.isAccepted),
      isThreadLoading: !this.#isHydrated,
      streamThreadId: this.#dependencies.threadId,
      error: this.#isHydrated ? this.#error : undefined,
    }
  }
}

/** Returns the ids of the user's message and of its answer. */
export const idsOfTurn = (humanMessageId: string, messages: ChatMessage[]) =>
  deletionRange(humanMessageId, messages).flatMap(({ id }) => id ?? [])

const noContent = new ThreadContent()
const noValues = {}
