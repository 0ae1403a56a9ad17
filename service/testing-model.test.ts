import { ChatOpenAI } from '@langchain/openai'
import { expect, test } from 'vitest'
import type { AiPlatformCode } from '../common/ai-platforms'
import { startTestModel } from './testing'

const user = { role: 'user', content: '你好' }
const call = { role: 'assistant', tool_calls: [{ id: 'a', function: { name: 'ls', arguments: '{}' } }] }
const result = { role: 'tool', tool_call_id: 'a', content: '/' }

test.each([true, false])("the agent's client reads scripted turns (streaming: %s)", async streaming => {
  const model = await startTestModel([
    { reasoning: '想一想', text: ['先', '看看'], toolCalls: [{ name: 'ls', args: { path: '/知识' } }] },
    { text: '一半', breakOff: true },
  ])
  const { AGENT_URL: baseURL, AGENT_KEY: apiKey } = model.settings
  const client = new ChatOpenAI({ model: 'm', apiKey, maxRetries: 0, configuration: { baseURL } })
  const readStream = async () => {
    const pieces = []
    for await (const piece of await client.stream('你好')) pieces.push(piece)
    return pieces.reduce((whole, piece) => whole.concat(piece))
  }
  const ask = streaming ? readStream : () => client.invoke('你好')
  expect(await ask()).toMatchObject({
    content: '先看看',
    tool_calls: [{ name: 'ls', args: { path: '/知识' } }],
  })
  await expect(ask()).rejects.toThrow()
})

const tool = (parameters: object, name = 'ls') => ({
  messages: [user],
  tools: [{ function: { name, parameters: { type: 'object', ...parameters } } }],
})
const property = (schema: object) => tool({ properties: { path: schema } })

test.each<[object, RegExp, AiPlatformCode?]>([
  [{ messages: [user], velmora_run_id: '1' }, /Unknown field/],
  [{ messages: [user], enable_thinking: false }, /Unknown field/, 'deepseek'],
  [{ messages: [user], temperature: 1 }, /temperature/, 'kimi'],
  [{ messages: [user], temperature: 0 }, /temperature/, 'wenxin'],
  [{ messages: [user], response_format: { type: 'json_object' } }, /the word 'json'/],
  [{ messages: [user, { role: 'system', content: '规则' }] }, /must be the first/],
  [{ messages: [user, result] }, /has no tool call/],
  [{ messages: [user, { ...call, reasoning_content: '' }, user] }, /has no tool message/],
  [{ messages: [user, { ...call, content: '' }, result] }, /is empty/],
  [{ messages: [{ role: 'user', content: [{ type: 'image_url' }] }] }, /only hold text/],
  [{ ...tool({}), messages: [user, { role: 'assistant', content: '好' }, user] }, /reasoning_content/],
  [
    { messages: [user, { role: 'assistant', content: '好', reasoning_content: '' }] },
    /Unknown field/,
    'qwen',
  ],
  [tool({}, '1st'), /function name/],
  [tool({ $schema: 'https://json-schema.org/draft/2020-12/schema' }), /unknown keyword/],
  [property({ type: ['string', 'null'], default: null }), /one type/],
  [property({ type: 'string', default: null }), /default/],
  [property({ type: 'object', anyOf: [{ type: 'string' }] }), /anyOf/],
])('a request that a provider refuses is refused (%#)', async (body, reason, provider) => {
  const model = await startTestModel(['好'], { provider })
  const key = Object.entries(model.settings).find(([name]) => name.endsWith('_KEY'))![1]
  const response = await fetch(`${model.url}/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${key}` },
    body: JSON.stringify(body),
  })
  expect(response.status).toBe(400)
  expect(await response.text()).toMatch(reason)
})
