import { startScriptedModel } from '../service/testing-model'
import { log } from '../worker/log'
import { startAgent } from '../worker/testing'
import { median } from './support/figures'
import { report } from './support/report'

const QUESTIONS = 500
const RUNS = 5
const PARAGRAPH = '净水器的滤芯寿命长，出水快，选购时要看售后服务。'.repeat(8)
/** Models that think refuse a history whose answers have no reasoning. */
const REASONING = { reasoning_content: '用户关心滤芯，我先看页面。' }
const PICTURE = `data:image/png;base64,${'iVBORw0KGgo'.repeat(30_000)}`

/** The agent's processor time for a question at the end of a conversation of 2,000 messages with 50 screenshots. */
export default async function longHistory() {
  log.info = () => {}
  const model = await startScriptedModel(() => '好', { asProxy: true, withoutTools: '摘要' })
  const agent = await startAgent(model.url)
  await agent.prompt('你好').completion
  const turns = Array.from({ length: QUESTIONS }, (_, number) => {
    const id = `q${number}`
    const picture = [{ type: 'image_url', image_url: { url: PICTURE } }]
    const tool_calls = [{ id: `${id}call`, name: 'browser_screenshot', args: {} }]
    return [
      { id, type: 'human', content: `滤芯怎么选？第 ${number} 问` },
      { id: `${id}look`, type: 'ai', content: '', tool_calls, additional_kwargs: REASONING },
      {
        id: `${id}seen`,
        type: 'tool',
        tool_call_id: `${id}call`,
        content: number % 10 ? PARAGRAPH : picture,
      },
      { id: `${id}answer`, type: 'ai', content: PARAGRAPH, additional_kwargs: REASONING },
    ]
  })
  for (let at = 0; at < QUESTIONS; at += 25)
    await agent.updateState('thread', { messages: turns.slice(at, at + 25).flat() })

  const times: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const before = process.cpuUsage()
    await agent.prompt('现在呢？').completion
    const { user, system } = process.cpuUsage(before)
    times.push((user + system) / 1000)
  }
  await agent.stop()
  await model.stop()
  const refused = model.requests.find(({ refusal }) => refusal)
  if (refused) throw new Error(refused.refusal)
  report('a question after 2,000 messages', `${median(times)} ms of processor time`)
}
