/*
 * Exercises the chat endpoint of the service end to end, from an HTTP request through the proxy to
 * an upstream server and back. Tests either script a model, which also records the requests it
 * receives, or write raw response bytes to imitate servers that bend the streaming format. A
 * service is then started with settings that name this upstream, and its replies are read raw or
 * through the LangChain client. Scripts given as an array are used up one reply per request, so
 * the order of requests matters there, while scripts given as a function answer any number of
 * them.
 */
import { type BaseMessage, HumanMessage, ToolMessage } from '@langchain/core/messages'
import { ChatOpenAI } from '@langchain/openai'
import { expect, onTestFinished, test, vi } from 'vitest'
import { RUN_PAUSE_HEADER } from '../../common/retry-delay'
import type { ServiceOptions } from '../index'
import {
  callApi,
  shortenSilence,
  startPlatform,
  startTestModel,
  startTestService,
  temporaryFolder,
  writeServiceSettings,
} from '../testing'

const PATH = 'v1/llm/chat/completions'
const user = { role: 'user', content: '你好' }
/**
 * A promise that never settles. As `holdUntil` it keeps a scripted reply open, so such a test can
 * finish only when the caller hangs up or the proxy loses patience.
 */
const never = new Promise(() => {})

/**
 * Starts a service and signs up a user, whose token authorises the calls below. This token is not
 * the key of the upstream, which comes from the settings.
 */
async function openProxy(settings: Record<string, string>, options: Partial<ServiceOptions> = {}) {
  const service = await startTestService({ settings, ...options })
  const { access_token: token } = await service.signUp('lin')
  const configuration = { baseURL: `${service.url}/api/v1/llm` }
  // Retries are off in the client because a second attempt would use up the next scripted reply
  // and could hide the failure under test. The model name is arbitrary, since the proxy puts the
  // one from the settings in its place.
  return {
    service,
    token,
    client: new ChatOpenAI({ model: 'any', temperature: 0, apiKey: token, maxRetries: 0, configuration }),
    // The fields come last, so a test can replace the messages as well as add to them.
    ask: (fields: object = {}) => callApi(service, PATH, { token, json: { messages: [user], ...fields } }),
    // Gives the raw response, for tests that check the status or the event text. Method, headers
    // and body follow the options, which can therefore add to the request but not replace these.
    // No tools are sent here.
    stream: (options?: RequestInit) =>
      fetch(`${service.url}/api/${PATH}`, {
        ...options,
        method: 'POST',
        headers: { Authorization: `Bearer ${token}` },
        body: JSON.stringify({ messages: [user], stream: true }),
      }),
  }
}

/**
 * Joins the pieces with `concat`, as tool call arguments may be spread over several of them. An
 * error within the stream rejects the promise, which the tests of broken replies rely on. Only
 * `stream` is required of the client, so the result of `bindTools` fits too.
 */
async function streamed(
  client: Pick<ChatOpenAI, 'stream'>,
  messages: BaseMessage[] = [new HumanMessage('你好')],
) {
  const pieces = []
  for await (const piece of await client.stream(messages)) pieces.push(piece)
  // The client appends a last piece of its own, for the usage.
  return {
    ids: new Set(pieces.slice(0, -1).map(({ id }) => id)),
    reply: pieces.reduce((all, piece) => all.concat(piece)),
  }
}

test('pieces pass while the reply is still open, and hanging up ends the request', async () => {
  const model = await startTestModel([{ reasoning: '想', text: ['一', '二'], holdUntil: never }])
  const { stream } = await openProxy(model.settings)
  let received = ''
  // The model never finishes, so the second word arrives here only if the proxy forwards pieces at
  // once. A proxy that collected the whole reply first would leave this loop waiting until the
  // test times out.
  for await (const text of (await stream()).body!.pipeThrough(new TextDecoderStream())) {
    received += text
    // Leaving the loop cancels the body, which is how the caller hangs up.
    if (received.includes('二')) break
  }
  expect(received).toMatch(/"reasoning_content":"想".*"content":"一"/s)
  // Resolves once the upstream connection is closed, so a request left running behind the caller's
  // back shows as a timeout.
  await model.requests[0].closed
})

