import { expect, test } from 'vitest'
import type { Searches } from '../search/searches'
import { registerSearchRequests } from './search-requests'
import { createTestApplication } from './testing'

const brandId = '6b8f0c1e-1111-4222-8333-444455556666'

function setUp(isPackaged = false) {
  const searched: object[] = []
  const executed: unknown[] = []
  const finalState = {
    url: 'https://a.cn',
    title: '题',
    logs: ['开始'],
    extractedContent: '文字',
    data: { a: 1 },
  }
  const searches = {
    platformSearch: {
      async search(request: { query: string }) {
        searched.push(request)
        return request.query === '失败'
          ? { success: false, error: '未登录', durationMs: 1 }
          : { success: true, answer: '净泉不错', sources: [{ url: 'https://a.cn' }], durationMs: 5 }
      },
    },
    pageGate: { hold: (run: () => unknown) => run() },
    createExecutor: (accountId?: string) => ({
      async execute(workflow: { id: string }, input: object) {
        executed.push([accountId, workflow.id, input])
        return { success: true, durationMs: 7, error: undefined, finalState }
      },
    }),
  }
  const { application, ask } = createTestApplication({ isPackaged })
  registerSearchRequests(application, searches as unknown as Searches)
  return { ask, searched, executed }
}

test('a search names its platform by code or by workflow, and reports the answer or the reason', async () => {
  const { ask, searched } = setUp()
  const search = async (input: object) => (await ask('workflow:runSearch', input)).data
  expect(await search({ workflowId: 'kimi_search_workflow', query: '净水器' })).toEqual({
    success: true,
    extractedWordCount: 4,
    durationMs: 5,
    logs: [],
    data: { answer: '净泉不错', sources: [{ url: 'https://a.cn' }] },
  })
  expect(await search({ platformCode: 'qwen_search', query: '失败', brandId })).toEqual({
    success: false,
    extractedWordCount: 0,
    durationMs: 1,
    error: '未登录',
    logs: [],
  })
  await ask('aiSearch:run', { platformCode: 'doubao', query: '净水器', brandId })
  const common = { source: 'agent_chat', triggerSource: 'user_click' }
  expect(searched).toEqual([
    { platformCode: 'kimi', query: '净水器', brandId: 'unknown', ...common },
    { platformCode: 'qwen', query: '失败', brandId, ...common },
    { platformCode: 'doubao', query: '净水器', brandId, ...common },
  ])
})

test('only a complete workflow runs, and only outside a release', async () => {
  const run = ({ ask }: ReturnType<typeof setUp>, workflow: unknown) =>
    ask('workflow:runCustom', { workflow, inputVariables: { q: '1' }, accountId: 'a', brandId })
  const development = setUp()
  for (const [workflow, message] of [
    [null, '工作流定义不能为空'],
    [{ id: 'w' }, '工作流定义必须包含 id 和 steps'],
    [{ steps: [] }, '工作流定义必须包含 id 和 steps'],
  ])
    expect((await run(development, workflow)).error).toMatchObject({ code: 'validation', message })
  const workflow = { id: 'w', steps: [] }
  expect((await run(development, workflow)).data).toEqual({
    success: true,
    durationMs: 7,
    url: 'https://a.cn',
    title: '题',
    logs: ['开始'],
    extractedWordCount: 2,
    data: { a: 1 },
  })
  expect(development.executed).toEqual([['a', 'w', { inputVariables: { q: '1' }, brandId }]])
  const released = setUp(true)
  expect((await run(released, workflow)).error?.message).toMatch('生产环境不支持')
  expect(released.executed).toEqual([])
})
