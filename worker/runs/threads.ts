import { randomUUID } from 'node:crypto'
import { AIMessage, type BaseMessage, RemoveMessage, ToolMessage } from '@langchain/core/messages'
import type { StateSnapshot as GraphState } from '@langchain/langgraph'
import type { StateSnapshot } from '../../common/agent/protocol'
import { BROKEN_OFF, STOPPED } from '../../common/finish-reasons'
import { fieldsOf } from '../../common/unknown-values'
import type { AgentGraph } from '../agent/create-agent'
import { log } from '../log'
import type { PendingInterrupt } from '../streams/run-output'
import type { StreamedMessage } from '../streams/streamed-messages'
import { toWire } from '../streams/to-wire'
import { encodeStructuredError, isSignInMissing } from './run-error'
import type { RunInput } from './run-input'

const MODEL_NODE = 'model_request'

const configOf = (threadId: string) => ({ configurable: { thread_id: threadId } })

const answeredCallIds = (messages: BaseMessage[]) =>
  new Set(messages.filter(ToolMessage.isInstance).map(message => message.tool_call_id))

/** Returns the model's messages that called tools and got no result at all. */
function findOrphans(messages: BaseMessage[]): AIMessage[] {
  const answered = answeredCallIds(messages)
  return messages.filter(AIMessage.isInstance).filter(message => {
    if (!message.id) return false
    const { tool_calls = [], invalid_tool_calls = [] } = message
    const calls = [...tool_calls, ...invalid_tool_calls]
    return calls.length > 0 && !calls.some(call => answered.has(call.id ?? ''))
  })
}

/** Leaves what the user has read of a message whose tool calls got no result. Without text, nothing remains. */
function withoutCalls({ id, content, text, additional_kwargs }: AIMessage): BaseMessage {
  if (!text) return new RemoveMessage({ id: id! })
  const { tool_calls: _, ...kwargs } = additional_kwargs
  const response_metadata = { finish_reason: STOPPED }
  return new AIMessage({ id, content, additional_kwargs: kwargs, response_metadata })
}

/** Returns the streamed messages of an unfinished run that belong in the thread and are not there yet. */
function selectPartialMessages(streamed: StreamedMessage[], stored: BaseMessage[]): BaseMessage[] {
  const storedIds = new Set(stored.map(message => message.id))
  const answered = answeredCallIds(stored)
  // A longer namespace is a sub-agent's, whose messages are not part of the conversation.
  const own = streamed.filter(({ id, namespace }) => namespace.length <= 1 && !storedIds.has(id))
  return own.flatMap((message): BaseMessage[] => {
    const { id, role, name, toolCallId, toolCallCount, timestamp, pieces, hasThought } = message
    const content = pieces.text.join('')
    const reasoning_content = hasThought ? pieces.reasoning.join('') : undefined
    if (toolCallId && !answered.has(toolCallId))
      return [new ToolMessage({ id, content, name, tool_call_id: toolCallId })]
    // Tool calls that are not stored yet have never run, and their arguments may be cut off. Only the text is kept.
    if (role !== 'assistant' || !(content || (reasoning_content && toolCallCount === 0))) return []
    return [new AIMessage({ id, content, additional_kwargs: { timestamp, reasoning_content } })]
  })
}

function withStoppedAnswer(partial: BaseMessage[]): BaseMessage[] {
  const answer = partial.find(AIMessage.isInstance)
  if (answer) answer.response_metadata = { finish_reason: STOPPED }
  return partial
}

/**
 * Marks the answer that a failure has cut short, and keeps the reason with it. Where there was none yet, an empty one
 * tells of the failure. An expired sign-in is no reason any more when the user reads the conversation again.
 */
function withBrokenAnswer(partial: BaseMessage[], error: Error): BaseMessage[] {
  const answer =
    partial.find(AIMessage.isInstance) ??
    new AIMessage({ id: randomUUID(), content: '', additional_kwargs: { timestamp: Date.now() } })
  answer.response_metadata = {
    finish_reason: BROKEN_OFF,
    ...(!isSignInMissing(error) && { failure: encodeStructuredError(error) }),
  }
  return [...partial.filter(message => message !== answer), answer]
}