// The columns are the pieces sent, the thinking expected and the answer expected. Tags are cut in
// the middle, so the start of a possible tag has to be held back until the next piece decides. If
// it turns out to be none, or the reply ends first, the held text must come out again: "</thi" as
// thinking, "\n<" and "<think" as answer. A tag after the answer has begun is plain text.
test.each([
  ['in tags', ['<th', 'ink>先想', '<b>再答</th', 'ink>答', '案 <think>'], '先想<b>再答', '答案 <think>'],
  ['in tags that are never closed', ['\n<think>先想</thi'], '先想</thi', ''],
  ['nowhere', ['\n<', '答案'], '', '\n<答案'],
  ['nowhere, with an answer like a tag', ['<think'], '', '<think'],
])('the thinking of a model is found %s', async (_, text, reasoning_content, content) => {
  const model = await startTestModel(() => ({ text }))
  const { client } = await openProxy(model.settings)
  // A streamed and a whole reply have to be split in the same way.
  for (const reply of [(await streamed(client)).reply, await client.invoke('你好')])
    expect(reply).toMatchObject({ content, additional_kwargs: { reasoning_content } })
})

test('replies that repeat an id get one new id each and keep everything else', async () => {
  const turn = { id: 'same', text: ['一', '二'], toolCalls: [{ name: 'ls', args: { path: '/' }, id: 'c' }] }
  const model = await startTestModel(() => turn)
  const { client } = await openProxy(model.settings)
  const [first, second, whole] = [await streamed(client), await streamed(client), await client.invoke('你好')]
  expect(first.ids.size).toBe(1)
  // The set holds the upstream's id and those of three replies. Four entries mean that each reply
  // has an id of its own, that none kept "same", and that the second stream did not change its id
  // midway.
  expect(new Set(['same', ...first.ids, ...second.ids, whole.id]).size).toBe(4)
  for (const reply of [first.reply, whole])
    expect(reply).toMatchObject({
      content: '一二',
      tool_calls: turn.toolCalls,
      usage_metadata: { total_tokens: 20 },
    })
})

// Each row gives the tag names of one notation: the wrapper around all calls, a single call and a
// parameter.
test.each([
  ['DeepSeek', '｜｜DSML｜｜tool_calls', '｜｜DSML｜｜invoke', '｜｜DSML｜｜parameter'],
  ['Doubao', 'seed:tool_call', 'function', 'parameter'],
])(
  'tool calls in the text of %s are made, or the request can be repeated',
  async (_, all, call, parameter) => {
    // The same call stands here twice on purpose, and both must be made. A parameter marked
    // `string="true"` is taken literally, quotes included, while `string="false"` turns the text 9
    // into the number 9.
    const calls = `
    <${call} name="read_file">
      <${parameter} name="file_path" string="true">/a "b".md</${parameter}>
      <${parameter} name="limit" string="false">9</${parameter}>
    </${call}>`.repeat(2)
    // Pieces of at most nine characters cut through tags, names and values. The `s` flag lets the
    // dot match line breaks, which would otherwise be lost from the text.
    const pieces = `<${all}>${calls}</${all}>`.match(/.{1,9}/gs)!
    // Neither "3 < 4" nor the "<" right before the first tag belongs to a call, so both have to
    // reach the answer unchanged.
    const model = await startTestModel(() => ({ text: ['读 3 < 4 <', ...pieces] }))
    const { stream, client } = await openProxy(model.settings)
    const { reply } = await streamed(
      client.bindTools([{ type: 'function', function: { name: 'read_file' } }]),
    )
    const made = { name: 'read_file', args: { file_path: '/a "b".md', limit: 9 } }
    expect(reply).toMatchObject({ content: '读 3 < 4 <', tool_calls: [made, made] })
    // This request offers no tools, so the same text cannot become a call. It ends in an error
    // that invites a repetition instead of showing the markup as an answer.
    expect(await (await stream()).text()).toContain('"code":"LLM_UNREACHABLE"')
  },
)

