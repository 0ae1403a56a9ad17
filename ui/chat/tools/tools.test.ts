import { expect, test } from 'vitest'
import type { ChatMessage } from '../message'
import { parseContentBlocks } from './subagents'
import { getTodosFromToolCall } from './todos'
import { extractToolCalls, resolveToolCall } from './tool-calls'

const chunks = [
  { index: 0, id: 'a', name: 'chunk', args: '{"pa' },
  { index: 0, args: 'th' },
  { index: 1, name: 'chunk' },
]
const functionCalls = [
  { id: 'a', function: { name: 'function', arguments: '{"path":"x"}' } },
  { id: 'b', function: { name: 'function', arguments: '{' } },
]

test.each([
  {
    source: 'the chunks while they know more calls',
    fields: { tool_calls: [{ name: 'whole' }], tool_call_chunks: chunks },
    calls: [
      { id: 'a', name: 'chunk', args: '{"pa' },
      { id: 'tc-1', name: 'chunk', args: {} },
    ],
  },
  {
    source: 'the function-call form',
    fields: { additional_kwargs: { tool_calls: functionCalls }, tool_call_chunks: chunks },
    calls: [
      { id: 'a', name: 'function', args: { path: 'x' } },
      { id: 'b', name: 'function', args: {} },
    ],
  },
  {
    source: 'the whole calls before all others',
    fields: { tool_calls: [null, { name: 'whole' }], additional_kwargs: { tool_calls: functionCalls } },
    calls: [{ id: 'tc-1', name: 'whole', args: {} }],
  },
])('takes the tool calls from $source', ({ fields, calls }) => {
  expect(extractToolCalls({ type: 'ai', content: '', ...fields })).toEqual(calls)
})

const call = { id: 'a', name: 'write_todos', args: {} }
const result = (content: string, status?: string): ChatMessage => ({ type: 'tool', content, status })

test.each([
  ['completed', { record: { id: 'a', status: 'finished' } }],
  ['running', { record: { id: 'a', status: 'running' }, result: result('') }],
  ['completed', { result: result('') }],
  ['error', { result: result('', 'error') }],
  ['running', { isRunInFlight: true }],
  ['stopped', {}],
] as const)('a call is %s with %j', (state, known) => {
  expect(resolveToolCall(call, { isRunInFlight: false, ...known }).state).toBe(state)
})

test.each(['"', "'"])('reads a to-do list quoted with %s from the result', quote => {
  const list = '[{"content":"读","status":"Done"}, { "content": "写", "status": "in_progress" }]'
  expect(getTodosFromToolCall(call, result(`Updated todo list to ${list.replaceAll('"', quote)}`))).toEqual([
    { content: '读', state: 'completed' },
    { content: '写', state: 'running' },
  ])
})

test.each([
  [undefined, []],
  ['[{"type":"text","text":"甲"},2]', ['甲', '2']],
  ['{"a":1}', ['{"a":1}']],
  [{ lc: 1, type: 'constructor', kwargs: { content: '乙' } }, ['乙']],
  [{ content: [{ text: { a: 1 } }] }, ['{\n  "a": 1\n}']],
])('reads the sub-agent output %j', (output, texts) => {
  expect(parseContentBlocks(output).map(block => block.text)).toEqual(texts)
})
