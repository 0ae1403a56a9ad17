import { asText, isRecord } from '../../../common/unknown-values'
import type { ChatMessage } from '../message'
import type { SubagentEntry, ToolCallRecord } from './thread-state'

/** The data of a "tools" event. */
export interface ToolEvent {
  event: string
  tool_call_id?: string
  tool_name?: string
  input?: unknown
  output?: unknown
  /** Why the call failed. */
  message?: string
}

/** The tool calls and sub-agents of a thread's runs, as the stream reports them. */
export class ToolActivity {
  toolCalls: ToolCallRecord[] = []
  subagents: ReadonlyMap<string, SubagentEntry> = new Map()
  /** The "task" call to which the first segment of a namespace belongs. */
  readonly #taskIds = new Map<string, string>()

  apply({ event, tool_call_id: id, tool_name, input, output, message }: ToolEvent, namespace: string[]) {
    // Deeper namespaces hold a sub-agent's own calls.
    if (!id || namespace.length > 1) return
    if (event === 'tool-started') {
      const args = parseArguments(input)
      this.toolCalls = [...this.toolCalls.filter(call => call.id !== id), { id, status: 'running', args }]
      if (tool_name !== 'task') return
      this.#taskIds.set(namespace[0], id)
      this.subagents = new Map(this.subagents).set(id, {
        status: 'running',
        name: asText(args.subagent_type) || undefined,
        taskInput: asText(args.description),
      })
    } else if (event === 'tool-finished') {
      this.#finish(id, isRecord(output) && output.status === 'error' ? 'error' : 'finished')
      this.#updateSubagent(id, { status: 'complete', output })
    } else if (event === 'tool-error') {
      this.#finish(id, 'error')
      this.#updateSubagent(id, { status: 'error', error: message })
    }
  }

  /** Shows the message that a running sub-agent is writing as its output. */
  showSubagentMessage(namespace: string[], { content, additional_kwargs }: ChatMessage) {
    const id = this.#taskIds.get(namespace[0])
    const reasoning = additional_kwargs?.reasoning_content
    if (!id || this.subagents.get(id)?.status !== 'running' || !(content || reasoning)) return
    this.#updateSubagent(id, {
      output: [
        { type: 'reasoning', reasoning },
        { type: 'text', text: content },
      ],
    })
  }

  /** Forgets what was still running when the run ended, because no event will report its end. */
  endRun() {
    this.toolCalls = this.toolCalls.filter(call => call.status !== 'running')
    this.subagents = new Map([...this.subagents].filter(([, entry]) => entry.status !== 'running'))
    this.#taskIds.clear()
  }

  #finish(id: string, status: ToolCallRecord['status']) {
    this.toolCalls = [...this.toolCalls.filter(call => call.id !== id), { id, status }]
  }

  #updateSubagent(id: string, changes: Partial<SubagentEntry>) {
    const entry = this.subagents.get(id)
    if (entry) this.subagents = new Map(this.subagents).set(id, { ...entry, ...changes })
  }
}

/** Returns tool arguments as a record. They may come as JSON text; unreadable ones count as none. */
export function parseArguments(input: unknown): Record<string, unknown> {
  try {
    const args: unknown = typeof input === 'string' ? JSON.parse(input) : input
    return isRecord(args) ? args : {}
  } catch {
    return {}
  }
}