const reason = 'data: {"choices":[{"finish_reason":"stop"}]}\n\n'
// The end of the stream can be signalled by a finish reason, by the last line, or by both. The
// calls found in the text must come out at the first signal and not again at the next.
test.each([
  ['names no reason for the end', ''],
  ['names it without a delta', reason],
  ['names it twice', reason + reason],
])('a tool call in the text is made once when the server %s', async (_, end) => {
  const content = '<seed:tool_call><function name="ls"></function></seed:tool_call>'
  const body = `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n${end}data: [DONE]\n\n`
  const url = await startPlatform((_, response) => response.end(body))
  const { client } = await openProxy({ AGENT_URL: url, AGENT_MODEL: 'm', AGENT_KEY: 'sk-key' })
  const { reply } = await streamed(client.bindTools([{ type: 'function', function: { name: 'ls' } }]))
  // Matching an array also compares its length, so a call made twice fails here.
  expect(reply.tool_calls).toMatchObject([{ name: 'ls', args: {} }])
})

test.each([
  ['has no index', undefined],
  ['has the same index', 0],
])('the pieces of two tool calls are joined when each %s', async (_, index) => {
  // Each call comes in two pieces, and only the first carries the id and the name. For "a" the
  // arguments are `{"path":` and then `"a"}`, which join to `{"path":"a"}`. An undefined index
  // vanishes in the JSON, and an index of 0 is shared by both calls, so only the new id shows
  // where the second call begins.
  const pieces = ['a', 'b'].flatMap(id => [
    { index, id, function: { name: 'ls', arguments: '{"path":' } },
    { index, function: { arguments: `"${id}"}` } },
  ])
  const events = pieces.map(
    call => `data: ${JSON.stringify({ choices: [{ delta: { tool_calls: [call] } }] })}`,
  )
  const url = await startPlatform((_, response) => response.end([...events, 'data: [DONE]'].join('\n\n')))
  const { client } = await openProxy({ AGENT_URL: url, AGENT_MODEL: 'm', AGENT_KEY: 'sk-key' })
  expect((await streamed(client)).reply.tool_calls).toMatchObject([
    { id: 'a', args: { path: 'a' } },
    { id: 'b', args: { path: 'b' } },
  ])
})

test('tool calls without ids get one each', async () => {
  const model = await startTestModel(() => ({
    toolCalls: [
      { name: 'ls', id: '' },
      { name: 'glob', id: '' },
    ],
  }))
  const { client } = await openProxy(model.settings)
  for (const reply of [(await streamed(client)).reply, await client.invoke('你好')]) {
    expect(reply.tool_calls).toMatchObject([{ name: 'ls' }, { name: 'glob' }])
    // With the empty text in the set, three entries mean that the two ids are neither empty nor
    // equal.
    expect(new Set(['', ...reply.tool_calls!.map(({ id }) => id)]).size).toBe(3)
  }
})

test('a tool call gets a new id when the conversation has used its id before', async () => {
  const call = { name: 'ls', id: 'call_0' }
  // Three turns reuse one id for two calls each, so it clashes both within a reply and with the
  // history. The fourth reply only serves to capture the finished history.
  const model = await startTestModel([...Array(3).fill({ toolCalls: [call, call] }), '完成'])
  const { client } = await openProxy(model.settings)
  const history: BaseMessage[] = [new HumanMessage('你好')]
  for (const isStreamed of [true, false, true]) {
    const reply = isStreamed ? (await streamed(client, history)).reply : await client.invoke(history)
    // The results answer the ids that the client was given, as an agent would do. The next request
    // therefore shows the proxy which ids are taken.
    history.push(reply, ...reply.tool_calls!.map(({ id }) => new ToolMessage('/', id!)))
  }
  await client.invoke(history)
  const { messages } = model.requests.at(-1)!.body
  const ids = messages.flatMap(message => message.tool_call_id ?? [])
  // Three turns of two calls give six results. The very first call may keep its id, and the other
  // five must have received new ones.
  expect([ids[0], new Set(ids).size]).toEqual(['call_0', 6])
})

