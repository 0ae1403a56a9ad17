// A conversation through the real model proxy, with a scripted model that refuses what each provider refuses.
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { AI_PLATFORMS } from '../common/ai-platforms'
import { startTestModel, startTestService, temporaryFolder } from '../service/testing'
import type { ModelRequest, Turn } from '../service/testing-model'
import { startAgent } from './testing'

const forever = new Promise(() => {})
const look = {
  reasoning: '先看看目录',
  toolCalls: [{ name: 'ls' }, { name: 'glob', args: { pattern: '*' } }],
}
const delegate = {
  reasoning: ['交给', '别人'],
  toolCalls: [{ name: 'task', args: { description: '# 调研', subagent_type: 'general-purpose' } }],
}
const answer = { reasoning: '想好了', text: '好' }
const tooLong = { status: 400, message: "This model's maximum context length is 65536 tokens" }

function reply({ body }: ModelRequest): Turn {
  const last = body.messages.at(-1)!
  const isSubAgent = !body.tools?.some(tool => tool.function.name === 'task')
  if (!body.tools) return '摘要'
  if (last.role === 'tool') return answer
  if (isSubAgent) return look
  const isSummarised = JSON.stringify(body.messages).includes('摘要')
  const prompt = String(last.content)
  if (prompt === '看') return look
  if (prompt === '委派') return delegate
  if (prompt === '停') return { reasoning: '想', text: '说到一半', holdUntil: forever }
  if (prompt === '欠费') return { status: 402, message: 'Insufficient balance' }
  if (prompt === '断开') return { reasoning: '想', text: '写到', breakOff: true }
  if (prompt.includes('接着写')) return { reasoning: '再想', text: '一半' }
  if (prompt === '太长' && !isSummarised) return tooLong
  return prompt === '不假思索' ? '好' : answer
}

test.each(AI_PLATFORMS)('$code never refuses a request of a long conversation', async ({ code }) => {
  const model = await startTestModel(reply, { provider: code })
  const folder = temporaryFolder()

  async function converse(prompts: string[]) {
    const service = await startTestService({ settings: model.settings })
    const { access_token } = await service.signUp('lin')
    const agent = await startAgent(`${service.url}/api/v1/llm`, {
      getAccessToken: () => access_token,
      checkpointerDbPath: join(folder, 'checkpointer.db'),
      storeDbPath: join(folder, 'store.db'),
    })
    onTestFinished(agent.stop)
    agent.listen()
    for (const prompt of prompts) {
      const { completion } = agent.prompt(prompt)
      if (prompt === '停') {
        await expect.poll(() => agent.streamedText()).toContain('说到一半')
        await agent.stopRun('thread')
      }
      await completion
    }
    return (await agent.messages()).filter(({ type }) => type === 'ai').map(({ content }) => content)
  }

  await converse(['看', '欠费', '聊', '委派', '停'])
  const answers = await converse(['聊', '断开', '看', '不假思索', '太长', '看', '聊'])

  expect(model.requests.flatMap(({ refusal }) => refusal ?? [])).toEqual([])
  expect(answers.filter(Boolean)).toEqual([
    '好',
    '好',
    '好',
    '说到一半',
    '好',
    '写到一半',
    '好',
    '好',
    '好',
    '好',
    '好',
  ])
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('摘要')
  // A missing reasoning would have switched thinking off for the rest of the conversation.
  const switches = model.requests.flatMap(({ body }) => (body.tools && body.thinking) ?? [])
  expect(switches).toEqual([])
})
