// A scripted OpenAI-compatible chat model on a loopback port, for tests, benchmarks and trying things by hand.

import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json as readJson } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  isThinking,
  type ModelDemands,
  type ModelRequestBody,
  reasoningFault,
  strictRefusal,
} from './testing-model-rules'

/** One reply of the model. A plain string is short for `{ text }`. */
export type Turn = string | ScriptedReply

export interface ScriptedReply {
  /** Each element of a list is streamed as one piece. */
  text?: string | string[]
  /** Left out while a request has switched thinking off. */
  reasoning?: string | string[]
  /** The arguments are streamed in two pieces. A string is sent as it stands, so it can be invalid JSON. */
  toolCalls?: { name: string; args?: object | string; id?: string }[]
  /** Streams the arguments in pieces of this length instead. */
  argumentPieceLength?: number
  /** The pause between two pieces. */
  pauseMs?: number
  /** Sends the pieces, then keeps the reply open until this settles or the caller hangs up. */
  holdUntil?: Promise<unknown>
  /** Sends the pieces, then drops the connection instead of finishing. */
  breakOff?: boolean
  /** Sends the pieces, then this error instead of finishing. */
  lateError?: { code: string; message: string }
  id?: string
  finishReason?: string
  /** Refuses with this status (such as 401 or 429) and the following fields. */
  status?: number
  code?: string
  message?: string
  headers?: Record<string, string>
}

export interface ModelRequest {
  headers: IncomingHttpHeaders
  body: ModelRequestBody
  /** Why a strict server refuses this request, if it does. */
  refusal?: string
  /** Resolves when the reply has ended or the caller has hung up. */
  closed: Promise<unknown>
}

/** The turns in order, or a function that decides on each request. */
export type Script = Turn[] | ((request: ModelRequest) => Turn | Promise<Turn>)

export interface ScriptedModelOptions extends ModelDemands {
  /**
   * Stands in for the service's proxy instead of a provider behind it: accepts any token and every request that the
   * proxy could make acceptable, and refuses in the service's form {code, message, detail}.
   */
  asProxy?: boolean
  /** The status of the strict server's refusals. Some servers use 422 instead of 400. */
  refusalStatus?: number
  /** The reply to requests that offer no tools, such as titles. They then don't use up the script. */
  withoutTools?: Turn
}

export type ScriptedModel = Awaited<ReturnType<typeof startScriptedModel>>

const KEY = 'sk-scripted-model-key'
const USAGE = { prompt_tokens: 12, completion_tokens: 8, total_tokens: 20 }

