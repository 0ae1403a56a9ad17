import { getEventListeners } from 'node:events'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { WorkerMessage } from '../../common/agent/messages'
import { startTestModel } from '../../service/testing'
import type { ScriptedReply } from '../../service/testing-model'
import { DomainRequests } from '../domain-requests'
import { startAgent, type TestAgentOptions } from '../testing'
import { createAgentTools } from '.'

const PENDING = Symbol('no reply')

/** Calls a tool whose request gets the given reply. An `Error` is the main process's failure. */
function callTool(
  name: string,
  args: object,
  reply?: unknown,
  { signal, trigger_source = 'user_click' }: { signal?: AbortSignal; trigger_source?: string } = {},
) {
  const sent: any[] = []
  const requests = new DomainRequests((message: WorkerMessage) => {
    sent.push(JSON.parse(JSON.stringify(message)))
    if (message.type !== 'AgentDomainRequest' || reply === PENDING) return
    const { requestId } = message
    if (reply instanceof Error)
      requests.settle({ requestId, ok: false, error: { code: 'internal', message: reply.message } })
    else requests.settle({ requestId, ok: true, result: reply })
  })
  const tool = createAgentTools(requests).find(tool => tool.name === name)!
  const configurable = { brand_id: 'brand', thread_id: 'thread', trigger_source }
  const settle = (result: unknown) => requests.settle({ requestId: sent[0].requestId, ok: true, result })
  return { sent, answer: tool.invoke(args, { configurable, signal }), settle }
}

const run = { brandId: 'brand', triggerSource: 'user_click' }

