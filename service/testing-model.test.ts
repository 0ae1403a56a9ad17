import { ChatOpenAI } from '@langchain/openai'
import { expect, test } from 'vitest'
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

test.each([
  [{ messages: [user], velmora_run_id: '1' }, /Unknown field/],
  [{ messages: [user], temperature: 0 }, /temperature/],
  [{ messages: [user, { role: 'system', content: '规则' }] }, /must be the first/],
  [{ messages: [user, result] }, /has no tool call/],
  [{ messages: [user, { ...call, reasoning_content: '' }, user] }, /has no tool message/],
  [{ messages: [user, call, result] }, /reasoning_content/],
  [{ messages: [{ role: 'user', content: [{ type: 'image_url' }] }] }, /only hold text/],
])('a request that strict servers refuse is refused (%#)', async (body, reason) => {
  const model = await startTestModel(['好'], { refusesTemperature: true, needsReasoning: true })
  const response = await fetch(`${model.url}/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${model.settings.AGENT_KEY}` },
    body: JSON.stringify(body),
  })
  expect(response.status).toBe(400)
  expect(await response.text()).toMatch(reason)
})
