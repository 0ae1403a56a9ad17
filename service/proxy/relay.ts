// Passes a model's reply on to the caller under a new id. The agent stores an answer by its id, and some
// servers use the same one for every reply.

import { randomUUID } from 'node:crypto'
import { BROKEN_OFF, FILTERED, FORBIDDEN_CONTENT } from '../../common/finish-reasons'
import { isSilence, MODEL_SILENT } from '../../common/model-silence'
import { parseJson } from '../../common/parse-json'
import { json, type Reply } from '../http/call'
import type { Completion } from '../providers/chat-completion'
import { LeakedCalls } from '../providers/leaked-calls'
import { ModelError, serverMessage } from '../providers/model-request'
import { ThinkingReader } from '../providers/thinking-reader'
import type { ToolCallIds } from './tool-call-ids'

interface Delta {
  role?: string | null
  content?: string | null
  reasoning_content?: string | null
  reasoning?: string | null
  tool_calls?: { id?: string | null; index?: number; function?: { name?: string | null } }[] | null
}

interface Chunk {
  /** An error comes as either of these. */
  error?: unknown
  message?: string
  /** A server that replies whole sends a message in place of the deltas. */
  choices?: { delta?: Delta; message?: Delta; finish_reason?: string | null }[]
}

/** Stands in for the last chunk of a server that names no reason for the end. */
const lastChunk = (): Chunk => ({ choices: [{ delta: {}, finish_reason: 'stop' }] })

const DONE = 'data: [DONE]\n\n'
const BROKEN_OFF_TEXT = '模型的回答中途断开了，请重试'
/** DeepSeek gives these reasons when its servers had to give up an answer. */
const GIVEN_UP = ['insufficient_system_resource', 'aborted']

/**
 * A busy server may send nothing but comments for ten minutes. The caller gives up after five without a reply, so this
 * one begins earlier, although an error can then no longer be told by its status.
 */
const LONGEST_SILENCE_MS = 4 * 60_000

const newReplyId = () => `chatcmpl-${randomUUID()}`
const event = (value: object) => `data: ${JSON.stringify(value)}\n\n`

const eventStream = (body: Reply['body']): Reply => ({
  status: 200,
  headers: { 'Content-Type': 'text/event-stream; charset=utf-8', 'Cache-Control': 'no-store' },
  body,
})

/** Sends a complete reply in the form that the caller asked for. */
export function relayWhole(completion: Completion, asStream: boolean): Reply {
  const id = newReplyId()
  if (!asStream) return json(200, { ...completion, id })
  const choices = completion.choices.map(({ message, ...choice }) => ({
    ...choice,
    delta: { ...message, tool_calls: message.tool_calls?.map((call, index) => ({ ...call, index })) },
  }))
  return eventStream(event({ ...completion, id, object: 'chat.completion.chunk', choices }) + DONE)
}

/** Throws a `ModelError` when the reply ends before it has begun, so that the caller can repeat the request. */
export async function relayStream(
  response: Response,
  key: string,
  callId: ToolCallIds,
  offersTools: boolean,
): Promise<Reply> {
  const events = relayEvents(response, key, callId, offersTools)
  const { value: opening = DONE } = await events.next()
  return eventStream(
    (async function* () {
      yield opening
      yield* events
    })(),
  )
}

