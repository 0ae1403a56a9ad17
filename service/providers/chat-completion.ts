import { z } from 'zod'
import { type Endpoint, postAndRead } from './model-request'
import type { Sender } from './request-queue'
import { ThinkingReader } from './thinking-reader'

export const toolCallSchema = z.looseObject({
  /** Empty when the server gave none. */
  id: z
    .string()
    .nullish()
    .transform(id => id ?? ''),
  function: z.looseObject({ name: z.string(), arguments: z.string() }),
})

const messageSchema = z
  .looseObject({
    content: z.string().nullish(),
    reasoning_content: z.string().nullish(),
    reasoning: z.string().nullish(),
    tool_calls: z.array(toolCallSchema).nullish(),
  })
  .transform((message): typeof message => ({ ...message, ...new ThinkingReader().read(message, true) }))

const choiceSchema = z.looseObject({
  message: messageSchema,
  finish_reason: z.string().nullish(),
})

export const completionSchema = z.looseObject({ choices: z.array(choiceSchema).min(1) })
export type Completion = z.infer<typeof completionSchema>

export const chatAddress = ({ url }: Endpoint) => `${url}/chat/completions`

/** Sends one request to an OpenAI-compatible interface and reads the whole reply. */
export const complete = (endpoint: Endpoint, messages: object[], sender: Sender): Promise<Completion> =>
  postAndRead(
    {
      address: chatAddress(endpoint),
      key: endpoint.key,
      body: { ...endpoint.options, model: endpoint.model, messages, stream: false },
      sender,
    },
    completionSchema,
  )
