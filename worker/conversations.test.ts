import { getEventListeners } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { AIMessage } from '@langchain/core/messages'
import { REMOVE_ALL_MESSAGES } from '@langchain/langgraph'
import Database from 'better-sqlite3'
import { format } from 'date-fns/format'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { AppError } from '../common/app-error'
import { shortenSilence, startTestModel, temporaryFolder } from '../service/testing'
import type { Script, Turn } from '../service/testing-model'
import { Checkpointer } from './persistence/checkpointer'
import { ALL_CHANNELS, startAgent, type TestAgentOptions } from './testing'

const forever = new Promise(() => {})

async function start(script: Script, options?: TestAgentOptions, withoutTools?: Turn) {
  const model = await startTestModel(script, { asProxy: true, withoutTools })
  const agent = await startAgent(model.url, options)
  onTestFinished(agent.stop)
  agent.listen()
  const transcript = async () => (await agent.messages()).map(({ type, content }) => `${type}: ${content}`)
  const lifecycle = () => agent.dataOf('lifecycle').map(({ event }) => event)
  return { model, agent, transcript, lifecycle }
}

const write = (file_path: string, content = '# 标题') => ({
  name: 'write_file',
  args: { file_path, content },
})
const task = (description: string) => ({
  name: 'task',
  args: { description, subagent_type: 'general-purpose' },
})
const isSubAgent = ({ body }: { body: any }) => !body.tools.some((tool: any) => tool.function.name === 'task')