export async function startScriptedModel(script: Script = [], options: ScriptedModelOptions = {}) {
  const turns = Array.isArray(script) ? [...script] : []
  const requests: ModelRequest[] = []

  const nextTurn = async (request: ModelRequest): Promise<Turn> => {
    const { authorization } = request.headers
    if (!options.asProxy && authorization !== `Bearer ${KEY}`)
      return { status: 401, message: `Incorrect API key: ${authorization}` }
    if (request.refusal) return { status: options.refusalStatus ?? 400, message: request.refusal }
    if (options.withoutTools !== undefined && !request.body.tools?.length) return options.withoutTools
    const turn = turns.shift()
    if (turn !== undefined) return turn
    return Array.isArray(script) ? { status: 400, message: 'The script has no turn left' } : script(request)
  }

  const server = createServer(async (incoming, response) => {
    if (!incoming.url?.endsWith('/chat/completions')) return void response.writeHead(404).end()
    try {
      const closed = new Promise(resolve => response.once('close', resolve))
      const body = (await readJson(incoming)) as ModelRequestBody
      const refusal = (options.asProxy ? reasoningFault : strictRefusal)(body, options)
      const request = { headers: incoming.headers, body, refusal, closed }
      requests.push(request)
      const turn = await nextTurn(request)
      const reply: ScriptedReply = typeof turn === 'string' ? { text: turn } : { ...turn }
      reply.reasoning = isThinking(body, options) ? (reply.reasoning ?? '') : undefined
      if (reply.status) refuse(response, reply, options)
      else await (body.stream ? sendPieces : sendWhole)(response, reply, request, options)
    } catch (error) {
      console.error('The scripted model failed:', error)
      response.destroy()
    }
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`

  return {
    /** The base address, for `AGENT_URL` or, with `asProxy`, for `PROXY_URL`. */
    url,
    /** The service's settings that make this the agent's model. */
    settings: settingsOf(url, options),
    requests,
    /** Appends turns to the script. They come before a script function is asked. */
    add: (...more: Turn[]) => void turns.push(...more),
    async stop() {
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }
}

function settingsOf(url: string, { provider }: ScriptedModelOptions): Record<string, string> {
  const name = provider?.toUpperCase()
  if (name) return { [`${name}_URL`]: url, [`${name}_KEY`]: KEY }
  return { AGENT_URL: url, AGENT_MODEL: 'scripted', AGENT_KEY: KEY }
}

function refuse(response: ServerResponse, reply: ScriptedReply, { asProxy }: ScriptedModelOptions) {
  const { status = 500, code = 'scripted', message = `Scripted status ${status}`, headers } = reply
  response.writeHead(status, { 'Content-Type': 'application/json', ...headers })
  response.end(JSON.stringify(asProxy ? { code, message, detail: message } : { error: { code, message } }))
}

const listOf = (pieces: string | string[] = []) => [pieces].flat()

const piecesOf = (text: string, length = Math.ceil(text.length / 2)) =>
  Array.from({ length: Math.ceil(text.length / length) }, (_, at) =>
    text.slice(at * length, (at + 1) * length),
  )

const toolCallsOf = ({ toolCalls = [] }: ScriptedReply) =>
  toolCalls.map(({ name, args = {}, id = `call_${randomUUID()}` }) => ({
    id,
    type: 'function',
    function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args) },
  }))

const finishReasonOf = ({ finishReason, toolCalls }: ScriptedReply) =>
  finishReason ?? (toolCalls?.length ? 'tool_calls' : 'stop')

const envelopeOf = ({ id = `chatcmpl-${randomUUID()}` }: ScriptedReply, { body }: ModelRequest) => ({
  id,
  created: Math.floor(Date.now() / 1000),
  model: body.model,
})

/** Flushes what was written before it drops the connection. */
const breakOff = (response: ServerResponse, lastText: string) =>
  void response.write(lastText, () => response.destroy())

async function sendWhole(response: ServerResponse, reply: ScriptedReply, request: ModelRequest) {
  const calls = toolCallsOf(reply)
  const message = {
    role: 'assistant',
    content: listOf(reply.text).join(''),
    reasoning_content: reply.reasoning === undefined ? undefined : listOf(reply.reasoning).join(''),
    tool_calls: calls.length ? calls : undefined,
  }
  const text = JSON.stringify({
    ...envelopeOf(reply, request),
    object: 'chat.completion',
    choices: [{ index: 0, message, finish_reason: finishReasonOf(reply) }],
    usage: USAGE,
  })
  await Promise.race([reply.holdUntil, request.closed])
  response.writeHead(200, { 'Content-Type': 'application/json' })
  if (reply.breakOff) breakOff(response, text.slice(0, text.length / 2))
  else response.end(text)
}

async function sendPieces(
  response: ServerResponse,
  reply: ScriptedReply,
  request: ModelRequest,
  { asProxy }: ScriptedModelOptions,
) {
  const envelope = { ...envelopeOf(reply, request), object: 'chat.completion.chunk' }
  const send = (fields: object) => response.write(`data: ${JSON.stringify({ ...envelope, ...fields })}\n\n`)
  const sendDelta = (delta: object, finish_reason: string | null = null) =>
    send({ choices: [{ index: 0, delta, finish_reason }] })
  // A thinking model also sends the field that a piece leaves out.
  const absent = asProxy || reply.reasoning === undefined ? undefined : null
  const deltas = [
    ...listOf(reply.reasoning).map(reasoning_content => ({ content: absent, reasoning_content })),
    ...listOf(reply.text).map(content => ({ content, reasoning_content: absent })),
    ...toolCallsOf(reply).flatMap(({ function: { name, arguments: args }, ...call }, index) => [
      { tool_calls: [{ index, ...call, function: { name, arguments: '' } }] },
      ...piecesOf(args, reply.argumentPieceLength).map(piece => ({
        tool_calls: [{ index, function: { arguments: piece } }],
      })),
    ]),
  ]

  response.writeHead(200, { 'Content-Type': 'text/event-stream' })
  sendDelta({ role: 'assistant', content: '' })
  for (const [index, delta] of deltas.entries()) {
    if (index && reply.pauseMs) await sleep(reply.pauseMs)
    if (response.destroyed) return
    sendDelta(delta)
  }
  await Promise.race([reply.holdUntil, request.closed])
  if (reply.breakOff) return breakOff(response, '\n')
  if (reply.lateError) return void response.end(`data: ${JSON.stringify({ error: reply.lateError })}\n\n`)
  sendDelta({}, finishReasonOf(reply))
  send({ choices: [], usage: USAGE })
  response.end('data: [DONE]\n\n')
}
