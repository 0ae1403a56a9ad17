import { expect, test } from 'vitest'
import { RunOutput } from './run-output'
import { TransportStreams } from './transport-streams'

function open(filter: object = { channels: ['messages'] }) {
  const sent: any[] = []
  const sendMessage = (message: unknown) => void sent.push(JSON.parse(JSON.stringify(message)))
  const streams = new TransportStreams(sendMessage)
  const output = new RunOutput({ streams, sendMessage, threadId: 't', runId: 'r', isSuperseded: () => false })
  const listen = (streamId: string, params: object) =>
    streams.reconnect(streamId, 't', { subscriptions: [params] })
  listen('s', filter)
  const events = (id = 's') =>
    sent.flatMap(({ streamId, chunk }) => (streamId === id && chunk ? [chunk] : []))
  return {
    streams,
    output,
    listen,
    events,
    data: (id?: string) => events(id).map(event => event.params.data),
    piece: (fields: object, namespace = ['model_request:1']) =>
      output.onStreamChunk({
        mode: 'messages',
        namespace,
        data: [{ id: 'a', type: 'ai', ...fields }, { langgraph_node: 'model_request' }],
      }),
  }
}

const outline = (data: any[]) =>
  data.map(({ event, id, index }) => `${event.replace('content-block-', '')} ${index ?? id ?? ''}`.trim())

test('a block keeps its index, and the next model call ends the last message', () => {
  const { piece, data } = open()
  piece({ content: '先' })
  piece({ additional_kwargs: { reasoning_content: '想' }, tool_calls: [{ id: 'c', name: 'ls', args: {} }] })
  piece({ content: [{ type: 'text', text: '后' }, { type: 'image' }] })
  piece({ id: 'sub', content: '' }, ['tools:9', 'model_request:2'])
  piece({ id: 'b', content: '' }, ['model_request:3'])
  expect(outline(data())).toEqual([
    ...[
      'message-start a',
      'start 0',
      'delta 0',
      'start 1',
      'delta 1',
      'start 2',
      'delta 2',
      'finish 2',
      'delta 0',
    ],
    ...['message-start sub', 'finish 0', 'finish 1', 'finish 2', 'message-finish', 'message-start b'],
  ])
  expect(data()[10].content).toEqual({ type: 'text', text: '先后' })
})

test('tool calls are joined from their pieces, and complete ones replace each other by id', () => {
  const { piece, data } = open()
  const calls = () =>
    data()
      .slice(-6)
      .flatMap(({ content }) => (content?.type === 'tool_call' ? [content] : []))
  piece({
    tool_call_chunks: [{ index: 0, id: 'c1', name: 'write', args: '{"a":"上' }],
    tool_calls: [{ id: 'c1' }],
  })
  expect(calls()).toMatchObject([{ args: { a: '上' } }])
  piece({
    tool_call_chunks: [
      { index: 1, id: 'c2', name: 'ls', args: '{}' },
      { index: 0, args: '下"}' },
    ],
  })
  piece({ tool_calls: [{ id: 'c2', name: 'ls', args: { path: '/' } }] })
  expect(calls()).toEqual([
    { type: 'tool_call', id: 'c1', name: 'write', args: { a: '上下' } },
    { type: 'tool_call', id: 'c2', name: 'ls', args: { path: '/' } },
  ])
})

test('a tool call is shown before its arguments have come, and also when it has none', () => {
  const { piece, data } = open()
  piece({ tool_call_chunks: [{ index: 0, id: 'c', name: 'browser_status', args: '' }] })
  expect(data().at(-1)).toMatchObject({
    event: 'content-block-finish',
    content: { id: 'c', name: 'browser_status', args: {} },
  })
})

test('long arguments are sent when they have grown by half, and whole at the end', () => {
  const { piece, data, output } = open()
  piece({ tool_call_chunks: [{ index: 0, id: 'c', name: 'write', args: `{"a":"${'x'.repeat(5000)}` }] })
  for (let count = 0; count < 950; count++) piece({ tool_call_chunks: [{ index: 0, args: 'x'.repeat(100) }] })
  output.report('completed')
  const lengths = data().flatMap(({ delta }) => (delta ? [JSON.parse(delta.fields.args).a.length] : []))
  expect(lengths).toEqual([5000, 7600, 11_500, 17_300, 26_000, 39_100, 58_700, 88_100, 100_000])
})

test('a stream that opens in the middle of a message gets all of it and counts from 0', () => {
  const { piece, listen, events, data, output } = open()
  piece({ content: '前半' })
  expect(listen('late', { channels: ['messages'] })).toMatchObject({ reattached: true, missed_events: -1 })
  piece({ content: '后半' })
  expect(events('late').map(({ seq }) => seq)).toEqual([0, 1, 2])
  expect([data('late').at(-1).delta.text, data().at(-1).delta.text]).toEqual(['前半后半', '后半'])

  listen('last', { channels: ['messages'] })
  output.report('completed')
  expect(data('last')[2].delta.text).toBe('前半后半')
})

test.each<[object, string[]]>([
  [{}, []],
  [{ channels: ['values'] }, ['', 'a', 'a/b', 'c']],
  [{ channels: ['values'], namespaces: [[]], depth: 0 }, ['']],
  [{ channels: ['values', 'lifecycle'], namespaces: [['a'], 'rubbish'] }, ['a', 'a/b']],
  [{ channels: ['input'], namespaces: [['c']] }, ['c']],
])('the filter %j receives the namespaces %j', (filter, wanted) => {
  const { output, events } = open(filter)
  for (const namespace of [[], [], ['a'], ['a', 'b'], ['c']])
    output.onStreamChunk({ mode: 'values', namespace, data: {} })
  for (const ns of [undefined, ['c']]) output.onInterrupt({ id: 'i', value: 1, ns })
  output.report('interrupted')
  expect(events().map(event => event.params.namespace.join('/'))).toEqual(wanted)
})

test('a generated subscription id is never one that is in use', () => {
  const { streams } = open()
  const ids = [streams.subscribe('s', {}), streams.subscribe('s', {})]
  expect(streams.unsubscribe('s', { subscription_id: 's:sub-1' })).toBe(true)
  expect([...ids, streams.subscribe('s', {})]).toEqual(['s:sub-2', 's:sub-3', 's:sub-4'])
})

test("a tool's failure reaches the window with its message", () => {
  const { output, data } = open({ channels: ['tools'] })
  const failure = { event: 'on_tool_error', name: 'ls', error: new TypeError('坏了') }
  output.onStreamChunk({ mode: 'tools', namespace: ['tools:abc'], data: failure })
  expect(data()).toMatchObject([
    { event: 'tool-error', tool_name: 'ls', tool_call_id: 'abc', message: '坏了' },
  ])
})
