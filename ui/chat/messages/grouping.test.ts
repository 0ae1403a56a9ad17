import { expect, test } from 'vitest'
import type { ChatMessage } from '../message'
import { buildSummary, findTurnEnds, groupMessagesIntoActivities } from './grouping'

const samples: Record<string, Omit<ChatMessage, 'id'>> = {
  human: { type: 'human', content: '问' },
  system: { type: 'system', content: '品牌' },
  result: { type: 'tool', content: '结果' },
  empty: { type: 'ai', content: '' },
  answer: { type: 'ai', content: [{ type: 'text', text: '答' }] },
  thought: { type: 'ai', content: ' ', additional_kwargs: { reasoning_content: '想' } },
  call: { type: 'ai', content: '我先查一下', tool_calls: [{ name: 'ls' }] },
}
const conversation = (names: string) =>
  names.split(' ').map((name, index) => ({ id: `${index}`, ...samples[name] }))

test.each([
  ['human thought call result call result answer', false, 'human|已调用工具 2 次|ai'],
  ['thought call result thought call call', false, '已思考 2 次，调用工具 3 次'],
  ['thought thought answer system human', false, '已思考 2 次|ai|human'],
  ['human empty', true, 'human|思考中...'],
  ['human empty', false, 'human|ai'],
  ['human empty result', true, 'human|ai'],
])('groups "%s", streaming: %s', (names, isStreaming, expected) => {
  const items = groupMessagesIntoActivities(conversation(names), { isStreaming })
  const rows = items.map(item =>
    item.type === 'single' ? item.message.type : buildSummary(item, isStreaming),
  )
  expect(rows.join('|')).toBe(expected)
})

test.each([
  ['human answer system human answer', false, ['1', '4']],
  ['human answer system human answer', true, ['1']],
  ['human answer answer', false, ['2']],
  ['human call result', false, []],
])('finds the answers that end a turn in "%s", sending: %s', (names, isSending, ids) => {
  expect([...findTurnEnds(conversation(names), isSending)].map(message => message.id)).toEqual(ids)
})