// The form of the error depends on what has been sent. A stream that has begun can only carry it
// among its events, while a whole reply can still fail with a status.
test('a reply that breaks off reaches the caller as an error', async () => {
  const model = await startTestModel(() => ({ text: '一半', breakOff: true }))
  const { client, ask, stream } = await openProxy(model.settings)
  await expect(streamed(client)).rejects.toThrow()
  expect(await (await stream()).text()).toContain('"code":"LLM_UNREACHABLE"')
  expect(await ask()).toMatchObject({ status: 502, code: 'LLM_UNREACHABLE' })
})

// Unlike a break within plain text, this must not reject: the client receives the unfinished call
// as part of a reply.
test.each([
  ['breaks off', { breakOff: true }],
  ['ends with an error', { lateError: { code: 'busy', message: 'Server overloaded' } }],
])('a reply that %s in a tool call ends so that the agent can repeat the call', async (_, end) => {
  const model = await startTestModel(() => ({ toolCalls: [{ name: 'ls', args: '{"path' }], ...end }))
  const { client } = await openProxy(model.settings)
  const { reply } = await streamed(client)
  // Whether the client files the cut-off arguments under valid or invalid calls does not matter
  // here, so both lists are joined. Together they must hold exactly one call.
  expect([...reply.tool_calls!, ...reply.invalid_tool_calls!]).toMatchObject([{ name: 'ls' }])
})

test.each<[string, string]>([
  ['is lost', ''],
  ['ends with an error', 'data: {"error":{"message":"Server overloaded"}}\n\n'],
])('a stream that %s before the first word is refused, so that it can be repeated', async (_, body) => {
  // The first event has a role but no words. The proxy must not begin its own reply on account of
  // it, or it could no longer answer with status 502.
  const url = await startPlatform((_, response) => {
    response.write('data: {"choices":[{"delta":{"role":"assistant","content":""}}]}\n\n')
    // The connection is cut only in the callback of the write, so that the bytes are handed over
    // first.
    response.write(body, () => response.destroy())
  })
  const { stream } = await openProxy({ AGENT_URL: url, AGENT_MODEL: 'm', AGENT_KEY: 'sk-key' })
  expect((await stream()).status).toBe(502)
})

test.each([
  ['plain JSON', '{"error":{"message":"No such model"}}'],
  [
    'an event without the usual fields',
    'event: error\ndata: {"code":"NotFound","message":"No such model"}\n\n',
  ],
])('an error that a stream reports as %s is told in its own words', async (_, body) => {
  // The status stays at 200, Node's default, so the error can be recognised only from the body.
  const url = await startPlatform((_, response) => response.end(body))
  const { stream } = await openProxy({ AGENT_URL: url, AGENT_MODEL: 'm', AGENT_KEY: 'sk-key' })
  expect(await (await stream()).json()).toMatchObject({
    message: expect.stringContaining('没有完成请求（No such model）'),
  })
})

const refusal = 'data: {"error":{"message":"Output data may contain inappropriate content"}}\n\n'
const filtered = 'data: {"choices":[{"delta":{"content":""},"finish_reason":"content_filter"}]}\n\n'
test.each([
  ['an error', refusal],
  ['a finish reason', filtered],
])('moderation that a stream reports as %s refuses the request or ends the answer', async (_, report) => {
  // Without words the reply has not begun, and the request is refused with status 400. After the
  // first words the status is already 200, so the answer ends with a finish reason. `piece` is
  // declared further down, which works inside a test body because that runs after the whole
  // module, but would fail in the table above.
  for (const [words, outcome] of [
    ['', /LLM_CONTENT_REFUSED.*内容审核/],
    [piece, /一半.*"finish_reason":"content_filter".*DONE/s],
  ] as const) {
    const url = await startPlatform((_, response) => response.end(words + report))
    const { stream } = await openProxy({ AGENT_URL: url, AGENT_MODEL: 'm', AGENT_KEY: 'sk-key' })
    const response = await stream()
    expect(response.status).toBe(words ? 200 : 400)
    expect(await response.text()).toMatch(outcome)
  }
})