describe('a tool', () => {
  test.each([
    ['browser_type', { ref: '1', text: '灯' }, { ref: '1', text: '灯', mode: 'replace', ...run }],
    [
      'browser_wait',
      { condition: 'time', value: ' 50 ', timeout: 9000 },
      { condition: 'time', timeout: 1000, ...run },
    ],
    ['browser_wait', { condition: 'time' }, { condition: 'time', timeout: 5000, ...run }],
    [
      'create_scheduled_task',
      { description: '周报', cron_expression: '0 9 * * 1' },
      {
        brandId: 'brand',
        name: '周报',
        description: '周报',
        prompt: '周报',
        cron_expression: '0 9 * * 1',
        task_type: 'prompt',
        status: 'active',
      },
    ],
    [
      'execute_platform_question_search',
      { platform_codes: ['qwen'], question_ids: ['q'] },
      {
        brand_id: 'brand',
        platform_codes: ['qwen'],
        question_ids: ['q'],
        question_platform_pairs: null,
        origin_run_id: null,
        triggerSource: 'user_click',
      },
    ],
    [
      'search_ai_platform',
      { platform_code: 'qwen', query: '灯' },
      { brand_id: 'brand', platform_code: 'qwen', query: '灯', triggerSource: 'user_click' },
    ],
    ['browser_press_key', { key: 'Enter', ref: '1' }, { key: 'Enter', ref: '1', ...run }],
    ['browser_scroll', { direction: 'up' }, { direction: 'up', amount: 500, ...run }],
    [
      'create_scheduled_task',
      { description: '每周一写', cron_expression: '0 9 * * 1', task_name: '周报', prompt: '写周报' },
      {
        brandId: 'brand',
        name: '周报',
        description: '每周一写',
        prompt: '写周报',
        cron_expression: '0 9 * * 1',
        task_type: 'prompt',
        status: 'active',
      },
    ],
    [
      'update_scheduled_task',
      { task_id: 't', name: '月报', status: 'paused' },
      { brandId: 'brand', task_id: 't', name: '月报', status: 'paused' },
    ],
    [
      'query_db_data',
      { domain: 'article_publishes', filter: { sortBy: 'created_at' } },
      { brandId: 'brand', domain: 'article_publishes', filter: { sortBy: 'created_at' } },
    ],
    [
      'publish_article',
      { filePath: '/knowledge/a.md', platforms: ['a'] },
      { brandId: 'brand', filePath: '/knowledge/a.md', platforms: ['a'], options: { publishDirectly: true } },
    ],
    [
      'knowledge_search',
      { query: '灯', tags: ['产品'] },
      {
        brandId: 'brand',
        query: '灯',
        tags: ['产品'],
        limit: 5,
        runId: expect.any(String),
        source: 'knowledge_search',
      },
    ],
    [
      'sync_domain_data',
      { domain: 'brand_analysis_status', data: '{"workflow_status":"analyzing","analysis_summary":"好"}' },
      { brandId: 'brand', domain: 'brand_analysis_status', data: { workflow_status: 'analyzing' } },
    ],
    [
      'sync_domain_data',
      {
        domain: 'brand_products',
        data: {
          products: [{ name: '灯', description: '', file_name: '灯.md', price_range: null, aliases: null }],
        },
      },
      {
        brandId: 'brand',
        domain: 'brand_products',
        data: {
          products: [
            {
              name: '灯',
              description: '',
              industry: '--',
              file_name: '灯.md',
              local_path: '/knowledge/products/灯.md',
            },
          ],
        },
      },
    ],
    [
      'sync_domain_data',
      { domain: 'brand_identity', data: { aliases: [], keywords: ['灯'], industry: null } },
      { brandId: 'brand', domain: 'brand_identity', data: { aliases: [], keywords: ['灯'] } },
    ],
    [
      'sync_domain_data',
      {
        domain: 'brand_competitors',
        data: { competitors: [{ name: '砚光', description: '', website_url: '', file_name: '砚光.md' }] },
      },
      {
        brandId: 'brand',
        domain: 'brand_competitors',
        data: {
          competitors: [
            {
              name: '砚光',
              description: '',
              website_url: '',
              file_name: '砚光.md',
              local_path: '/knowledge/competitors/砚光.md',
            },
          ],
        },
      },
    ],
    [
      'sync_domain_data',
      { domain: 'scenario_questions', data: { questions: [{ id: 'q', question_content: '哪款灯好？' }] } },
      {
        brandId: 'brand',
        domain: 'scenario_questions',
        data: {
          questions: [{ id: 'q', question_content: '哪款灯好？', source_type: 0, question_type: 0 }],
        },
      },
    ],
  ])('%s %j sends its complete payload', async (name, args, payload) => {
    const { sent, answer } = callTool(name, args, { success: true })
    await answer
    expect(sent.map(request => [request.threadId, request.payload])).toEqual([['thread', payload]])
  })

  const failure = new Error('坏了')
  const hit = { title: '灯', tags: [], content_snippet: '护眼', file_path: 'a.md' }
  const published = [
    { platformCode: 'a', success: true },
    { platformCode: 'b', success: false, error: { message: '未登录' }, imageFailures: [1, 2] },
  ]
  test.each([
    ['browser_click', { ref: '1' }, failure, '{"error":true,"message":"坏了"}'],
    [
      'browser_wait',
      { condition: 'networkidle' },
      { success: false },
      '{"success":true,"warning":"已等待 5000ms',
    ],
    [
      'browser_wait',
      { condition: 'load' },
      { success: false },
      '"等待超时（5000ms）：未能在时限内满足条件 [load]。"',
    ],
    ['browser_wait', { condition: 'text', value: '灯' }, { success: true }, '条件已满足 [text: \\"灯\\"]'],
    ['browser_extract', {}, { markdown: '灯', html: '<p>灯</p>' }, '{"markdown":"灯"}'],
    ['browser_screenshot', {}, { success: false, error: '不行' }, '截图失败：不行'],
    [
      'knowledge_search',
      { query: '灯' },
      [hit, hit],
      'Path: a.md\n\n---\n**2. 灯**\nTags: none\n```\n护眼\n```\n',
    ],
    ['knowledge_search', { query: '灯' }, [], 'No matching knowledge found.'],
    ['update_scheduled_task', { task_id: 't' }, PENDING, '"code":"NO_UPDATES"'],
    ['update_scheduled_task', { task_id: 't', status: 'paused' }, {}, '定时任务「(名称未变)」已更新'],
    ['update_scheduled_task', { task_id: 't', name: '周报' }, { status: 'paused' }, '到时间不会执行'],
    ['update_scheduled_task', { task_id: 't', status: 'deleted' }, { is_default: true }, '不能删除'],
    ['update_scheduled_task', { task_id: 't', prompt: '' }, failure, '"error":"坏了","code":"DB_ERROR"'],
    ['search_ai_platform', { platform_code: 'qwen', query: '' }, PENDING, '必须提供 query'],
    ['sync_domain_data', { domain: 'brand_products', data: '{' }, PENDING, '同步失败: 参数校验错误: data: '],
    [
      'sync_domain_data',
      { domain: 'brand_identity', data: { aliases: Array(21).fill('灯'), keywords: [] } },
      PENDING,
      '同步失败: 参数校验错误: data.aliases: ',
    ],
    [
      'publish_article',
      { filePath: 'a.md', platforms: ['a', 'b'] },
      published,
      '- a: ✅ 成功 — 已发布\n- b: ❌ 失败 — 未登录（2 张图片未上传）\n\n合计：1/2 个平台发布成功。',
    ],
    [
      'publish_article',
      { filePath: 'a.md', platforms: ['a'] },
      [{ platformCode: 'a', success: true, username: '小禾', isInReview: true }],
      '已发布（账号「小禾」）（还在审核，通过后才会公开）',
    ],
    [
      'list_publish_platforms',
      {},
      [{ code: 'a', name: '甲', loginUrl: 'https://a.cn', supported: false }],
      '已注册 1 个投放平台：\n- **甲** (`a`) — 不可用，登录页 https://a.cn',
    ],
  ])('%s %j puts its outcome into words', async (name, args, reply, words) => {
    expect(await callTool(name, args, reply).answer).toContain(words)
  })

  test('a scheduled run creates no task, because its prompt often reads like the wish for one', async () => {
    const args = { description: '每周一总结', cron_expression: '0 9 * * 1' }
    const { answer } = callTool('create_scheduled_task', args, PENDING, { trigger_source: 'cron_job' })
    expect(await answer).toContain('"code":"SCHEDULED_RUN"')
  })

  test.each([
    ['browser_snapshot', {}],
    ['search_ai_platform', { platform_code: 'qwen', query: '灯' }],
    ['execute_platform_question_search', {}],
    ['query_db_data', { domain: 'opportunities' }],
    ['create_scheduled_task', { description: '周报', cron_expression: '0 9 * * 1' }],
    ['update_scheduled_task', { task_id: 't', status: 'paused' }],
  ])('%s gives the model the whole reply', async (name, args) => {
    const reply = { answer: '灯', sources: [{ url: 'https://a.cn' }] }
    expect(await callTool(name, args, reply).answer).toContain(JSON.stringify(reply))
  })

  test.each([
    [published, 'success', '合计：1/2'],
    [published.slice(1), 'error', '- b: ❌ 失败 — 未登录'],
  ])('a publish counts as failed only when no platform took the article', async (reply, status, words) => {
    const args = { filePath: 'a.md', platforms: ['a', 'b'] }
    const call = { type: 'tool_call', id: 'call', name: 'publish_article', args }
    const result = await callTool(call.name, call, reply).answer
    expect(result).toMatchObject({ status, content: expect.stringContaining(words) })
  })

  test.each([
    ['search_ai_platform', { platform_code: 'kimi', query: '灯' }, { success: false, error: '没有密钥' }],
    ['execute_platform_question_search', {}, { summary: '没有可以提问的平台', succeeded: 0 }],
    ['create_scheduled_task', { description: '周报', cron_expression: '0 9 * * 1' }, PENDING],
    ['update_scheduled_task', { task_id: 't' }, PENDING],
  ])(
    '%s reports as a failure when it has done nothing, so that the agent is kept from repeating it',
    async (name, args, reply) => {
      const call = { type: 'tool_call', id: 'call', name, args }
      const result = await callTool(name, call, reply, { trigger_source: 'cron_job' }).answer
      expect(result).toMatchObject({
        status: 'error',
        content: expect.stringMatching(/"success":false|"succeeded":0/),
      })
    },
  )

  test('a sync repairs what it can, and leaves out and reports the other entries', async () => {
    const opportunities = [
      { type: ' THREAT ', title: '甲', description: '长'.repeat(600), extra: 1 },
      { type: 'Risk', title: '乙', description: '' },
      { type: '机会', title: '丙', description: '长'.repeat(500) },
      null,
      '丁',
    ]
    const { sent, answer } = callTool('sync_domain_data', {
      domain: 'opportunities',
      data: { opportunities },
    })
    expect(JSON.parse(await answer)).toMatchObject({
      message: '同步完成，其中成功 2 项，忽略 3 项',
      synced_count: 2,
      failed_count: 3,
      warnings: [{ index: 1, reason: expect.stringMatching(/^type: /) }, { index: 3 }, { index: 4 }],
    })
    const defaults = { severity: 'medium', status: 'new' }
    expect(sent[0].payload.data.opportunities).toEqual([
      { type: 'risk', title: '甲', description: `${'长'.repeat(480)}... [auto-truncated]`, ...defaults },
      { type: 'opportunity', title: '丙', description: '长'.repeat(500), ...defaults },
    ])
  })

  test('stops its work in the main process when the run stops', async () => {
    const run = new AbortController()
    const { sent, answer } = callTool('publish_article', { filePath: 'a', platforms: [] }, PENDING, run)
    await expect.poll(() => sent.length).toBe(1)
    run.abort()
    await answer.catch(() => {})
    expect(sent[1]).toMatchObject({ type: 'AgentDomainAbort', requestId: sent[0].requestId })
    expect(getEventListeners(run.signal, 'abort')).toEqual([])
  })
})

