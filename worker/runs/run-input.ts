import { randomUUID } from 'node:crypto'
import { fieldsOf, isRecord } from '../../common/unknown-values'
import { buildBrandContextPrompt } from '../agent/brand-context'
import { buildScheduledRunPrompt } from '../agent/scheduled-run'

export interface RunInput {
  messages: { id: string; [field: string]: unknown }[]
}

const toHumanMessage = (value: unknown) => ({
  type: 'human',
  content: isRecord(value) ? JSON.stringify(value) : String(value ?? ''),
})

/**
 * Returns the input as a list of messages that begins with the brand context. Every message has an id. `scheduledTask`
 * is the name of the task that has started the run, if one has.
 */
export function prepareRunInput(input: unknown, brandId: string, scheduledTask?: string): RunInput {
  const fields = Array.isArray(input) ? {} : fieldsOf(input)
  const own: unknown[] = Array.isArray(fields.messages)
    ? fields.messages
    : [toHumanMessage(fields.messages ?? input)]
  const context = [buildBrandContextPrompt(brandId)]
  if (scheduledTask !== undefined) context.push(buildScheduledRunPrompt(scheduledTask))
  const messages = [{ type: 'system', content: context.join('\n\n') }, ...own]
    .map((message): Record<string, unknown> => (isRecord(message) ? message : toHumanMessage(message)))
    .map(message => ({ ...message, id: (typeof message.id === 'string' && message.id) || randomUUID() }))
  return { ...fields, messages }
}