test('a reply begins before the caller gives up when the server only asks for patience', async () => {
  // Lines that start with a colon are comments in an event stream and carry no data. The response
  // is never ended, so the server seems to be working still.
  const url = await startPlatform((_, response) => response.write(': keep-alive\n\n'.repeat(3)))
  const { stream } = await openProxy({ AGENT_URL: url, AGENT_MODEL: 'm', AGENT_KEY: 'sk-key' })
  let now = 0
  // Each reading of the clock moves it 100 seconds ahead, so a long wait passes without real
  // waiting.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 100_000))
  // Registered at once, so the clock is restored even if an expectation below fails.
  onTestFinished(() => clock.mockRestore())
  const reader = (await stream()).body!.getReader()
  expect(new TextDecoder().decode((await reader.read()).value)).toBe(': keep-alive\n\n')
  await reader.cancel()
})

test('a model that falls silent is named as the cause', async () => {
  const model = await startTestModel(() => ({ text: '一半', holdUntil: never }))
  const { stream } = await openProxy(model.settings)
  const { patient } = await shortenSilence(100)
  expect(await (await stream(patient)).text()).toMatch(/一半.*模型长时间没有继续回答/s)

  // This upstream accepts the request and never answers. As no reply has begun, the error comes as
  // JSON, where the case above finds it at the end of the text.
  const silent = await openProxy({ ...model.settings, AGENT_URL: await startPlatform(() => {}) })
  expect(await (await silent.stream(patient)).json()).toMatchObject({
    code: 'LLM_UNREACHABLE',
    message: expect.stringContaining('没有按时回复。请检查网络'),
  })
})

/**
 * No space after "data:" and line ends of CR LF are both allowed in event streams, so the tests
 * that use this piece cover them too.
 */
const piece = 'data:{"choices":[{"delta":{"role":"assistant","content":"一半"}}]}\r\n\r\n'
test.each([
  ['ends cleanly without finishing', piece],
  ['reports an error midway', `${piece}data: {"error":{"message":"sk-key is busy"}}\n\ndata: [DONE]\n\n`],
  [
    'is given up by a busy server',
    `${piece}data: {"choices":[{"delta":{},"finish_reason":"insufficient_system_resource"}]}\n\ndata: [DONE]\n\n`,
  ],
])('a stream that %s is an error too', async (_, body) => {
  const url = await startPlatform((_, response) => response.end(body))
  const { client } = await openProxy({ AGENT_URL: url, AGENT_MODEL: 'm', AGENT_KEY: 'sk-key' })
  // A rejection becomes a value here. If the stream ended normally, the value would be a reply and
  // fail the next expectation.
  const error = await streamed(client).catch(error => error)
  expect(error).toBeInstanceOf(Error)
  // The second row has the upstream repeat the configured key in its message, which must not be
  // passed on.
  expect(error.message).not.toContain('sk-key')
})

test.each([
  ['a reason', { finish_reason: 'tool_calls' }, ''],
  ['its last line', {}, '\n\ndata: [DONE]'],
])(
  'a server may name no role, call the thinking "reasoning" and end only with %s',
  async (_, reason, end) => {
    const delta = {
      reasoning: '想',
      tool_calls: [{ index: 0, id: 'c', function: { name: 'ls', arguments: '{}' } }],
    }
    // In the first row the body stops without the blank line that normally closes an event, so
    // what is left at the end of the stream has to be read as well. In the second row only the
    // "[DONE]" line tells that the reply is complete.
    const body = `data: ${JSON.stringify({ choices: [{ delta, ...reason }] })}${end}`
    const url = await startPlatform((_, response) => response.end(body))
    const { client } = await openProxy({ AGENT_URL: url, AGENT_MODEL: 'm', AGENT_KEY: 'sk-key' })
    expect((await streamed(client)).reply).toMatchObject({
      tool_calls: [{ name: 'ls' }],
      additional_kwargs: { reasoning_content: '想' },
    })
  },
)

test('a server that replies whole although a stream was asked for loses no tool call', async () => {
  // The calls have neither an index nor an id, as is possible in a whole reply. Both must be
  // supplied when it is turned into a stream, or the client might join the two calls into one.
  const tool_calls = ['ls', 'glob'].map(name => ({ type: 'function', function: { name, arguments: '{}' } }))
  const message = { role: 'assistant', content: '查一下', tool_calls }
  const url = await startPlatform((_, response) => {
    response.setHeader('Content-Type', 'application/json')
    response.end(JSON.stringify({ choices: [{ index: 0, message, finish_reason: 'tool_calls' }] }))
  })
  const { client } = await openProxy({ AGENT_URL: url, AGENT_MODEL: 'm', AGENT_KEY: 'sk-key' })
  const { reply } = await streamed(client)
  expect(reply).toMatchObject({ content: '查一下', tool_calls: [{ name: 'ls' }, { name: 'glob' }] })
  expect(new Set(reply.tool_calls!.map(({ id }) => id)).size).toBe(2)
})