export const pendingInterruptsOf = ({ tasks }: GraphState): PendingInterrupt[] =>
  tasks.flatMap((task, taskPosition) =>
    task.interrupts.map((interrupt, position) => ({
      id: interrupt.id ?? `${task.id || `task-${taskPosition}`}:${position}`,
      value: interrupt.value,
      ns: fieldsOf(interrupt).ns,
    })),
  )

/** Reads and changes the stored conversations. Callers make sure that no run is writing the same thread. */
export class Threads {
  readonly #agent: AgentGraph
  /** Messages that could not be stored, as on a full disk. */
  readonly #unsaved = new Map<string, object[]>()

  constructor(agent: AgentGraph) {
    this.#agent = agent
  }

  read(threadId: string): Promise<GraphState> {
    return this.#agent.getState(configOf(threadId))
  }

  async messages(threadId: string): Promise<BaseMessage[]> {
    return (await this.read(threadId)).values.messages ?? []
  }

  async snapshot(threadId: string): Promise<StateSnapshot> {
    const { values = {}, config, next = [], tasks = [], metadata = null } = await this.read(threadId)
    const checkpoint = config.configurable?.checkpoint_id ? config.configurable : null
    return toWire({ values, checkpoint, next, tasks, metadata }) as StateSnapshot
  }

  /** Returns the thread's states, newest first. */
  async history(threadId: string, limit?: number): Promise<unknown[]> {
    const states = []
    for await (const state of this.#agent.getStateHistory(configOf(threadId), { limit }))
      states.push(toWire(state))
    return states
  }

  async update(threadId: string, values: unknown, asNode?: string) {
    await this.#agent.updateState(configOf(threadId), values, asNode)
  }

  /**
   * Model servers refuse a history with unanswered tool calls, which a stop or a crash leaves behind. The results of
   * calls that had finished by then are kept, which the next run would otherwise drop with the unfinished step.
   */
  async removeOrphanToolCalls(threadId: string) {
    try {
      const { values, next } = await this.read(threadId)
      const orphans = findOrphans(values.messages ?? [])
      if (orphans.length === 0 && next.length === 0) return
      await this.update(threadId, { messages: orphans.map(withoutCalls) }, MODEL_NODE)
      log.debug(`[Threads] Removed the unanswered tool calls of ${orphans.length} messages`)
    } catch (error) {
      log.warn('[Threads] Removing unanswered tool calls failed:', error)
    }
  }

  /**
   * Saves what a stopped or failed run has not stored itself: the answer so far, and the prompt if the run ended that
   * early. Returns the thread's values, or undefined if that failed.
   */
  async commitUnfinishedRun(threadId: string, input: RunInput, streamed: StreamedMessage[], error?: Error) {
    try {
      const stored = await this.messages(threadId)
      const prompt = input.messages.filter(({ id }) => !stored.some(message => message.id === id))
      const partial = selectPartialMessages(streamed, stored)
      const messages = [...prompt, ...(error ? withBrokenAnswer(partial, error) : withStoppedAnswer(partial))]
      this.#unsaved.set(threadId, [...(this.#unsaved.get(threadId) ?? []), ...messages])
      await this.saveRemaining(threadId)
      return (await this.read(threadId)).values
    } catch (error) {
      log.error('[Threads] Saving the messages of an unfinished run failed:', error)
    }
  }

  hasUnsaved(threadId: string) {
    return this.#unsaved.has(threadId)
  }

  dropUnsaved(threadId: string) {
    this.#unsaved.delete(threadId)
  }

  /** Stores what an earlier run could not. Called before the thread's next run, which would otherwise lack it. */
  async saveRemaining(threadId: string) {
    const messages = this.#unsaved.get(threadId) ?? []
    if (messages.length > 0) await this.update(threadId, { messages }, MODEL_NODE)
    this.#unsaved.delete(threadId)
    log.debug(`[Threads] Saved ${messages.length} messages of an unfinished run`)
  }
}
