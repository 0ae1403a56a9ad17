/*
 * Turns what happens during one agent run into usage events and sends them through `sendMessage`.
 * The start handlers store each model or tool call under its call id, and the matching end or
 * error handler takes it out again to report its duration and outcome. Chain starts keep the
 * current node and the step count, which the lifecycle and error reports of the session manager
 * include. Every event leaves through `#track`, which adds the ids of the run.
 */
import { BaseCallbackHandler } from '@langchain/core/callbacks/base'
import type { LLMResult } from '@langchain/core/outputs'
import type { SendMessage } from '../../common/agent/messages'
import type { TriggerSource } from '../../common/agent/protocol'
import { sliceText } from '../../common/slice-text'
import { fieldsOf } from '../../common/unknown-values'
import type { TrackingEvent } from '../../common/usage-events'
import { errorCategoryOf, failureReasonOf } from './run-error'

const AGENT_VERSION = '1.0.0'
const MAX_MESSAGE_LENGTH = 500

/**
 * The first match wins, so the order matters. A model whose class path matches nothing is reported
 * as `openai`.
 */
const PROVIDERS: [classPath: RegExp, provider: string][] = [
  [/openai/i, 'openai'],
  [/anthropic/i, 'anthropic'],
  [/google|gemini/i, 'google'],
  [/deepseek/i, 'deepseek'],
]

type Fields = Record<string, any>

interface Dependencies {
  sendMessage: SendMessage
  brandId: string
  threadId: string
  runId: string
  triggerSource: TriggerSource
}

interface ModelCall {
  startedAt: number
  /**
   * Measured from `startedAt`, not a clock time.
   */
  firstTokenMs?: number
  provider: string
  model?: string
}

const since = (start?: number) => (start === undefined ? 0 : Date.now() - start)

/** Sends the usage events of one run. The agent runtime calls the `handle` methods with its own id of each call. */
export class AgentTelemetryCallbackHandler extends BaseCallbackHandler {
  name = 'AgentTelemetryCallbackHandler'
  /**
   * LangChain then waits for each handler instead of running it in the background, so the counts
   * are up to date before the run goes on.
   */
  override awaitHandlers = true
  readonly #run: Dependencies
  /**
   * The session manager creates the handler before the run gets its turn, so durations include the
   * wait for earlier work on the thread.
   */
  readonly #startedAt = Date.now()
  /**
   * Keyed by call id because calls may overlap, as when tools run in parallel.
   */
  readonly #modelCalls = new Map<string, ModelCall>()
  readonly #toolCalls = new Map<string, { startedAt: number; name?: string }>()
  #currentNodeName = ''
  #stepsCount = 0

  constructor(run: Dependencies) {
    super()
    this.#run = run
  }

  reportLifecycle(action: 'start' | 'success' | 'cancel' | 'failure', error?: Error) {
    this.#track('agent_task_lifecycle', {
      agent_version: AGENT_VERSION,
      action,
      trigger_source: this.#run.triggerSource,
      thread_id: this.#run.threadId,
      ...(action !== 'start' && { duration_ms: since(this.#startedAt), steps_count: this.#stepsCount }),
      ...(error && { failure_reason: failureReasonOf(error) }),
    })
  }

  /**
   * A resumed run passes 0, which stays 0, since the default replaces only undefined.
   */
  reportError(error: Error, durationMs = since(this.#startedAt)) {
    this.#track('err_agent_runtime_error', {
      node_name: this.#currentNodeName,
      error_category: errorCategoryOf(error),
      error_message: sliceText(error.message, 0, MAX_MESSAGE_LENGTH),
      run_duration_ms: durationMs,
      step_count: this.#stepsCount,
    })
  }

  /**
   * Metadata is the sixth argument. Chain starts without a `langgraph_node` are ignored. A nested
   * chain that inherits this metadata counts as a further step.
   */
  override handleChainStart(...[, , , , , metadata]: unknown[]) {
    const node = fieldsOf(metadata).langgraph_node
    if (!node) return
    this.#currentNodeName = node
    this.#stepsCount++
  }

