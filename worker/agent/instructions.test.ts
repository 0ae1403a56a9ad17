import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTestModel } from '../../service/testing'
import { startAgent } from '../testing'

const skillsDir = join(import.meta.dirname, '../../main/skills')

interface Message {
  role: string
  content: string | { text: string }[]
}

// Shows in review what a change does to the agent's instructions. "npm test -- worker/agent/instructions -u" updates the file.
test('an ordinary question, a sub-agent and a scheduled run get the instructions in instructions.txt', async () => {
  vi.useFakeTimers({ now: new Date(2026, 0, 5, 8), toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const delegation = {
    name: 'task',
    args: { subagent_type: 'general-purpose', description: '# 查价格\n查 R600 的价格。' },
  }
  const model = await startTestModel([{ toolCalls: [delegation] }, '2399 元', '好', '好', '好'], {
    asProxy: true,
  })
  const agent = await startAgent(model.url, { skillsDir })
  onTestFinished(agent.stop)

  await agent.prompt('R600 多少钱？').completion
  const task = { trigger_source: 'cron_job', task_name: '每周提及总结' }
  for (const configurable of [task, {}])
    await agent.startRun('scheduled', {
      input: { messages: [{ role: 'user', content: '总结上周的提及情况' }] },
      config: { configurable },
      brandId: 'brand-1',
    }).completion

  const [question, subAgent, , scheduledRun, repeatedRun] = model.requests.map(
    ({ body }) => body.messages as Message[],
  )
  const text = describeNewParagraphs({
    普通提问: question,
    子智能体: subAgent,
    定时任务: scheduledRun,
    用户重做定时任务: repeatedRun,
  })
  await expect(text).toMatchFileSnapshot('instructions.txt')
})

/** Leaves out the paragraphs that an earlier conversation has shown. */
function describeNewParagraphs(conversations: Record<string, Message[]>) {
  const seen = new Set<string>()
  const describe = ({ role, content }: Message) => {
    const text = typeof content === 'string' ? content : content.map(part => part.text).join('')
    const paragraphs = text.split(/\n{2,}/).map(paragraph => (seen.has(paragraph) ? '（同上）' : paragraph))
    for (const paragraph of paragraphs) seen.add(paragraph)
    return `--- ${role}\n\n${paragraphs.filter((part, index) => part !== paragraphs[index - 1]).join('\n\n')}\n\n`
  }
  return Object.entries(conversations)
    .map(([title, messages]) => `===== ${title} =====\n\n${messages.map(describe).join('')}`)
    .join('')
}
