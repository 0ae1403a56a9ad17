import type { ProtocolEvent, StateSnapshot } from '../../../common/agent/protocol'
import { STOPPED } from '../../../common/finish-reasons'
import { asList, asText, isRecord } from '../../../common/unknown-values'
import type { ChatMessage } from '../message'
import { messageTimeCache } from '../message-time-cache'
import { MessageLog } from './message-log'
import { extendMessage, type MessageEvent, startMessage } from './streamed-message'
import type { Interrupt } from './thread-state'
import { ToolActivity, type ToolEvent } from './tool-activity'

/** Builds a thread's messages, tool activity and interrupts from its saved state and its events. */
export class ThreadContent {
  readonly messages = new MessageLog()
  readonly tools = new ToolActivity()
  /** Undefined until the saved state or an event has brought them. */
  values?: Record<string, unknown>
  interrupts: Interrupt[] = []
  /** Only a message's first event names it; the later ones belong to it by namespace and node. */
  readonly #streaming = new Map<string, ChatMessage>()

  /** Applies the saved state, unless newer events have already arrived. */
  hydrate({ values, tasks }: StateSnapshot) {
    if (!this.values) this.setValues(values)
    for (const task of asList(tasks).filter(isRecord))
      for (const { id, value } of asList(task.interrupts).filter(isRecord))
        this.#addInterrupt({ id: asText(id), value, namespace: [] })
  }

  setValues(values: unknown) {
    if (!isRecord(values)) return
    this.messages.setSaved(asList(values.messages) as ChatMessage[])
    this.values = { ...values, messages: this.messages.list }
  }

  apply({ method, params }: ProtocolEvent) {
    const { namespace, data } = params
    if (!isRecord(data)) return
    if (method === 'values' && namespace.length === 0) this.setValues(data)
    else if (method === 'messages') this.#applyMessageEvent(params)
    else if (method === 'tools') this.tools.apply(params.data as ToolEvent, namespace)
    else if (method === 'input.requested')
      this.#addInterrupt({ id: asText(data.interrupt_id), value: data.payload, namespace })
  }

  /** Marks the answers that are being written. */
  stopAnswers() {
    for (const message of this.#streaming.values())
      if (message.type === 'ai' && this.messages.list.includes(message))
        this.messages.put({ ...message, finish_reason: STOPPED })
  }

  endRun() {
    this.#streaming.clear()
    this.tools.endRun()
  }

  #applyMessageEvent({ namespace, node = '', timestamp, data }: ProtocolEvent['params']) {
    const event = data as MessageEvent
    const key = `${namespace.join('/')}::${node}`
    const current = this.#streaming.get(key)
    if (event.event === 'message-finish') return void this.#streaming.delete(key)
    const message =
      event.event === 'message-start'
        ? startMessage(event, timestamp)
        : current && extendMessage(current, event)
    if (!message || message === current) return
    this.#streaming.set(key, message)

    const isInsideTool = namespace[0]?.startsWith('tools:')
    if (!isInsideTool || (message.type === 'tool' && namespace.length === 1)) {
      if (event.event === 'message-start') messageTimeCache.set(event.id, timestamp)
      this.messages.put(message)
    } else if (message.type === 'ai') this.tools.showSubagentMessage(namespace, message)
  }

  #addInterrupt(interrupt: Interrupt) {
    if (!this.interrupts.some(({ id }) => id === interrupt.id))
      this.interrupts = [...this.interrupts, interrupt]
  }
}
