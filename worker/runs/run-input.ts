import { randomUUID } from 'node:crypto'
import { AIMessage, type BaseMessage, SystemMessage } from '@langchain/core/messages'
import { INCOMPLETE } from '../../common/finish-reasons'
import { asText, fieldsOf, isRecord } from '../../common/unknown-values'
import { buildBrandContextPrompt } from '../agent/brand-context'
import { buildRepeatedRunPrompt, buildScheduledRunPrompt, type ScheduledTask } from '../agent/scheduled-run'

export interface RunInput {
  messages: { id: string; [field: string]: unknown }[]
}

const toHumanMessage = (value: unknown) => ({
  type: 'human',
  content: isRecord(value) ? JSON.stringify(value) : String(value ?? ''),
})

/**
 * Returns the input as a list of messages that begins with the brand context. Every message has an id. `taskName` is
 * the name of the scheduled task that has started the run, if one has, and `earlier` holds the thread's messages.
 */
export function prepareRunInput(
  input: unknown,
  brandId: string,
  taskName?: string,
  earlier: BaseMessage[] = [],
): RunInput {
  const fields = Array.isArray(input) ? {} : fieldsOf(input)
  const own: unknown[] = Array.isArray(fields.messages)
    ? fields.messages
    : [toHumanMessage(fields.messages ?? input)]
  const prompt = asText(fieldsOf(own.at(-1)).content)
  const context = [buildBrandContextPrompt(brandId)]
  const scheduled_task = taskName === undefined ? findOpenTask(earlier, prompt) : { name: taskName, prompt }
  if (scheduled_task)
    context.push((taskName === undefined ? buildRepeatedRunPrompt : buildScheduledRunPrompt)(scheduled_task))
  const system = { type: 'system', content: context.join('\n\n'), additional_kwargs: { scheduled_task } }
  const messages = [system, ...own]
    .map((message): Record<string, unknown> => (isRecord(message) ? message : toHumanMessage(message)))
    .map(message => ({ ...message, id: (typeof message.id === 'string' && message.id) || randomUUID() }))
  return { ...fields, messages }
}

/** Returns the scheduled task that the last run has not completed, or whose prompt the user sends again. */
function findOpenTask(messages: BaseMessage[], prompt: string) {
  const taskOf = (message?: BaseMessage) =>
    message?.additional_kwargs.scheduled_task as ScheduledTask | undefined
  const lastRun = messages.slice(messages.findLastIndex(SystemMessage.isInstance))
  const openTask = hasCompleted(lastRun) ? undefined : taskOf(lastRun[0])
  return openTask ?? messages.map(taskOf).find(task => task?.prompt === prompt)
}

/** Reads this from the messages, because an application that was killed has left no other trace. */
function hasCompleted(run: BaseMessage[]) {
  const answers = run.filter(AIMessage.isInstance)
  const last = run.at(-1)
  return (
    AIMessage.isInstance(last) &&
    !last.tool_calls?.length &&
    !INCOMPLETE.includes(String(last.response_metadata.finish_reason)) &&
    answers.some(({ text }) => text.trim())
  )
}