  /**
   * Chat models arrive here too, because LangChain falls back to this method when a handler has no
   * `handleChatModelStart`.
   */
  override handleLLMStart(model: Fields, _prompts: unknown, callId: string, ...[, extra, , metadata]: any[]) {
    this.#modelCalls.set(callId, {
      startedAt: Date.now(),
      provider: PROVIDERS.find(([classPath]) => classPath.test(String(model.id)))?.[1] ?? 'openai',
      model: metadata?.model_name ?? extra?.invocation_params?.model ?? model.kwargs?.model,
    })
  }

  override handleLLMNewToken(_token: string, _index: unknown, callId: string) {
    const call = this.#modelCalls.get(callId)
    if (call) call.firstTokenMs ??= since(call.startedAt)
  }

  /**
   * Providers name the token counts differently, so the first one that is neither missing nor 0 is
   * taken. Without usage data, both counts are 0.
   */
  override handleLLMEnd({ llmOutput, generations }: LLMResult, callId: string) {
    const usage = fieldsOf(llmOutput?.tokenUsage ?? llmOutput?.token_usage)
    const { additional_kwargs, response_metadata } = fieldsOf(fieldsOf(generations[0]?.[0]).message)
    const outcome = {
      status_code: 200,
      input_tokens: usage.promptTokens || usage.prompt_tokens || 0,
      output_tokens:
        usage.completionTokens || usage.completion_tokens || usage.outputTokens || usage.output_tokens || 0,
    }
    this.#reportModelCall(callId, outcome, additional_kwargs?.model_name ?? response_metadata?.model_name)
  }

  /**
   * An error without a status is reported as 500.
   */
  override handleLLMError(error: unknown, callId: string) {
    const { status = 500, message = '' } = fieldsOf(error)
    const error_message = sliceText(String(message), 0, MAX_MESSAGE_LENGTH)
    this.#reportModelCall(callId, { status_code: status, input_tokens: 0, output_tokens: 0, error_message })
  }

  override handleToolStart(tool: Fields, _input: string, callId: string, ...[, , , runName]: any[]) {
    // The tool's record only names its class, which all tools share.
    this.#toolCalls.set(callId, { startedAt: Date.now(), name: runName ?? tool.name ?? tool.id?.at(-1) })
  }

  override handleToolEnd(_output: unknown, callId: string) {
    this.#reportToolCall(callId, { status: 'success' })
  }

  override handleToolError(error: unknown, callId: string) {
    this.#reportToolCall(callId, { status: 'failure', error_type: fieldsOf(error).name || 'Error' })
  }

  /**
   * For a call that starts at 1000, gets tokens at 1300 and 1350 and ends at 3000, `ttft_ms` is
   * 300 and `total_duration_ms` 2000. If no token was recorded, both are the total. An unknown
   * call id still gives an event, with a duration of 0.
   */
  #reportModelCall(callId: string, outcome: Fields, modelInReply?: string) {
    const call = this.#modelCalls.get(callId)
    this.#modelCalls.delete(callId)
    const duration = since(call?.startedAt)
    this.#track('agent_llm_call', {
      agent_version: AGENT_VERSION,
      provider: call?.provider ?? 'openai',
      model_name: call?.model ?? modelInReply ?? 'unknown',
      ttft_ms: call?.firstTokenMs || duration,
      total_duration_ms: duration,
      ...outcome,
    })
  }

  #reportToolCall(callId: string, outcome: Fields) {
    const call = this.#toolCalls.get(callId)
    // Without this, finished calls would pile up for as long as the handler lives.
    this.#toolCalls.delete(callId)
    this.#track('agent_tool_use', {
      agent_version: AGENT_VERSION,
      tool_name: call?.name ?? 'unknown_tool',
      duration_ms: since(call?.startedAt),
      thread_id: this.#run.threadId,
      ...outcome,
    })
  }

  #track(eventName: TrackingEvent, own: Fields) {
    const { sendMessage, brandId, runId } = this.#run
    // `own` comes last, so a field of the event replaces a shared one of the same name.
    const properties = { agent_id: `velmora-agent-${brandId}`, task_id: runId, brand_id: brandId, ...own }
    sendMessage({ type: 'AppEvent', event: { type: 'TrackingTelemetry', eventName, properties } })
  }
}