test('the request is made plain, with the model and options of the settings', async () => {
  const model = await startTestModel(() => '好')
  const { ask } = await openProxy({ ...model.settings, AGENT_OPTIONS: '{"top_p":0.5}' })
  const system = (content: unknown) => ({ role: 'system', content })
  await ask({
    model: 'any',
    temperature: 0,
    velmora_run_id: 'run',
    velmora_usage_source: 'agent_chat',
    velmora_brand_id: 'brand',
    messages: [
      system([{ type: 'text', text: '规则' }]),
      system('品牌'),
      user,
      { role: 'assistant', content: '', name: 'agent' },
      system('品牌'),
      user,
    ],
  })
  // The whole body is compared, so fields meant for the service alone must be gone. The system
  // messages move to the front as one, with the repeated "品牌" kept once and placed before "规则".
  // The empty assistant message is dropped, which leaves two user messages side by side, and these
  // are joined.
  expect(model.requests[0].body).toEqual({
    model: 'scripted',
    temperature: 0,
    top_p: 0.5,
    stream: false,
    messages: [system('品牌\n\n规则'), { role: 'user', content: '你好\n\n你好' }],
  })
  // A small token limit or the making of a title turns thinking off.
  for (const short of [{ max_tokens: 200 }, { velmora_usage_source: 'title_generation' }]) {
    await ask(short)
    expect(model.requests.at(-1)!.body.thinking).toEqual({ type: 'disabled' })
  }
})

test('the results of parallel tools come in the order of their calls', async () => {
  const model = await startTestModel(['好'])
  const { ask } = await openProxy(model.settings)
  // The results follow in reverse: calls c, a, b are answered as b, a, c. Sorting has to stay
  // within a turn, which gives "cab" and then "ed".
  const turn = (...ids: string[]) => [
    {
      role: 'assistant',
      content: '',
      tool_calls: ids.map(id => ({ id, function: { name: 'ls', arguments: '{}' } })),
    },
    ...ids.toReversed().map(id => ({ role: 'tool', tool_call_id: id, content: id })),
  ]
  await ask({ messages: [user, ...turn('c', 'a', 'b'), ...turn('e', 'd')] })
  const results = model.requests[0].body.messages.filter(({ role }) => role === 'tool')
  expect(results.map(({ content }) => content).join('')).toBe('cabed')
})

test.each([true, false])('a history with screenshots is answered (the model sees: %s)', async seesImages => {
  const model = await startTestModel(['好'], { seesImages })
  const { ask } = await openProxy({ ...model.settings, AGENT_VISION: seesImages ? 'on' : '' })
  // Larger than the service's other endpoints accept.
  const image = { type: 'image_url', image_url: { url: `data:image/png;base64,${'A'.repeat(17 << 20)}` } }
  const tool_calls = ['a', 'b'].map(id => ({ id, function: { name: 'look', arguments: '{}' } }))
  const { status } = await ask({
    messages: [
      user,
      { role: 'assistant', content: '', tool_calls },
      { role: 'tool', tool_call_id: 'a', content: [{ type: 'text', text: '截图' }, image] },
      { role: 'tool', tool_call_id: 'b', content: '' },
    ],
  })
  expect(status).toBe(200)
  // Skips the user message and the calls, then takes the result of "a", passes over that of "b"
  // and takes what follows. Images have to wait until after the last result, because the results
  // of one turn must stay together.
  const [screenshot, , images] = model.requests[0].body.messages.slice(2)
  // The picture itself is replaced by a note in the result, whether or not the model sees images.
  expect(screenshot.content).toMatch(/^截图\n（.*图片.*）$/)
  // Without vision no further message is sent, hence undefined.
  expect(images?.content?.length).toBe(seesImages ? 2 : undefined)
})

