import { expect, test } from 'vitest'
import { defaultCronTasks } from '../../main/db/default-cron-tasks'
import { callApi, startTestService } from '../testing'

async function openPractice(settings: Record<string, string> = {}) {
  const service = await startTestService({ settings })
  const { accountId, access_token: token } = await service.signUp('lin')
  for (const [brand_id, brand_name] of Object.entries({ practice: '禾烛', real: '澄杉' }))
    service.putBrand(accountId, { brand_id, brand_name, status: 'active', website_url: null })
  const ask = (messages: object[], velmora_brand_id = 'practice', as = token, fields = {}): Promise<any> =>
    callApi(service, 'v1/llm/chat/completions', {
      token: as,
      json: { messages, velmora_brand_id, ...fields },
    })

  /** Plays the agent: answers each tool call with the given result until the model replies with text. */
  async function converse(texts: string[], results: Record<string, unknown> = {}) {
    const messages: object[] = texts.map(content => ({ role: 'user', content }))
    const calls = []
    for (;;) {
      const { message } = (await ask(messages)).choices[0]
      if (!message.tool_calls) {
        expect(message.content).toMatch(new RegExp(`练习模型.*不理解.*${service.url}/dashboard`))
        return { calls, text: message.content as string }
      }
      messages.push(message)
      for (const { id, function: call } of message.tool_calls) {
        calls.push([call.name, JSON.parse(call.arguments)])
        messages.push({ role: 'tool', tool_call_id: id, content: JSON.stringify(results[call.name]) })
      }
    }
  }
  return { service, ask, converse }
}

test('the first message stores competitors and three questions, unless the brand has questions', async () => {
  const { converse } = await openPractice()
  const first = (sync_domain_data: unknown, query_db_data: object[] = []) =>
    converse(['请进行品牌初始化分析'], { query_db_data, sync_domain_data })

  const { calls, text } = await first({ success: true })
  expect(calls.slice(1)).toMatchObject([
    ['sync_domain_data', { domain: 'brand_competitors', data: { competitors: [{ name: '砚光' }, {}] } }],
    ['sync_domain_data', { domain: 'scenario_questions', data: { questions: [{}, {}, {}] } }],
  ])
  expect(text).toMatch(/保存了.*开始跟踪/s)
  expect((await first('同步失败: 磁盘已满')).text).toMatch(/^练习数据没有保存成功.*磁盘已满/)
  expect((await first({ success: true }, [{ question_content: '台灯？' }])).calls).toHaveLength(3)

  const renamed = await converse(['你好', '开始跟踪'], {
    execute_platform_question_search: { success: false, error: '品牌下没有配置问题' },
    query_db_data: [],
    sync_domain_data: { success: true },
  })
  expect(renamed.text).toMatch(/保存了.*开始跟踪/s)
})

test.each([
  [['你好', '开始跟踪'], { summary: '成功: 3', succeeded: 3 }, /^成功: 3.*AI 洞察/s],
  [[defaultCronTasks[0].prompt], { summary: '未启用平台', succeeded: 0 }, /^未启用平台\s+这次没有得到回答/],
  [['开始跟踪'], { succeeded: 0, skippedPlatforms: ['practice'] }, /^练习平台还没有登录.*立即接管/s],
  [['开始跟踪'], { success: false, error: '浏览器正忙' }, /^跟踪没有完成：浏览器正忙/],
])('%j runs the question search and reports its outcome', async (texts, result, expected) => {
  const { converse } = await openPractice()
  expect(await converse(texts, { execute_platform_question_search: result })).toEqual({
    calls: [['execute_platform_question_search', {}]],
    text: expect.stringMatching(expected),
  })
})

test('anything else gets the figures, or else what it can do; titles, other brands, or practice turned off, get no answer', async () => {
  const { ask, converse } = await openPractice()
  expect(await converse(['你好', defaultCronTasks[3].prompt])).toMatchObject({
    text: expect.stringMatching(/^我只会做两件事/),
  })
  const figures = { ai_conversation_count: 1, brand_mention_rate: 100, top_mind_rate: 50 }
  const query_db_data = { ...figures, emotional_score: 10, conversation_total_count: 3 }
  const { text } = await converse(['你好', '分析品牌的表现'], { query_db_data })
  expect(text).toMatch(/3 条.*推荐类 1 条.*100%.*50%.*10 \/ 10/s)

  const hello = [{ role: 'user', content: '禾烛怎么样？' }]
  const off = await openPractice({ PRACTICE: 'off' })
  for (const purpose of [
    { velmora_usage_source: 'title_generation' },
    { response_format: { type: 'json_object' } },
  ])
    expect(await ask(hello, 'practice', undefined, purpose)).toMatchObject({ code: 'LLM_NOT_CONFIGURED' })
  for (const reply of [await ask(hello, 'real'), await ask(hello, 'unknown'), await off.ask(hello)])
    expect(reply).toMatchObject({ status: 400, code: 'LLM_NOT_CONFIGURED' })
})

test('whoever asks for a scheduled task learns of the built-in ones', async () => {
  const { converse } = await openPractice()
  const { calls, text } = await converse(['请帮我创建一个定时任务。'])
  expect([calls, text]).toEqual([[], expect.stringMatching(/^我不会创建定时任务.*内置的任务/)])
})

test('an account that signs in later can practise with the brand too', async () => {
  const { service, ask } = await openPractice()
  const { access_token } = await service.signUp('chen')
  const reply = await ask([{ role: 'user', content: '开始跟踪' }], 'practice', access_token)
  expect(reply.choices?.[0].message.tool_calls).toHaveLength(1)
})