async function* relayEvents(response: Response, key: string, callId: ToolCallIds, offersTools: boolean) {
  const id = newReplyId()
  let isFinished = false
  /** What has arrived before the first word, and undefined after that. */
  let opening: string | undefined = ''
  let failure = { code: 'LLM_UNREACHABLE', message: BROKEN_OFF_TEXT }
  const thinking = new ThinkingReader()
  const leaked = new LeakedCalls()
  const calls: { id?: string | null; index?: number }[] = []

  const ending = (finish_reason: string) =>
    event({ id, choices: [{ index: 0, delta: {}, finish_reason }] }) + DONE
  const onLost = (error: unknown) => {
    if (isSilence(error)) failure.message = MODEL_SILENT
  }
  const startedAt = performance.now()
  for await (const data of eventData(response, onLost)) {
    if (data.startsWith(':')) {
      if (opening !== undefined && performance.now() - startedAt < LONGEST_SILENCE_MS) continue
      yield `${opening ?? ''}${data}\n\n`
      opening = undefined
      continue
    }
    const isDone = data === '[DONE]'
    if (isDone && isFinished) break
    const chunk = isDone ? lastChunk() : (parseJson(data) as Chunk | undefined)
    if (!chunk || chunk.error || (chunk.message && !chunk.choices)) {
      const words = serverMessage(chunk, key)
      if (words && opening !== undefined) throw new ModelError('refused', words)
      if (words && FORBIDDEN_CONTENT.test(words)) {
        yield ending(FILTERED[0])
        return
      }
      failure = { code: 'LLM_FAILED', message: words ? `${BROKEN_OFF_TEXT}：${words}` : BROKEN_OFF_TEXT }
      isFinished = false
      break
    }
    const choice = chunk.choices?.[0]
    if (choice) choice.delta ??= choice.message ?? {}
    const { delta, finish_reason } = choice ?? {}
    if (GIVEN_UP.includes(finish_reason ?? '')) break
    if (finish_reason && FILTERED.includes(finish_reason) && opening !== undefined && !delta?.content)
      throw new ModelError('filtered', finish_reason)
    // Without a role the agent's client doesn't read the pieces as an assistant's and drops their tool calls.
    if (delta) {
      const isLast = Boolean(finish_reason)
      delta.role ||= 'assistant'
      Object.assign(delta, thinking.read(delta, isLast))
      delta.content = leaked.read(delta.content ?? '', isLast)
      if (isLast && !isFinished && leaked.isFound) {
        const found = offersTools ? leaked.parse() : []
        if (!found.length) break
        delta.tool_calls = [...(delta.tool_calls ?? []), ...found]
      }
    }
    for (const [position, call] of (delta?.tool_calls ?? []).entries()) {
      const { index } = call
      // Only the first piece of a call names the function.
      if (call.id || call.function?.name) call.id = callId(call.id ?? '', index ?? position)
      // The client joins the pieces by their index, which some servers leave out or repeat for every call.
      const place = calls.findLastIndex(known => (call.id ? known.id === call.id : known.index === index))
      call.index = place < 0 ? calls.push({ id: call.id, index }) - 1 : place
    }
    isFinished ||= Boolean(finish_reason)
    const text = event({ ...chunk, id })
    const hasWords = delta?.content || delta?.reasoning_content || delta?.tool_calls?.length
    if (opening === undefined) yield text
    else if (hasWords || isFinished) {
      yield opening + text
      opening = undefined
    } else opening += text
    if (isDone) break
  }

  if (!isFinished && opening !== undefined) throw new ModelError('unfinished', failure.message)
  if (!isFinished && calls.length) {
    // The agent asks for the calls again, so that a lost connection or a busy server doesn't end its work.
    yield ending(BROKEN_OFF)
    return
  }
  if (!isFinished) {
    // The reply ends in order, because a client whose connection breaks may drop this event unread.
    yield event({ id, error: failure })
    return
  }
  yield (opening ?? '') + DONE
}

/**
 * Yields the data and the comments of a stream of server-sent events, or a plain JSON reply that is declared as one. A
 * broken connection just ends them after `onLost`.
 */
async function* eventData({ body }: Response, onLost: (error: unknown) => void) {
  const decoder = new TextDecoder()
  let rest = ''
  const dataOf = (lines: string[]) =>
    lines.flatMap(line => /^(?:data:\s*|(?=[{:]))(.*\S)/.exec(line)?.[1] ?? [])
  try {
    for await (const bytes of body ?? []) {
      const lines = (rest + decoder.decode(bytes, { stream: true })).split('\n')
      rest = lines.pop()!
      yield* dataOf(lines)
    }
  } catch (error) {
    return onLost(error)
  }
  yield* dataOf([rest])
}