/**
 * An undefined reasoning disappears when the request is written as JSON, so the server sees no
 * such field. An empty text remains and counts as present.
 */
const answer = (reasoning_content?: string) => ({ role: 'assistant', content: '好', reasoning_content })
const tools = [{ type: 'function', function: { name: 'ls', parameters: {} } }]
const disabled = { type: 'disabled' }

test.each([
  ['that are complete', ['想法', ''], { reasonings: ['想法', ''], thinking: undefined }],
  ['of which one is missing', ['想法', undefined], { reasonings: [], thinking: disabled }],
])('the reasonings of earlier answers %s never lead to a refusal', async (_, reasonings, sent) => {
  // Each answer is followed by a user message, so the second row has a gap after a complete first
  // answer. Then all reasonings are left out and thinking is disabled, rather than sending an
  // incomplete history.
  const messages = [user, ...reasonings.flatMap(reasoning => [answer(reasoning), user])]
  for (const options of [{ provider: 'deepseek' as const }, {}, { refusalStatus: 422 }]) {
    const model = await startTestModel(() => '好', options)
    const { ask } = await openProxy(model.settings)
    expect((await ask({ messages, tools })).status).toBe(200)
    const { body } = model.requests.at(-1)!
    expect({
      reasonings: body.messages.flatMap(message => message.reasoning_content ?? []),
      thinking: body.thinking,
    }).toEqual(sent)
    // The rules of a provider are known. Those of other servers are learnt from a refusal.
    if ('provider' in options) expect(model.requests).toHaveLength(1)
    // What was learnt from a refusal must not turn thinking off for a conversation whose
    // reasonings are complete.
    await ask({ messages: [user, answer('另一段对话'), user], tools })
    expect(model.requests.at(-1)!.body.thinking).toBeUndefined()
  }
})

test('a refusal for another reason than the missing reasoning is told as it stands', async () => {
  const model = await startTestModel([{ status: 400, message: 'maximum context length is 65536 tokens' }])
  const { ask } = await openProxy(model.settings)
  const { message } = await ask({ messages: [user, answer(), user], tools })
  // One repetition is allowed, as the history lacks a reasoning. The refusal that remains is then
  // reported without a third attempt.
  expect(model.requests).toHaveLength(2)
  expect(message).toContain('maximum context length')
})

test('the first provider with a key serves until an endpoint is set, from the next request on', async () => {
  const [provider, own] = [await startTestModel(['甲'], { provider: 'kimi' }), await startTestModel(['乙'])]
  const dataFolder = temporaryFolder()
  // The folder is shared with the test, so the settings can be rewritten while the service keeps
  // running.
  const { client, ask, service } = await openProxy({}, { dataFolder })
  const set = (values: Record<string, string>) => writeServiceSettings(dataFolder, values)

  const refusal = await ask()
  expect(refusal).toMatchObject({ status: 400, code: 'LLM_NOT_CONFIGURED' })
  expect(refusal.message).toMatch(new RegExp(`${service.url}/dashboard.*禾烛`))

  const kimi = { ...provider.settings, YUANBAO_KEY: 'later' }
  set(kimi)
  expect((await client.invoke('你好')).content).toBe('甲')
  // The client asks for temperature 0, yet the body for this provider must not contain it.
  expect(provider.requests[0].body).toEqual({ model: 'kimi-k2.6', stream: false, messages: [user] })
  set({ ...kimi, ...own.settings })
  expect((await client.invoke('你好')).content).toBe('乙')
  // The provider's key is still set in these cases. A faulty endpoint must be reported all the
  // same, and not be passed over in favour of the provider.
  for (const [entry, problem] of [
    [{ AGENT_OPTIONS: '{' }, 'AGENT_OPTIONS 不是有效的 JSON'],
    [{ AGENT_MODEL: '' }, 'AGENT_MODEL 还没有填写'],
    [{ AGENT_KEY: '' }, 'AGENT_KEY 还没有填写'],
  ] as const) {
    set({ ...kimi, ...own.settings, ...entry })
    expect(await ask()).toMatchObject({ status: 400, message: expect.stringContaining(problem) })
  }
})