describe('a request without a reply', () => {
  beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
  afterEach(() => void vi.useRealTimers())

  const minutes = 60_000
  test.each([
    ['browser_snapshot', {}, 2],
    ['browser_wait', { condition: 'text', value: '灯', timeout: 60_000 }, 1],
    ['query_db_data', { domain: 'opportunities' }, 1],
    ['publish_article', { filePath: 'a.md', platforms: ['a'] }, 4],
  ])('by %s %j has %i min, and is then stopped and reported', async (name, args, patience) => {
    const { sent, answer } = callTool(name, args, PENDING)
    await vi.advanceTimersByTimeAsync(patience * minutes)
    expect(sent).toHaveLength(1)
    await vi.advanceTimersByTimeAsync(5 * minutes)
    expect(sent[1]).toEqual({
      type: 'AgentDomainAbort',
      requestId: sent[0].requestId,
      method: sent[0].method,
    })
    expect(await answer).toMatch(/请求超时：.* 秒内没有完成/)
    expect(vi.getTimerCount()).toBe(0)
  })

  test('to publish an article is not reported as a failure, because the article may be online', async () => {
    const { answer } = callTool('publish_article', { filePath: 'a.md', platforms: ['a'] }, PENDING)
    await vi.advanceTimersByTimeAsync(6 * minutes)
    expect(await answer).toMatch(/^(?!.*失败).*可能已经发布/)
  })

  test('for many questions is stopped after twelve hours and still gives what it has', async () => {
    const { sent, answer, settle } = callTool('execute_platform_question_search', {}, PENDING)
    await vi.advanceTimersByTimeAsync(12 * 60 * minutes - 1)
    expect(sent).toHaveLength(1)
    await vi.advanceTimersByTimeAsync(4 * minutes)
    expect(sent[1]).toMatchObject({ type: 'AgentDomainAbort' })
    settle({ interrupted: true })
    expect(await answer).toBe('{"interrupted":true}')
    expect(vi.getTimerCount()).toBe(0)
  })

  test('for a takeover of the browser leaves the user all day', async () => {
    const { sent, answer, settle } = callTool('browser_takeover', { reason: '请登录' }, PENDING)
    await vi.advanceTimersByTimeAsync(24 * 60 * minutes)
    expect(sent).toHaveLength(1)
    settle({ title: '首页' })
    expect(await answer).toBe('{"title":"首页"}')
  })
})