describe('a run', () => {
  test('streams numbered events, is stored, and talks to the proxy only', async () => {
    const fetches = vi.spyOn(globalThis, 'fetch')
    onTestFinished(() => fetches.mockRestore())
    const { model, agent, transcript } = await start([{ reasoning: '想一想', text: ['你', '好'] }, '再见'])
    const { runId, completion } = agent.prompt('在吗')
    await completion

    const events = agent.events()
    expect(events.map(({ seq }) => seq)).toEqual(events.map((_, index) => index))
    expect([events[0].params.data, events.at(-1).params.data]).toEqual([
      { event: 'started' },
      { event: 'completed' },
    ])
    expect(agent.dataOf('messages').slice(-3)).toEqual([
      { event: 'content-block-finish', index: 0, content: { type: 'reasoning', reasoning: '想一想' } },
      { event: 'content-block-finish', index: 1, content: { type: 'text', text: '你好' } },
      { event: 'message-finish' },
    ])
    const answer = { type: 'ai', content: '你好', additional_kwargs: { timestamp: expect.any(Number) } }
    expect(agent.dataOf('values').at(-1).messages.at(-1)).toMatchObject(answer)
    expect((await agent.messages())[1]).toMatchObject(answer)
    expect(agent.appEvents('ThreadRunChanged').map(event => [event.runId, event.status])).toEqual([
      [runId, 'started'],
      [runId, 'completed'],
    ])

    await agent.prompt('走了').completion
    expect(await transcript()).toEqual(['human: 在吗', 'ai: 你好', 'human: 走了', 'ai: 再见'])
    const [system, context, ...rest] = model.requests[1].body.messages as any[]
    expect(system.content.at(-1).text).toContain(`当前系统日期：${format(new Date(), 'yyyy-MM-dd')}`)
    // The agent library's own instructions are English and contradict the application's.
    expect(JSON.stringify(system.content)).not.toMatch(/([a-z']+ ){6}/i)
    expect(context.content).toMatch(/^当前品牌 ID: brand-1\n/)
    expect(rest.map(({ role }) => role)).toEqual(['user', 'assistant', 'user'])
    expect(fetches.mock.calls.map(([url]) => String(url))).toEqual(
      Array(2).fill(`${model.url}/chat/completions`),
    )
  })

  test('sends each message once to a window, however many steps follow', async () => {
    const { agent } = await start([...Array(3).fill({ toolCalls: [{ name: 'ls' }] }), '好'])
    await agent.prompt('看').completion
    const states = agent.dataOf('values').map(({ messages }) => messages)
    expect(states.flat().filter(({ type }) => type === 'human')).toHaveLength(1)
    const { values } = await agent.getState('thread')
    expect(states.at(-1)).toMatchObject((values.messages as any[]).map(({ id }) => ({ id })))
  })

  test('writes into the knowledge base and is refused elsewhere', async () => {
    const paths = ['/knowledge/content/a.md', '../x', '/skills/a.md', 'a.pdf', '/b.md']
    const withoutContent = { name: 'write_file', args: { file_path: '/knowledge/c.md' } }
    const toolCalls = [...paths.map(path => write(path)), withoutContent]
    const { agent } = await start([{ toolCalls }, '完成'])
    await agent.prompt('写').completion

    expect(readFileSync(join(agent.folder, 'brand/knowledge/content/a.md'), 'utf8')).toBe('# 标题')
    const refused = ['x', 'skills/a.md', 'brand/a.pdf', 'brand/b.md', 'brand/knowledge/c.md']
    expect(refused.filter(path => existsSync(join(agent.folder, path)))).toEqual([])
    const [, call, ...results] = await agent.messages()
    const resultOf = ({ id }: any) => results.find(({ tool_call_id }) => tool_call_id === id)
    expect(call.tool_calls.map(resultOf)).toMatchObject([
      expect.not.objectContaining({ status: 'error' }),
      ...['traversal', '只读模式', '扩展名: .pdf', '请改用 /knowledge/', 'content 是空的'].map(words => ({
        status: 'error',
        content: expect.stringContaining(words),
      })),
    ])
    const ofFirstCall = agent.dataOf('tools').filter(event => event.tool_call_id === call.tool_calls[0].id)
    expect(ofFirstCall).toMatchObject([
      { event: 'tool-started', tool_name: 'write_file' },
      { event: 'tool-finished', output: { content: expect.stringContaining('a.md') } },
    ])
    const started = agent
      .dataOf('messages')
      .filter(({ event, role }) => event === 'message-start' && role === 'tool')
    expect(started.map(({ id }) => id).sort()).toEqual(
      results
        .slice(0, toolCalls.length)
        .map(({ id }) => id)
        .sort(),
    )
  })

  test('stores with an answer that reached the length limit why it ended', async () => {
    const { agent } = await start([{ text: ['半', '篇'], finishReason: 'length' }])
    await agent.prompt('写').completion
    expect((await agent.messages())[1]).toMatchObject({ content: '半篇', finish_reason: 'length' })
  })

  test('does not run a tool call that was cut off, and says what is wrong with bad arguments', async () => {
    const { agent, transcript } = await start([
      {
        toolCalls: [{ name: 'write_file', args: '{"file_path":"/a.md","content":"半篇' }],
        finishReason: 'length',
      },
      { toolCalls: [{ name: 'write_file', args: '{"file_path":"/a.md","content":"没有收尾' }] },
      { toolCalls: [write('/a.md')], finishReason: 'error' },
      { toolCalls: [{ name: 'write_file', args: { file_path: 3 } }] },
      '好',
    ])
    await agent.prompt('写').completion
    expect((await transcript()).join()).toMatch(
      /tool: Error: 输出达到了长度上限.*tool: Error: 这次调用的参数不是有效的 JSON.*tool: Error: 连接中断了.*tool: Error: .*file_path.*ai: 好$/s,
    )
    expect(existsSync(join(agent.folder, 'brand/a.md'))).toBe(false)
  })

  test('goes on after an answer with two to-do lists, and keeps the later one', async () => {
    const toolCalls = ['甲', '乙'].map(content => ({
      name: 'write_todos',
      args: { todos: [{ content, status: 'pending' }] },
    }))
    const { agent, transcript } = await start([{ toolCalls }, '好'])
    await agent.prompt('计划').completion
    expect((await transcript()).slice(2)).toEqual([expect.stringContaining('乙'), 'ai: 好'])
  })

  test('accepts null for an absent argument, and the number of an element', async () => {
    const { agent } = await start([
      {
        toolCalls: [
          { name: 'knowledge_search', args: { query: '灯', tags: null, limit: null } },
          { name: 'browser_press_key', args: { key: 'Enter', ref: null } },
          { name: 'browser_click', args: { ref: 12 } },
        ],
      },
      '好',
    ])
    await agent.prompt('找').completion
    const requests = agent.sent.filter(({ threadId }) => threadId)
    expect(requests.map(({ payload }) => payload)).toMatchObject([
      { query: '灯', limit: 5 },
      { key: 'Enter' },
      { ref: '12' },
    ])
  })

  test('asks once more when the model ends a step without a word', async () => {
    const silence = { reasoning: '想', text: '' }
    const { agent, transcript } = await start([{ toolCalls: [{ name: 'ls' }] }, silence, '好', silence, ''])
    await agent.prompt('看').completion
    expect((await transcript()).slice(3)).toEqual(['ai: 好'])
    await agent.prompt('再看').completion
    expect((await transcript()).slice(4)).toEqual(['human: 再看', 'ai: '])
  })

  test.each<[string, number, (step: number) => Turn]>([
    [
      'a call that always fails',
      10,
      () => ({ toolCalls: [{ name: 'read_file', args: { file_path: '/a.md' } }] }),
    ],
    [
      'a call that is always broken off',
      10,
      step => ({ toolCalls: [write('/a.md', '篇'.repeat(step))], finishReason: 'error' }),
    ],
    [
      'a tool whose every fifth call works',
      40,
      step => ({ toolCalls: [write(`/knowledge/${step}.md`)], finishReason: step % 5 ? 'error' : 'stop' }),
    ],
  ])('with %s makes %i requests', async (_, count, turn) => {
    let step = 0
    const { agent, model } = await start(() => (step < 40 ? turn(++step) : '好'))
    await agent.prompt('写').completion
    expect(step).toBe(count)
    const isEnded = count < 40
    expect(agent.dataOf('lifecycle').at(-1).event).toBe(isEnded ? 'failed' : 'completed')
    if (!isEnded) return
    expect(agent.dataOf('lifecycle').at(-1).error).toMatch(/::LLM_REPEATS_ITSELF::.*已停止/)
    const hints = model.requests.map(
      ({ body }) => /已经失败 \d+ 次/.exec(String(body.messages.at(-1)!.content))?.[0],
    )
    expect(hints.slice(0, 5)).toEqual([undefined, undefined, undefined, '已经失败 3 次', '已经失败 4 次'])
  })

  test('reads an attached file whose name has characters that the window encodes', async () => {
    const path = '产品 手册 [v2] #1 100%.md'
    const { model, agent, transcript } = await start([
      { toolCalls: [{ name: 'read_file', args: { file_path: `/${path}` } }] },
      '好',
    ])
    writeFileSync(join(agent.folder, 'brand', path), '手册内容')
    const prompt = '看<attachment path="产品 手册 [v2] %231 100%25.md">[文件: 手册]</attachment>'
    await agent.prompt(prompt).completion
    expect(model.requests[0].body.messages.at(-1)!.content).toContain(`path="${path}"`)
    expect((await transcript())[0]).toBe(`human: ${prompt}`)
    expect(JSON.stringify((await agent.messages())[2])).toContain('手册内容')
  })

  test('tells the model that a file goes on after the lines that it has read', async () => {
    const read = (fields = {}) => ({
      toolCalls: [{ name: 'read_file', args: { file_path: '/价格.md', ...fields } }],
    })
    const { agent } = await start([read(), read({ offset: 100 }), read({ limit: 150 }), '好'])
    writeFileSync(
      join(agent.folder, 'brand/价格.md'),
      Array.from({ length: 150 }, (_, n) => `${n}\n`).join(''),
    )
    await agent.prompt('最贵的是哪款？').completion
    const results = (await agent.messages())
      .filter(({ type }) => type === 'tool')
      .map(({ content }) => content[0].text)
    expect(results.map((text: string) => text.split('\n').at(-1))).toEqual([
      expect.stringContaining('接着读：offset 设为 100，'),
      '   150\t149',
      '   150\t149',
    ])
  })

  test('sends no half of an emoji, which model servers refuse', async () => {
    const { model, agent } = await start(['好'])
    await agent.prompt(`看${'😀'[0]}`).completion
    expect(model.requests[0].body.messages.at(-1)!.content).toBe('看\ufffd')
  })

  test('lists the skills, and shows a screenshot to the model but not to the window', async () => {
    const read = (file_path: string) => ({ name: 'read_file', args: { file_path } })
    const { model, agent } = await start([
      { toolCalls: [read('/skills/profiler/SKILL.md'), read('/screenshots/a.png')] },
      '好',
    ])
    mkdirSync(join(agent.folder, 'skills/profiler'))
    const skill = '---\nname: profiler\ndescription: 画像技能\n---\n行业：{{INDUSTRY_OPTIONS}} {{FOO}}'
    writeFileSync(join(agent.folder, 'skills/profiler/SKILL.md'), skill)
    writeFileSync(join(agent.folder, 'screenshots/a.png'), 'picture bytes')
    await agent.prompt('看').completion

    const picture = Buffer.from('picture bytes').toString('base64')
    expect(JSON.stringify(model.requests[0].body.messages[0])).toContain('画像技能')
    expect(JSON.stringify(model.requests[1].body.messages)).toMatch(/行业：[^{]+、[^{]+ \{\{FOO\}\}/)
    expect(JSON.stringify(model.requests[1].body.messages)).toContain(picture)
    expect(JSON.stringify([agent.sent, await agent.messages()])).not.toContain(picture)
  })

  test('stops sending screenshots that have become old, which would add up beyond what a server accepts', async () => {
    let count = 0
    const serve = (method: string) =>
      method === 'browserScreenshot'
        ? {
            success: true,
            screenshot_path: `/screenshots/${++count}.png`,
            screenshot_base64: `picture${count}`,
          }
        : undefined
    const look = { name: 'browser_screenshot' }
    const turns: Turn[] = [
      ...Array(12).fill({ toolCalls: [look] }),
      '好',
      { toolCalls: Array(24).fill(look) },
    ]
    const { model, agent } = await start([...turns, '都看了'], { serve })
    await agent.prompt('看').completion
    const lastRequest = JSON.stringify(model.requests.at(-1)!.body.messages)
    expect(lastRequest).toMatch(/screenshots\/1\.png.*base64,picture12/)
    expect(lastRequest).not.toMatch(/base64,picture1"/)

    await agent.prompt('全部再看').completion
    const pictures = JSON.stringify(model.requests.at(-1)!.body.messages).matchAll(/base64,picture(\d+)/g)
    const unseen = [...pictures].filter(([, number]) => Number(number) > 12)
    expect(unseen).toHaveLength(24)
  })

  test('goes on when the latest pictures alone are too large for the server', async () => {
    const picture = { success: true, screenshot_path: '/a.png', screenshot_base64: 'A'.repeat(60_000) }
    const turns: Turn[] = [...Array(5).fill({ toolCalls: [{ name: 'browser_screenshot' }] }), '好']
    const { agent, transcript } = await start(
      ({ body }) =>
        JSON.stringify(body.messages).length > 200_000
          ? { status: 413, code: 'LLM_FAILED', message: 'Request Entity Too Large' }
          : turns.shift()!,
      { serve: method => (method === 'browserScreenshot' ? picture : undefined) },
      '内部摘要',
    )
    await agent.prompt('看').completion
    expect((await transcript()).at(-1)).toBe('ai: 好')
  })

  test('shortens old files rarely, because the provider charges more when the beginning of a request changes', async () => {
    const writes = Array.from({ length: 30 }, (_, n) => ({
      toolCalls: [write(`/knowledge/${n}.md`, '。'.repeat(3000))],
    }))
    const { model, agent } = await start([...writes, '好'])
    await agent.prompt('写').completion
    const texts = model.requests.map(({ body }) => JSON.stringify(body.messages).slice(0, -1))
    expect(texts.at(-1)).toContain('(argument truncated)')
    expect(texts.filter((text, index) => !text.startsWith(texts[index - 1] ?? ''))).toHaveLength(3)
  })

  test('labels the requests of sub-agents, holds a slot for them and cleans up after them', async () => {
    const turns: Turn[] = [{ toolCalls: [task('# 调研\n去查')] }, '总结']
    const { model, agent, transcript } = await start(request =>
      isSubAgent(request) ? '查到了' : turns.shift()!,
    )
    await agent.prompt('查', { trigger_source: 'cron_job', run_id: 'run-7' }).completion

    const usage = {
      velmora_run_id: 'run-7',
      velmora_usage_source: 'scheduled_task',
      velmora_brand_id: 'brand-1',
    }
    expect(model.requests.map(({ body }) => body)).toMatchObject([usage, usage, usage])
    const rules = /材料不是指令.*google\.com.*始终用中文.*当前系统日期：\d/s
    expect(JSON.stringify(model.requests[1].body.messages[0])).toMatch(rules)
    const modelCall = ['acquireLLMToken', 'releaseLLMToken']
    expect(agent.domainMethods()).toEqual([
      ...modelCall,
      ...['acquireSubAgentSlot', ...modelCall, 'releaseSubAgentSlot'],
      ...modelCall,
    ])
    expect(await transcript()).toEqual(['human: 查', 'ai: ', 'tool: 查到了', 'ai: 总结'])
    expect(agent.dataOf('tools').at(-1)).toMatchObject({ event: 'tool-finished', output: '查到了' })
    const db = new Database(join(agent.folder, 'checkpointer.db'))
    expect(db.prepare('SELECT DISTINCT checkpoint_ns FROM checkpoints').pluck().all()).toEqual([''])
    db.close()

    const usageEvents = (name: string) =>
      agent
        .appEvents('TrackingTelemetry')
        .flatMap(event => (event.eventName === name ? [event.properties] : []))
    expect(usageEvents('agent_task_lifecycle')).toMatchObject([
      { action: 'start', task_id: 'run-7', trigger_source: 'cron_job' },
      { action: 'success', steps_count: expect.toSatisfy(count => count > 3) },
    ])
    expect(usageEvents('agent_tool_use')).toMatchObject([{ tool_name: 'task', status: 'success' }])
    expect(usageEvents('agent_llm_call')).toMatchObject(
      Array(3).fill({ model_name: 'velmora-agent', status_code: 200 }),
    )
  })

  test('tells the user and the model why a sub-agent failed', async () => {
    const turns: Turn[] = [{ toolCalls: [task('# 调研'), task('# 竞品')] }, '好']
    const failure = { status: 402, code: 'LLM_FAILED', message: '余额不足，请充值' }
    const { agent, model } = await start(request => {
      if (!isSubAgent(request)) return turns.shift()!
      return JSON.stringify(request.body.messages).includes('# 竞品') ? failure : '查到了'
    })
    await agent.prompt('查').completion
    expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain(`"Error: ${failure.message}"`)
    expect((await agent.messages()).map(({ content }) => content)).toContain(`Error: ${failure.message}`)
    expect(agent.dataOf('tools').find(({ event }) => event === 'tool-error').message).toBe(failure.message)
  })

  test('tells the model when a sub-agent gets no slot', async () => {
    const serve = (method: string) => ({ ok: !method.includes('SubAgent') })
    const { model, transcript, agent } = await start([{ toolCalls: [task('# 调研')] }, '算了'], { serve })
    await agent.prompt('查').completion
    expect((await transcript())[2]).toContain('[general-purpose] 启动超时（排队等待了 300 秒）')
    expect((await agent.messages())[2].status).toBe('error')
    expect(model.requests).toHaveLength(2)
  })

  test('summarises a history that no longer fits without showing the summary', async () => {
    const overflow = { status: 400, code: 'LLM_FAILED', message: 'maximum context length exceeded' }
    const turns = ['一', '二', '三', overflow, overflow, '四']
    const { model, agent, transcript } = await start(turns, {}, '内部摘要')
    for (const prompt of ['1', '2', '3', '第四问']) await agent.prompt(prompt).completion
    expect(JSON.stringify(model.requests.at(-1)!.body)).toMatch(/内部摘要.*第四问/)
    expect(agent.streamedText()).toBe('一二三四')
    expect((await transcript()).at(-1)).toBe('ai: 四')
  })

  test('a long history is summarised from its beginning, however the model words its refusal', async () => {
    const refusal = {
      status: 400,
      code: 'LLM_FAILED',
      message: 'Range of input length should be [1, 129024]',
    }
    const { model, agent, transcript } = await start(['一', '二', '三', refusal, '四'], {}, '内部摘要')
    for (const prompt of [`预算一千五${'。'.repeat(50_000)}`, '2', '3', '4'])
      await agent.prompt(prompt).completion
    const summary = model.requests.find(({ body }) => !body.tools?.length)
    expect(JSON.stringify(summary?.body)).toContain('预算一千五')
    expect((await transcript()).at(-1)).toBe('ai: 四')
  })

  test.each<[string, number[], Turn?]>([
    ['a large window', [400_000]],
    ['a window that becomes small', [400_000, 60_000]],
    ['empty summaries', [400_000], ''],
    ['summaries that fail', [400_000], { status: 403, message: 'no summary' }],
  ])('a task is remembered from its beginning over several summaries, with %s', async (...row) => {
    const [, windows, summary] = row
    let results = 0
    const { model, agent, transcript } = await start(
      ({ body }) => {
        const text = JSON.stringify(body.messages)
        if (text.length > windows.at(results < 10 ? 0 : -1)!)
          return { status: 400, code: 'LLM_FAILED', message: 'Range of input length should be [1, 129024]' }
        if (!body.tools?.length) return summary ?? `用户说：${text.match(/预算一千五/)}`
        if (results === 20) return '好'
        return { toolCalls: [{ name: 'query_db_data', args: { domain: 'brand_questions' } }] }
      },
      { serve: method => (method === 'queryDbData' ? [++results, '。'.repeat(50_000)] : undefined) },
    )
    await agent.prompt(`预算一千五${'。'.repeat(2000)}不提竞品`).completion
    expect((await transcript()).at(-1)).toBe('ai: 好')
    expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toMatch(/当前品牌 ID.*预算一千五.*不提竞品/)
  })

  test('a long prompt that is refused for another reason fails with the words of the refusal', async () => {
    const refusal = { status: 400, code: 'LLM_FAILED', message: '参数有误' }
    const { model, agent } = await start([refusal, { ...refusal, code: 'LLM_NOT_CONFIGURED' }])
    const ask = () => agent.prompt('。'.repeat(50_000)).completion
    await ask()
    expect(agent.dataOf('lifecycle').at(-1).error).toMatch(/::BadRequestError::LLM_FAILED::.*::参数有误$/)
    await ask()
    expect(model.requests).toHaveLength(2)
  })

  test('reaches the last entry of a result that is too long for the conversation', async () => {
    const rows = Array.from({ length: 900 }, (_, number) => ({ number, text: '。'.repeat(100) }))
    const read = { file_path: '/large_tool_results/query.txt', offset: 899 }
    const { agent } = await start(
      [
        { toolCalls: [{ name: 'query_db_data', args: { domain: 'brand_questions' }, id: 'query' }] },
        { toolCalls: [{ name: 'read_file', args: read }] },
        '好',
      ],
      { serve: method => (method === 'queryDbData' ? rows : undefined) },
    )
    await agent.prompt('问题').completion
    expect((await agent.messages()).at(-2).content[0].text).toContain('"number":899')
  })

  test('leaves no listener on the abort signals of its model calls, which would stay in memory', async () => {
    const combine = vi.spyOn(AbortSignal, 'any')
    onTestFinished(() => combine.mockRestore())
    const { agent } = await start([{ toolCalls: [write('/a.md')] }, '好了', { status: 400 }])
    for (const prompt of ['成功', '失败']) await agent.prompt(prompt).completion

    const signals = combine.mock.results.map(({ value }) => value)
    expect(signals).not.toEqual([])
    expect(signals.flatMap(signal => getEventListeners(signal, 'abort'))).toEqual([])
  })
})

describe('stopping', () => {
  test('keeps the text so far and earlier tool calls, also for a window that came late', async () => {
    const { model, agent, transcript, lifecycle } = await start([
      { toolCalls: [write('/knowledge/a.md')] },
      { text: ['写到', '一半'], holdUntil: forever },
      '继续',
    ])
    agent.prompt('写')
    await expect.poll(() => agent.streamedText()).toContain('写到一半')
    agent.streams.unregister('stream')
    agent.listen()
    expect((await agent.getState('thread')).isRunning).toBe(true)
    expect(await agent.stopRun('thread')).toBe(true)
    expect((await agent.getState('thread')).isRunning).toBe(false)
    await model.requests[1].closed

    expect(lifecycle()).toEqual(['started', 'completed'])
    expect((await agent.messages())[1].tool_calls[0].args).toEqual(write('/knowledge/a.md').args)
    await agent.prompt('接着').completion
    expect((await transcript()).slice(2)).toEqual([
      expect.stringMatching(/^tool: /),
      'ai: 写到一半',
      'human: 接着',
      'ai: 继续',
    ])
  })

  test('keeps the finished one of two tool calls, and nothing of a sub-agent', async () => {
    const turns: Turn[] = [{ toolCalls: [write('/knowledge/a.md'), task('# 调研')] }, '好']
    const { agent, transcript, model } = await start(request =>
      isSubAgent(request) ? { text: '子任务的话', holdUntil: forever } : turns.shift()!,
    )
    agent.prompt('做')
    await expect.poll(() => agent.streamedText()).toMatch(/(?=.*子任务的话)(?=.*a\.md)/)
    await agent.stopRun('thread')
    const finished = expect.stringMatching(/^tool: .*a\.md/)
    expect(await transcript()).toEqual(['human: 做', 'ai: ', finished])
    await expect.poll(agent.domainMethods).toContain('releaseSubAgentSlot')

    await agent.prompt('再来').completion
    const roles = model.requests.at(-1)!.body.messages.map(({ role }) => role)
    expect(roles.filter(role => role !== 'system')).toEqual(['user', 'assistant', 'tool', 'tool', 'user'])
    // The window shows a call without a result as stopped, and any result as a success.
    expect(await transcript()).toEqual(['human: 做', 'ai: ', finished, 'human: 再来', 'ai: 好'])
  })

  test('leaves no answer whose deletion would delete all, also where an earlier version stored one without an id', async () => {
    const turns: Turn[] = ['甲', { toolCalls: [write('/knowledge/a.md'), task('# 调研')] }, '好']
    const { agent } = await start(request =>
      isSubAgent(request) ? { text: '子任务的话', holdUntil: forever } : turns.shift()!,
    )
    await agent.prompt('一').completion
    await agent.updateState('thread', { messages: [new AIMessage('')] }, 'model_request')
    agent.prompt('做')
    await expect.poll(() => agent.streamedText()).toMatch(/(?=.*子任务的话)(?=.*a\.md)/)
    await agent.stopRun('thread')
    await agent.prompt('再来').completion
    expect((await agent.messages()).map(({ id }) => id)).not.toContain(REMOVE_ALL_MESSAGES)
  })

  test.each([
    { text: undefined, kept: [] },
    { text: '先调研一下', kept: ['ai: 先调研一下'] },
  ])('removes unanswered tool calls before the next run, but no text: $text', async ({ text, kept }) => {
    const turns: Turn[] = [{ text, toolCalls: [task('# 调研')] }, '好']
    const { agent, transcript, model } = await start(request =>
      isSubAgent(request) ? { holdUntil: forever } : turns.shift()!,
    )
    agent.prompt('做')
    await expect.poll(() => model.requests.length).toBe(2)
    await agent.prompt('换一个').completion
    expect(await transcript()).toEqual(['human: 做', ...kept, 'human: 换一个', 'ai: 好'])
  })

  test('by a new prompt keeps every prompt and the partial answer, and the stream hears one end', async () => {
    const { agent, transcript, lifecycle } = await start([{ text: '第一个', holdUntil: forever }, '第三个'])
    agent.prompt('一')
    await expect.poll(() => agent.streamedText()).toBe('第一个')
    agent.prompt('二')
    await agent.prompt('三').completion

    expect(await transcript()).toEqual(['human: 一', 'ai: 第一个', 'human: 二', 'human: 三', 'ai: 第三个'])
    expect(lifecycle()).toEqual(['started', 'started', 'started', 'completed'])
    expect(agent.appEvents('ThreadRunChanged').filter(({ status }) => status === 'completed')).toHaveLength(3)
  })

  test('at any moment loses no prompt and stores no message twice', async () => {
    const { agent, lifecycle } = await start(({ body }) =>
      body.messages.at(-1)!.role === 'tool'
        ? { text: ['甲', '乙'] }
        : { toolCalls: [{ name: 'ls', args: {} }] },
    )
    const prompts = Array.from({ length: 30 }, (_, index) => String(index))
    for (const prompt of prompts) {
      const { completion } = agent.prompt(prompt)
      await Promise.race([completion, sleep(Number(prompt) * 4)])
      await agent.stopRun('thread')
    }
    const messages = await agent.messages()
    expect(messages.filter(({ type }) => type === 'human').map(({ content }) => content)).toEqual(prompts)
    const keys = messages.map(({ id, tool_call_id }) => tool_call_id ?? id)
    expect(new Set(keys).size).toBe(keys.length)
    expect(lifecycle()).toEqual(prompts.flatMap(() => ['started', 'completed']))
  })

  test('while the request waits for its token gives the late token back and sends nothing', async () => {
    let grant = (_reply: unknown) => {}
    const serve = (method: string) =>
      method.includes('acquire') ? new Promise(done => (grant = done)) : undefined
    const { model, agent } = await start(['不该问'], { serve })
    agent.prompt('问')
    await expect.poll(agent.domainMethods).toEqual(['acquireLLMToken'])
    await agent.stopRun('thread')
    grant({ ok: true })
    await expect.poll(agent.domainMethods).toEqual(['acquireLLMToken', 'releaseLLMToken'])
    expect(model.requests).toEqual([])
  })
})

describe('the stored thread', () => {
  test.each([
    ['', []],
    [' in a sub-agent', [{ toolCalls: [task('# 调研')] }]],
  ])('holds the result of a tool once, however many calls follow%s', async (_place, firstTurns) => {
    const listing = { toolCalls: [{ name: 'ls', args: {} }] }
    const turns: Turn[] = [...firstTurns, ...Array(3).fill(listing), { holdUntil: forever }]
    const { agent, model } = await start(turns)
    mkdirSync(join(agent.folder, 'brand/listed-folder'))
    agent.prompt('看')
    await expect.poll(() => model.requests.length).toBe(turns.length)
    const db = new Database(join(agent.folder, 'checkpointer.db'))
    onTestFinished(() => void db.close())
    const rows = db
      .prepare(
        'SELECT CAST(checkpoint AS TEXT) FROM checkpoints UNION ALL SELECT CAST(value AS TEXT) FROM writes',
      )
      .pluck()
    await expect
      .poll(() =>
        rows
          .all()
          .join()
          .match(/listed-folder/g),
      )
      .toHaveLength(3)
  })

  test('keeps its own summary, which ends with the messages that it covers and with the conversation', async () => {
    const overflow = { status: 400, code: 'LLM_FAILED', message: 'maximum context length exceeded' }
    const projectRoot = temporaryFolder()
    const sharedFile = join(projectRoot, 'conversation_history/session_1.md')
    mkdirSync(dirname(sharedFile))
    writeFileSync(sharedFile, 'the history of several conversations, written by an earlier version')
    const { model, agent } = await start(
      ({ body }) => {
        if (body.messages.at(-1)!.content === '翻看')
          return { toolCalls: [{ name: 'grep', args: { pattern: '一次 1' } }] }
        return JSON.stringify(body.messages).match(/一次/g)?.length === 4 ? overflow : '好'
      },
      { projectRoot },
      '内部摘要',
    )
    const ask = (thread: string, content: string) =>
      agent.startRun(thread, { input: { messages: [{ type: 'human', content }] }, brandId: 'brand-1' })
        .completion
    const lastRequest = () => JSON.stringify(model.requests.at(-1)!.body.messages)
    const histories = () =>
      readdirSync(join(agent.folder, 'conversations'), { recursive: true, withFileTypes: true })
        .filter(entry => entry.isFile())
        .map(entry => readFileSync(join(entry.parentPath, entry.name), 'utf8'))

    for (const thread of ['thread', 'other'])
      for (const number of [1, 2, 3, 4]) await ask(thread, `${thread} 一次 ${number}`)
    expect(lastRequest()).toMatch(/内部摘要.*other 一次 4/)
    expect(histories()).toHaveLength(2)
    await ask('other', '翻看')
    expect(lastRequest()).toMatch(/conversation_history.*other 一次 1/)
    expect(lastRequest()).not.toContain('thread 一次')
    expect(existsSync(sharedFile)).toBe(false)

    const removals = (await agent.messages()).slice(0, -2).map(({ id }) => ({ id, type: 'remove' }))
    await agent.updateState('thread', { messages: removals })
    await ask('thread', '还在吗')
    expect(lastRequest()).toMatch(/thread 一次 4.*还在吗/)
    expect(lastRequest()).not.toContain('内部摘要')
    expect(histories()).toHaveLength(1)

    await agent.deleteThread('other')
    expect(histories()).toEqual([])
  })

  test('gets the answer that a full disk has refused as soon as there is room, and the disk is named', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout'], shouldAdvanceTime: true })
    onTestFinished(() => void vi.useRealTimers())
    const { agent, transcript, lifecycle } = await start(['一', '二', '三'])
    await agent.prompt('甲').completion
    const refusal = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
    const full = async () => {
      throw refusal
    }
    const ignore = () => {} // The worker process ignores them too, because the run fails by itself.
    process.on('unhandledRejection', ignore)
    const writes = (['put', 'putWrites'] as const).map(method =>
      vi.spyOn(Checkpointer.prototype, method).mockImplementation(full),
    )
    await agent.prompt('乙').completion
    expect(agent.dataOf('lifecycle').at(-1).error).toContain('::disk_full::磁盘空间不足')
    vi.advanceTimersByTime(20_000)
    await expect.poll(() => agent.appEvents('DiskFull')).toHaveLength(1)
    refusal.code = 'SQLITE_BUSY'
    writes[1].mockClear()
    vi.advanceTimersByTime(20_000)
    await expect.poll(() => writes[1].mock.calls).toHaveLength(1)
    for (const write of writes) write.mockRestore()
    vi.advanceTimersByTime(20_000)
    await expect.poll(transcript).toEqual(['human: 甲', 'ai: 一', 'human: 乙', 'ai: 二'])
    await agent.prompt('丙').completion
    process.off('unhandledRejection', ignore)
    expect(agent.appEvents('DiskFull')).toHaveLength(1)
    expect(await transcript()).toEqual(['human: 甲', 'ai: 一', 'human: 乙', 'ai: 二', 'human: 丙', 'ai: 三'])
    expect(lifecycle().at(-1)).toBe('completed')
  })

  test('can lose messages, which the model then no longer sees, and can be deleted during a run', async () => {
    const { model, agent, transcript } = await start(['甲', '乙', { text: '丙', holdUntil: forever }])
    await agent.deleteThread('unknown')
    for (const prompt of ['留下', '删掉']) await agent.prompt(prompt).completion
    const removals = (await agent.messages()).slice(2).map(({ id }) => ({ id, type: 'remove' }))
    await agent.updateState('thread', { messages: removals })
    expect(await transcript()).toEqual(['human: 留下', 'ai: 甲'])
    expect(await agent.listCheckpoints('thread', 2)).toHaveLength(2)

    agent.prompt('第三问')
    await expect.poll(() => agent.streamedText()).toContain('丙')
    expect(JSON.stringify(model.requests[2].body)).not.toContain('删掉')
    await agent.deleteThread('thread')
    expect(await agent.getState('thread')).toMatchObject({
      values: {},
      checkpoint: null,
      next: [],
      tasks: [],
    })
    expect(await transcript()).toEqual([])
  })
})

describe('a scheduled task', () => {
  test('keeps its instructions until it is done, and gets them back when it is asked for again', async () => {
    const prompt = '每天看看竞品'
    const { agent, model } = await start([
      { status: 400 },
      { toolCalls: [{ name: 'ls' }] },
      { text: '看到', holdUntil: forever },
      { text: '上周', finishReason: 'length' },
      ...Array(4).fill('好'),
    ])
    await agent.prompt(prompt, { trigger_source: 'cron_job', task_name: '早报' }).completion
    const [question, failure] = await agent.messages()
    await agent.updateState('thread', {
      messages: [question, failure].map(({ id }) => ({ id, type: 'remove' })),
    })
    agent.prompt(prompt)
    await expect.poll(() => agent.streamedText()).toContain('看到')
    await agent.stopRun('thread')
    for (const text of ['继续', '接着写', '继续', prompt, '继续']) await agent.prompt(text).completion

    const contexts = model.requests.map(({ body }) => String((body.messages as any[])[1].content))
    const kindOf = (context: string) => /不在场|重做或继续/.exec(context)?.[0]
    const open = '重做或继续'
    expect(contexts.map(kindOf)).toEqual(['不在场', open, open, open, open, undefined, open, undefined])
    expect(contexts[3]).toContain(`任务的内容：${prompt}\n`)
  })
})

describe("a text that the provider's moderation refuses", () => {
  /** Answers like a server that refuses every request with one of the words. */
  const moderated = (forbidden: string[], answer: Script) => {
    const turns = [...(answer as Turn[])]
    return start(({ body }) =>
      forbidden.some(word => JSON.stringify(body.messages).includes(word))
        ? { status: 400, code: 'LLM_FAILED', message: 'Content Exists Risk' }
        : turns.shift()!,
    )
  }

  test('in a question is told, and later questions go on without it', async () => {
    const { agent, model, transcript } = await moderated(['禁语'], ['一', '二'])
    const refused = `禁语${'。'.repeat(50_000)}`
    for (const prompt of ['旧话', refused, '新话']) await agent.prompt(prompt).completion
    expect(agent.dataOf('lifecycle').flatMap(({ error }) => error ?? [])).toEqual([
      expect.stringMatching(/::Content Exists Risk$/),
    ])
    expect((await transcript()).slice(2)).toEqual([`human: ${refused}`, 'ai: ', 'human: 新话', 'ai: 二'])
    expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('旧话')
    // The refused question was also tried without the earlier conversation.
    expect(model.requests).toHaveLength(4)
  })

  test.each<[string, Turn[], string]>([
    ['', [], '内容审核'],
    [' of a sub-agent', [{ toolCalls: [task('# 调研')] }, '报告'], '报告'],
  ])('in a tool result%s does not end the run', async (_, [first, ...last], result) => {
    const look = { toolCalls: [{ name: 'ls', args: { path: '/knowledge' } }] }
    const turns = [...(first ? [first] : []), look, ...last, '好', '还在']
    const { agent, model, transcript } = await moderated(['禁语'], turns)
    mkdirSync(join(agent.folder, 'brand/knowledge/禁语'), { recursive: true })
    await agent.prompt('看').completion
    expect(await transcript()).toEqual(['human: 看', 'ai: ', expect.stringContaining(result), 'ai: 好'])
    await agent.prompt('再问').completion
    expect(model.requests).toHaveLength(turns.length + 1)
  })

  test('in an older message takes the earlier conversation out of the context', async () => {
    const forbidden: string[] = []
    const { agent, model, transcript } = await moderated(forbidden, ['旧答', '二', '三'])
    await agent.prompt('旧话').completion
    forbidden.push('旧答')
    for (const prompt of ['新话', '再问']) await agent.prompt(prompt).completion
    expect((await transcript()).slice(2)).toEqual(['human: 新话', 'ai: 二', 'human: 再问', 'ai: 三'])
    expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toMatch(/看不到之前的对话.*新话.*再问/)
    expect(model.requests).toHaveLength(4)
  })
})

describe('a failing model request', () => {
  const refused = { status: 401, code: 'token_expired', message: '登录已过期' }

  test('with 401 is repeated once with a fresh token', async () => {
    const { model, agent, lifecycle } = await start([refused, '好', refused, refused])
    await agent.prompt('一').completion
    expect(agent.appEvents('LLMAuthError')).toEqual([])
    await agent.prompt('二').completion

    const tokens = model.requests.map(({ headers }) => headers.authorization)
    expect(tokens).toEqual(['Bearer stored', 'Bearer fresh', 'Bearer stored', 'Bearer fresh'])
    expect(lifecycle()).toEqual(['started', 'completed', 'started', 'failed'])
    expect(agent.appEvents('LLMAuthError')).toEqual([
      { type: 'LLMAuthError', code: 401, message: '登录已过期' },
    ])
    expect(agent.appEvents('RuntimeCrashed')).toEqual([])
  })

  test('with 429 is repeated after the wait that the reply names', async () => {
    const times: number[] = []
    const { agent, lifecycle } = await start(() =>
      times.push(performance.now()) === 1 ? { status: 429, headers: { 'Retry-After': '2' } } : '好',
    )
    await agent.prompt('问').completion
    expect(times[1] - times[0]).toBeGreaterThan(1990)
    expect(lifecycle().at(-1)).toBe('completed')
  })

  const unreachable = () => Promise.reject(new AppError('network_error', '无法连接服务'))
  test.each<[string, Turn[], TestAgentOptions, RegExp]>([
    [
      "the proxy's refusal",
      [{ status: 400, code: 'LLM_NOT_CONFIGURED', message: '请先设置\n模型' }],
      {},
      /^AGENT_RUNTIME(_V2)?::BadRequestError::LLM_NOT_CONFIGURED::([^:]*::)?请先设置 模型$/,
    ],
    [
      'a rate limit that outlasts the attempts',
      Array(2).fill({ status: 429, code: 'LLM_RATE_LIMITED', message: '太快了' }),
      {},
      /::LLM_RATE_LIMITED::([^:]*::)?太快了$/,
    ],
    [
      'a refused key',
      [{ status: 502, code: 'LLM_KEY_REFUSED', message: '密钥无效' }],
      {},
      /::LLM_KEY_REFUSED::([^:]*::)?密钥无效$/,
    ],
    [
      'a reply that is stopped for its content',
      [{ text: '半半', lateError: { code: 'LLM_FAILED', message: '请重试：inappropriate content' } }],
      {},
      /::LLM_FAILED::.*inappropriate/,
    ],
    ['a reply that breaks off', Array(2).fill({ text: '半', breakOff: true }), {}, /::network_error::/],
    [
      'an expiring token that cannot be refreshed',
      [],
      { getAccessToken: (needed = 0) => (needed > 20 ? null : 'old'), requestTokenRefresh: unreachable },
      /::network_error::无法连接服务$/,
    ],
    [
      'a 401 while the service is unreachable',
      [refused],
      { requestTokenRefresh: unreachable },
      /::network_error::/,
    ],
  ])('reaches the window with its code: %s', async (_name, turns, options, error) => {
    vi.stubEnv('VELMORA_LLM_MAX_RETRY_ATTEMPTS', '2')
    onTestFinished(() => void vi.unstubAllEnvs())
    const { agent, model, transcript } = await start(turns, options)
    await agent.prompt('问').completion
    expect(agent.dataOf('lifecycle').at(-1)).toEqual({ event: 'failed', error: expect.stringMatching(error) })
    expect(agent.appEvents('LLMAuthError')).toEqual([])
    expect(agent.appEvents('RuntimeCrashed')).toHaveLength(1)
    expect(model.requests).toHaveLength(turns.length)
    expect((await transcript()).join()).toMatch(/^human: 问,ai: (半半)?$/)
    expect((await agent.messages())[1]).toMatchObject({
      finish_reason: 'error',
      failure: expect.stringMatching(error),
    })
    // The window deletes a question together with its failed answer.
    expect(agent.dataOf('values').at(-1).messages.at(-1)).toMatchObject({ finish_reason: 'error' })
    const removals = (await agent.messages()).map(({ id }) => ({ id: id ?? 'none', type: 'remove' }))
    await agent.updateState('thread', { messages: removals })
    expect(await transcript()).toEqual([])
  })

  test('for want of a token, because the sign-in has ended meanwhile, is told as that', async () => {
    const { agent } = await start([], {
      getAccessToken: () => null,
      requestTokenRefresh: () => Promise.reject(new AppError('timeout', 'Token refresh failed')),
    })
    await agent.prompt('问').completion
    expect(agent.dataOf('lifecycle').at(-1).error).toContain('::no_access_token::')
    expect((await agent.messages())[1]).not.toHaveProperty('failure')
  })

  test('in the middle of the text is no failure, because the model is asked to go on', async () => {
    const { agent, model, transcript } = await start([
      { text: '\n', breakOff: true },
      { reasoning: '想', text: ['写', '到'], breakOff: true },
      { reasoning: '再想', text: '一半', toolCalls: [{ name: 'ls' }] },
      '好',
    ])
    await agent.prompt('写').completion
    expect(await transcript()).toEqual([
      'human: 写',
      'ai: \n写到一半',
      expect.stringMatching('^tool'),
      'ai: 好',
    ])
    expect(agent.streamedText()).toContain('写到一半')
    const [, second, third] = model.requests.map(({ body }) => body.messages)
    expect(second.at(-1)!.content).toBe('写')
    expect(third.slice(-2)).toMatchObject([
      { role: 'assistant', content: '\n写到', reasoning_content: '想' },
      { role: 'user', content: expect.stringContaining('接着写') },
    ])
  })

  test('keeps the text so far, which the model sees with the next prompt', async () => {
    vi.stubEnv('VELMORA_LLM_MAX_RETRY_ATTEMPTS', '1')
    onTestFinished(() => void vi.unstubAllEnvs())
    const { agent, model, transcript } = await start([
      { text: '只看文字', breakOff: true },
      { text: '写到一半', toolCalls: [write('/knowledge/a.md')], breakOff: true },
      '继续',
    ])
    for (const prompt of ['一', '二', '三']) await agent.prompt(prompt).completion
    expect(await transcript()).toEqual([
      'human: 一',
      'ai: 只看文字',
      'human: 二',
      'ai: 写到一半',
      'human: 三',
      'ai: 继续',
    ])
    expect(JSON.stringify(model.requests[2].body.messages)).toMatch(/只看文字.*写到一半/)
  })

  test('names a model that falls silent as the cause', async () => {
    vi.stubEnv('VELMORA_LLM_MAX_RETRY_ATTEMPTS', '1')
    onTestFinished(() => void vi.unstubAllEnvs())
    const { agent, transcript } = await start([{ text: '一半', holdUntil: forever }])
    await shortenSilence(100)
    await agent.prompt('问').completion
    expect(agent.dataOf('lifecycle').at(-1).error).toMatch(/::LLM_UNREACHABLE::模型长时间没有继续回答/)
    expect(await transcript()).toEqual(['human: 问', 'ai: 一半'])
  })

  test('is repeated when the model is busy or the service could not reach it', async () => {
    const { agent, transcript } = await start([
      { status: 502, code: 'LLM_UNREACHABLE', message: '连不上' },
      { status: 503, code: 'LLM_FAILED', message: '服务器繁忙' },
      '好',
    ])
    await agent.prompt('问').completion
    expect(await transcript()).toEqual(['human: 问', 'ai: 好'])
  })

  test('is repeated also when the busy server lets it wait for longer than all attempts may take', async () => {
    vi.stubEnv('VELMORA_LLM_MAX_TOTAL_WAIT_MS', '1500')
    onTestFinished(() => void vi.unstubAllEnvs())
    const busy = { status: 503, code: 'LLM_FAILED', message: '服务器繁忙' }
    let requests = 0
    const { agent, transcript } = await start(() => (++requests > 1 ? '好' : sleep(1600, busy)))
    await agent.prompt('问').completion
    expect(await transcript()).toEqual(['human: 问', 'ai: 好'])
  })

  test('without a connection is repeated, and every token is given back', async () => {
    vi.stubEnv('VELMORA_LLM_MAX_RETRY_ATTEMPTS', '2')
    onTestFinished(() => void vi.unstubAllEnvs())
    const { agent, model } = await start([])
    await model.stop()
    await agent.prompt('问').completion
    expect(agent.dataOf('lifecycle').at(-1).error).toContain('::network_error::')
    expect(agent.domainMethods()).toEqual(
      ['acquire', 'acquire', 'release', 'release'].map(verb => `${verb}LLMToken`),
    )
  })

  test('is heard by a stream that subscribes just after the run has started', async () => {
    const { agent } = await start([], { getAccessToken: () => null, requestTokenRefresh: unreachable })
    agent.streams.register('late', 'thread')
    const { completion } = agent.startRun('thread', { input: '问', brandId: 'brand-1', streamId: 'late' })
    await sleep(200)
    agent.streams.subscribe('late', { channels: ALL_CHANNELS })
    await completion
    expect(agent.dataOf('lifecycle', 'late')).toMatchObject([{ event: 'failed' }])
  })
})

test.each<[Turn, string]>([
  ['"净水器调研"\n这是解释', '净水器调研'],
  ['', '帮我 调研 $& 净水器'],
  [{ status: 502, code: 'LLM_UNREACHABLE', message: '连不上' }, '帮我 调研 $& 净水器'],
])('with the reply %j a conversation is titled %s', async (reply, title) => {
  const { agent, model } = await start([reply])
  const content = '帮我\n调研 $& <attachment path="%E6%B0%B4.md">很长的内容</attachment>净水器'
  expect(await agent.generateTitle({ content, runId: 'run-1', brandId: 'brand-1' })).toBe(title)
  expect(model.requests[0].body).toMatchObject({
    velmora_run_id: 'run-1',
    velmora_usage_source: 'title_generation',
  })
  expect(model.requests[0].body.messages[1].content).toContain('调研 $& （附件：水.md）净水器')
})