test('a scheduled run is asked to wait for a busy model, and after one in vain none until a request succeeds', async () => {
  const busy = { status: 503, message: 'busy' }
  // The replies are used up in this order: chat, first, first again, second, chat, third, third
  // again. Adding or moving a request below shifts all that follow.
  const model = await startTestModel([
    busy,
    busy,
    busy,
    busy,
    '好',
    busy,
    { status: 429, message: 'No balance' },
  ])
  const { service, token } = await openProxy(model.settings)
  // Returns the pause that the service asks for, or null when it asks for none. Runs count as
  // scheduled unless a test says otherwise.
  const pauseOf = async (velmora_run_id: string, velmora_usage_source = 'scheduled_task') => {
    const body = JSON.stringify({ messages: [user], velmora_run_id, velmora_usage_source })
    const headers = { Authorization: `Bearer ${token}` }
    const reply = await fetch(`${service.url}/api/${PATH}`, { method: 'POST', headers, body })
    return reply.headers.get(RUN_PAUSE_HEADER)
  }
  expect([await pauseOf('chat', 'agent_chat'), await pauseOf('first')]).toEqual([null, '1'])
  // The real clock is bound before it is replaced, since the replacement would otherwise call
  // itself. It then runs 12 minutes ahead, as if the first run had waited.
  const now = performance.now.bind(performance)
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + 12 * 60_000)
  // The first run finds the model busy again after its wait, so neither it nor the second run is
  // told to wait.
  expect([await pauseOf('first'), await pauseOf('second')]).toEqual([null, null])
  // The chat request succeeds, and the third run may be asked to wait again.
  expect([await pauseOf('chat', 'agent_chat'), await pauseOf('third')]).toEqual([null, '1'])
  expect(await pauseOf('third')).toBeNull()
  clock.mockRestore()
})

test('failures keep their meaning and never show the key', async () => {
  const logged = vi.spyOn(console, 'error')
  const model = await startTestModel([
    { status: 404, message: 'No such model' },
    { status: 402, message: 'No balance' },
    { status: 429, message: 'No balance' },
    { status: 403, message: 'sensitive_word_detected' },
    { status: 500, message: '您的请求包含不安全内容' },
  ])
  const { ask, service } = await openProxy(model.settings)
  // A request without a token is turned away by the service itself and uses up no scripted reply.
  expect(await callApi(service, PATH, { json: { messages: [user] } })).toMatchObject({ status: 401 })

  expect(await ask()).toMatchObject({
    status: 404,
    code: 'LLM_FAILED',
    message: '模型服务没有完成请求（No such model）。请重试；仍然失败时，请新建对话或更换模型',
  })
  expect((await ask()).message).toBe('模型服务没有完成请求（No balance）。请为该平台的账户充值')
  expect(await ask()).toMatchObject({
    status: 429,
    code: 'LLM_RATE_LIMITED',
    detail: { upstream_status: 429 },
  })
  // Both are recognised as moderation by their message, although the statuses differ. The caller
  // sees the same code for them.
  for (const _ of ['403', '500'])
    expect(await ask()).toMatchObject({ status: 400, code: 'LLM_CONTENT_REFUSED' })

  // A wrong upstream key gives 502 and not 401, which is the answer to a caller without a token.
  const refused = await (await openProxy({ ...model.settings, AGENT_KEY: 'sk-wrong' })).ask()
  expect(refused).toMatchObject({ status: 502, code: 'LLM_KEY_REFUSED' })
  expect(refused.message).toMatch(/^模型服务拒绝了密钥（.+）。请检查设置文件里的 AGENT_KEY$/)
  const offline = await (await openProxy({ ...model.settings, AGENT_URL: 'http://127.0.0.1:1' })).ask()
  expect(offline).toMatchObject({
    status: 502,
    code: 'LLM_UNREACHABLE',
    message: '无法连接 127.0.0.1:1。请检查网络后重试',
  })
  // The logged lines are checked along with the replies, because a key could escape through
  // either.
  expect(JSON.stringify([refused, offline, logged.mock.calls])).not.toContain('sk-')
})
