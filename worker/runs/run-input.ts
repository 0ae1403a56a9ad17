import { randomUUID } from 'node:crypto'
import { fieldsOf, isRecord } from '../../common/unknown-values'
import { buildBrandContextPrompt } from '../agent/brand-context'

export interface RunInput {
  messages: { id: string; [field: string]: unknown }[]
}

const toHumanMessage = (value: unknown) => ({
  type: 'human',
  content: isRecord(value) ? JSON.stringify(value) : String(value ?? ''),
})

/** Returns the input as a list of messages that begins with the brand context. Every message has an id. */
export function prepareRunInput(input: unknown, brandId: string): RunInput {
  const fields = Array.isArray(input) ? {} : fieldsOf(input)
  const own: unknown[] = Array.isArray(fields.messages)
    ? fields.messages
    : [toHumanMessage(fields.messages ?? input)]
  const messages = [{ type: 'system', content: buildBrandContextPrompt(brandId) }, ...own]
    .map((message): Record<string, unknown> => (isRecord(message) ? message : toHumanMessage(message)))
    .map(message => ({ ...message, id: (typeof message.id === 'string' && message.id) || randomUUID() }))
  return { ...fields, messages }
}
