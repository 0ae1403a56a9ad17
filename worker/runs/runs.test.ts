/*
 * Checks how failures are classified and encoded, how run input becomes messages, and how an
 * interrupted run is resumed. The tables call the helpers directly. The last test puts a
 * SessionManager, Threads and a checkpointer around a one-node graph and follows the chunks sent
 * from the start through the interrupt to completion.
 */
import { interrupt, MessagesAnnotation, START, StateGraph } from '@langchain/langgraph'
import { expect, onTestFinished, test } from 'vitest'
import type { AgentGraph } from '../agent/create-agent'
import { initializePersistence } from '../persistence/persistence'
import { TransportStreams } from '../streams/transport-streams'
import { ALL_CHANNELS } from '../testing'
import { encodeStructuredError, errorCategoryOf, failureReasonOf, isAuthErrorLike } from './run-error'
import { prepareRunInput } from './run-input'
import { SessionManager } from './session-manager'
import { Threads } from './threads'

const error = (message: string, fields?: object) => Object.assign(new Error(message), fields)
const buried = (depth: number, cause: Error): Error =>
  depth ? error('', { cause: buried(depth - 1, cause) }) : cause
const refusal = error('', { name: 'AuthenticationError' })

// A status on the error outweighs its text, so a message about 401 with status 500 does not count.
// The last two rows fix how deep causes are searched: a refusal behind five wrappers is found,
// behind six it is not.
test.each<[Error, boolean]>([
  [error('401 status code', { status: 500 }), false],
  [error('401  STATUS  code'), true],
  [error('', { cause: { status: 401 } }), true],
  [buried(5, refusal), true],
  [buried(6, refusal), false],
])('error %# is an authentication failure or not', (failure, expected) => {
  expect(isAuthErrorLike(failure)).toBe(expected)
})

test.each([
  [error('Database timeout'), 'timeout', 'timeout'],
  [error('stream closed'), 'tool_error', 'stream_error'],
  [refusal, 'token_limit', 'llm_auth'],
])('%s is classified as %s and %s', (failure, reason, category) => {
  expect([failureReasonOf(failure), errorCategoryOf(failure)]).toEqual([reason, category])
})

// Code and detail may come from a nested cause. A detail, even null, switches to the V2 prefix and
// adds a URI-encoded JSON field. The message stays last and unescaped, so `a::b` keeps its colons.
test.each([
  [new TypeError('x is not a function'), 'AGENT_RUNTIME::TypeError::::x is not a function'],
  [buried(3, error('', { code: 'deep' })), 'AGENT_RUNTIME::Error::deep::'],
  [
    error('a::b', { code: 'timeout', cause: error('', { detail: { retry: 1 } }) }),
    'AGENT_RUNTIME_V2::Error::timeout::%7B%22retry%22%3A1%7D::a::b',
  ],
  [error('m', { error: { detail: null } }), 'AGENT_RUNTIME_V2::Error::::null::m'],
])('%s is encoded as %s', (failure, encoded) => {
  expect(encodeStructuredError(failure)).toBe(encoded)
})

test.each<[unknown, object]>([
  ['你好', { type: 'human', content: '你好' }],
  [null, { type: 'human', content: '' }],
  [{ other: 1 }, { type: 'human', content: '{"other":1}' }],
  [{ messages: [{ role: 'user', id: 'own' }] }, { role: 'user', id: 'own' }],
  [{ messages: [{ role: 'user', id: '' }] }, { role: 'user' }],
])('the input %j follows the brand context as %j', (input, message) => {
  // Matches any id that is not empty. A row's own id overrides it in the spread below, so `own`
  // must survive, while an empty id must be replaced.
  const id = expect.stringMatching(/./)
  expect(prepareRunInput(input, 'b1').messages).toMatchObject([
    { type: 'system', id },
    { id, ...message },
  ])
})

// The brand agent itself interrupts no tool at present, so a small graph stands in for it here.
test('an interrupted run asks the window and goes on with its brand and trigger when it is resumed', async () => {
  const { checkpointer, close } = initializePersistence({})
  onTestFinished(close)
  const agent = new StateGraph(MessagesAnnotation)
    .addNode('ask', (_state, { configurable }) => ({
      messages: [
        {
          type: 'ai',
          content: `${interrupt('可以吗')} ${configurable?.brand_id} ${configurable?.trigger_source}`,
        },
      ],
    }))
    .addEdge(START, 'ask')
    .compile({ checkpointer }) as unknown as AgentGraph
  const data: any[] = []
  const sendMessage = (message: any) => void (message.chunk && data.push(message.chunk.params.data))
  const streams = new TransportStreams(sendMessage)
  streams.reconnect('s', 't', { subscriptions: [{ channels: ALL_CHANNELS }] })
  const sessions = new SessionManager({
    agent,
    threads: new Threads(agent),
    checkpointer,
    streams,
    sendMessage,
  })

  // Only `startRun` records a session, so a thread without a run cannot be resumed.
  expect(await sessions.resumeRun('t', { resumePayload: 1 })).toEqual({
    ok: false,
    error: 'Session not found: t',
  })
  const config = { configurable: { trigger_source: 'cron_job' } }
  await sessions.startRun('t', { input: '做', brandId: 'b1', config }).completion
  // `#finish` sends the interrupts before it reports the outcome, which fixes these two positions.
  expect(data.slice(-2)).toMatchObject([{ payload: '可以吗' }, { event: 'interrupted' }])

  const interruptId = data.at(-2).interrupt_id
  // This is refused before any work is queued, so the interrupt stays open for the next call.
  expect(await sessions.resumeRun('t', { resumePayload: undefined })).toMatchObject({ ok: false })
  expect(await sessions.resumeRun('t', { resumePayload: '可以', interruptId })).toEqual({ ok: true })
  // The node runs again from its top, and `interrupt` now returns the payload. Brand and trigger
  // come from the session that `startRun` stored.
  expect(data.at(-2).messages.at(-1).content).toBe('可以 b1 cron_job')
  expect(data.at(-1).event).toBe('completed')
})