describe.each(['the agent', 'a sub-agent'])('%s', caller => {
  /** Has the model make the calls in one turn. Returns the results that its next request holds. */
  async function resultsOf(
    calls: NonNullable<ScriptedReply['toolCalls']>,
    serve?: TestAgentOptions['serve'],
  ) {
    const toolCalls = calls.map((call, index) => ({ ...call, id: `call_${index}` }))
    const delegate = { name: 'task', args: { description: '去做', subagent_type: 'general-purpose' } }
    const work = [{ toolCalls }, '好']
    const script = caller === 'the agent' ? work : [{ toolCalls: [delegate] }, ...work, '好']
    const model = await startTestModel(script, { asProxy: true })
    const agent = await startAgent(model.url, { serve })
    onTestFinished(agent.stop)
    await agent.prompt('做').completion
    expect((await agent.messages()).at(-1).content).toBe('好')
    const { messages } = model.requests[caller === 'the agent' ? 1 : 2].body
    return toolCalls.map(({ id }): any => messages.find(({ tool_call_id }) => tool_call_id === id)?.content)
  }

  test('gets a text for every call with rubbish, and goes on', async () => {
    const tools = createAgentTools(new DomainRequests(() => {}))
    for (const value of [undefined, [{ a: null }], '长'.repeat(3000)]) {
      const calls = tools.map(({ name, schema }) => {
        const [field = 'unknown'] = Object.keys(Object(schema).shape)
        return { name, args: { [field]: value } }
      })
      const results = await resultsOf(calls)
      expect(results).toEqual(calls.map(() => expect.stringMatching(/./)))
      expect(results[calls.findIndex(({ name }) => name === 'query_db_data')]).toMatch(/^Error: .*domain/s)
    }
  })

  test('is told when arguments are no JSON, and its other calls run', async () => {
    const unparsed = { name: 'browser_snapshot', args: 'ref=1' }
    const refusal = expect.stringContaining('不是有效的 JSON')
    expect(await resultsOf([unparsed])).toEqual([refusal])
    expect(await resultsOf([{ name: 'browser_status', args: '' }, unparsed])).toEqual([
      expect.stringContaining('"ok":true'),
      refusal,
    ])
  })

  test('sees a large screenshot as an image', async () => {
    const screenshot_base64 = 'A'.repeat(400_000)
    const reply = {
      success: true,
      screenshot_path: '/screenshots/a.png',
      screenshot_base64,
      width: 4,
      height: 3,
    }
    const [parts] = await resultsOf([{ name: 'browser_screenshot' }], method =>
      method === 'browserScreenshot' ? reply : undefined,
    )
    expect(parts[0].text).toContain('路径 /screenshots/a.png，尺寸 4x3')
    // A failure would print the whole picture.
    const { type, image_url } = parts[1]
    expect([type, image_url.url === `data:image/png;base64,${screenshot_base64}`]).toEqual([
      'image_url',
      true,
    ])
  })
})
