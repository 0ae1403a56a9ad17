import { readFileSync } from 'node:fs'
import { json } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import type { AiPlatformCode } from '../../common/ai-platforms'
import type { ServiceOptions } from '../index'
import { PROVIDERS } from '../providers/providers'
import { CITED, startProvider } from '../providers/testing-providers'
import { callApi, startPlatform, startTestService } from '../testing'

async function openSearch(settings: Record<string, string>, options: Partial<ServiceOptions> = {}) {
  const service = await startTestService({ settings, aiSearchTimeoutMs: 30_000, ...options })
  const { access_token: token } = await service.signUp('lin')
  return (code: string, query = ' 台灯怎么选？ ') =>
    callApi(service, `v1/ai-search/${code}/chat`, { token, json: { query, request_id: '1' } })
}

const sources = CITED.map(source => ({ ...source, snippet: '', published_at: '' }))

test.each(PROVIDERS)(
  '$code gives its answer and the sources that its row promises',
  async ({ code, gives }) => {
    const search = await openSearch((await startProvider(code)).settings)
    expect((await search(code)).data).toEqual({
      answer: '答：台灯怎么选？',
      title: null,
      sources: gives === 'sources' ? sources : [],
    })
  },
)

test.each(['README.md', 'README.zh-CN.md'])(
  '%s lists the platforms in the order in which their keys pay, and says which give sources',
  name => {
    const rows = readFileSync(new URL(`../../${name}`, import.meta.url), 'utf8').matchAll(
      /^\| (\S+) +\|.+\| (yes|no|是|否) +\|$/gm,
    )
    expect([...rows].map(([, platform, gives]) => [platform, /yes|是/.test(gives)])).toEqual(
      PROVIDERS.map(({ name, gives }) => [name, gives === 'sources']),
    )
  },
)

test.each(PROVIDERS)('$code: only a finished answer counts', async ({ code }) => {
  const texts: Record<string, string> = { blank: ' ', leaked: '再查一下。<｜｜DSML｜｜tool_calls>' }
  const provider = await startProvider(code, question =>
    texts[question] ? { text: texts[question] } : { ending: question as 'searching' },
  )
  const search = await openSearch(provider.settings)
  const retryable = { status: 502, code: 'UPSTREAM_AI_SEARCH_ERROR' }
  expect(await search(code, 'searching')).toMatchObject(retryable)
  expect(provider.bodies).toHaveLength(code === 'kimi' ? 5 : 1)
  expect(await search(code, 'cut_off')).toMatchObject({
    ...retryable,
    message: expect.stringMatching(/长度/),
  })
  expect(await search(code, 'filtered')).toMatchObject({ status: 422, code: 'PLATFORM_ANSWER_FILTERED' })
  expect((await search(code, 'blank')).message).toMatch(/返回答案正文为空$/)
  expect(await search(code, 'leaked')).toMatchObject(retryable)
})

test('the entries that earlier settings files suggested still give sources', async () => {
  const [deepseek, wenxin] = [await startProvider('deepseek'), await startProvider('wenxin')]
  const search = await openSearch({
    ...deepseek.settings,
    DEEPSEEK_MODEL: 'deepseek-chat',
    ...wenxin.settings,
    WENXIN_MODEL: 'ernie-x',
    WENXIN_OPTIONS: '{"web_search":{"enable":true},"top_p":0.5}',
  })
  for (const code of ['deepseek', 'wenxin']) expect((await search(code)).data.sources).toEqual(sources)
  expect(wenxin.bodies).toMatchObject([{ model: 'ernie-x', top_p: 0.5 }])
})

test.each<[AiPlatformCode, object]>([
  ['deepseek', { max_tokens: 100 }],
  ['wenxin', { web_search: { enable: true, enable_trace: false } }],
  ['qwen', { search_options: { enable_source: true, forced_search: false } }],
  ['doubao', { tools: [{ type: 'web_search', max_keyword: 2 }] }],
])("the user's options for %s win over the usual ones", async (code, options) => {
  const provider = await startProvider(code)
  const search = await openSearch({
    ...provider.settings,
    [`${code.toUpperCase()}_OPTIONS`]: JSON.stringify(options),
  })
  expect((await search(code)).status).toBe(200)
  expect(provider.bodies[0].parameters ?? provider.bodies[0]).toMatchObject(options)
})

test.each([
  [
    'a gateway without the search interface',
    'deepseek',
    '',
    ['/anthropic/v1/messages', '/v1/chat/completions'],
  ],
  ['a bot, which searches by itself,', 'doubao', '/bots', ['/v1/bots/chat/completions']],
])('%s is asked through plain chat', async (_, code, path, expected) => {
  const asked: string[] = []
  const url = await startPlatform((request, response) => {
    asked.push(request.url!)
    const annotations = [
      { type: 'url_citation', url_citation: { url: 'https://a.example/1', title: '一' } },
      'https://b.example/2',
    ]
    const search_results = [
      { link: 'https://b.example/2', name: '二', summary: '摘要', publish_time: '2026-01-02' },
    ]
    const reply = {
      choices: [{ message: { content: '见 https://c.example/3', annotations } }],
      search_info: { search_results },
      citations: ['https://a.example/1', 'no address'],
    }
    response.writeHead(request.url!.endsWith('/chat/completions') ? 200 : 404).end(JSON.stringify(reply))
  })
  const name = code.toUpperCase()
  const search = await openSearch({ [`${name}_URL`]: url + path, [`${name}_KEY`]: 'sk-key' })
  expect((await search(code)).data.sources).toEqual([
    { url: 'https://a.example/1', title: '一', snippet: '', published_at: '' },
    { url: 'https://b.example/2', title: '二', snippet: '摘要', published_at: '2026-01-02' },
  ])
  expect(asked).toEqual(expected)
})

test('a Qwen model that also sees images is asked at its own address', async () => {
  const url = await startPlatform(async (request, response) => {
    const { input }: any = await json(request)
    const [{ content }] = input.messages
    if (!request.url!.includes('/multimodal-generation/'))
      return void response
        .writeHead(400)
        .end('{"code":"InvalidParameter","message":"url error, please check url！"}')
    const choices = [{ message: { content: [{ text: `答：${content[0].text}` }] }, finish_reason: 'stop' }]
    response.end(JSON.stringify({ output: { choices } }))
  })
  const search = await openSearch({ QWEN_URL: url, QWEN_KEY: 'sk-key', QWEN_MODEL: 'qwen3.5-plus' })
  expect((await search('qwen')).data.answer).toBe('答：台灯怎么选？')
})

test.each([{ message: { refusal: '不能回答' } }, { message: { content: '……' }, flag: 2 }])(
  'an answer that is withheld as %j is not asked for again',
  async choice => {
    const url = await startPlatform((_, response) => response.end(JSON.stringify({ choices: [choice] })))
    const search = await openSearch({ YUANBAO_URL: url, YUANBAO_KEY: 'sk-key' })
    expect(await search('yuanbao')).toMatchObject({ status: 422, code: 'PLATFORM_ANSWER_FILTERED' })
  },
)

test.each([
  [429, { status: 429, code: 'RATE_LIMITED' }],
  [500, { status: 502, code: 'UPSTREAM_AI_SEARCH_ERROR' }],
  [503, { status: 502, code: 'UPSTREAM_AI_SEARCH_ERROR' }],
  [401, { status: 400, code: 'PLATFORM_KEY_REFUSED' }],
  [403, { status: 400, code: 'PLATFORM_KEY_REFUSED' }],
  [404, { status: 400, code: 'PLATFORM_REQUEST_REFUSED' }],
])("a platform's status %i is reported with its words, but without the key", async (status, expected) => {
  const search = await openSearch((await startProvider('yuanbao', () => ({ status }))).settings)
  const reply = await search('yuanbao')
  expect(reply).toMatchObject(expected)
  expect(reply.message).toMatch(/^腾讯元宝 .*No entry for \*\*\*$/)
})

test.each([
  'Your account reached max organization concurrency: 1, please try again after 1 seconds',
  'Rate limit reached for RPM',
  'inference exceeds tpm/rpm limit',
  'Request rate increased too quickly',
])('a platform that limits the pace is asked again until it answers: %s', async message => {
  const refusals = [{ status: 429, message }]
  const provider = await startProvider('kimi', () => refusals.pop() ?? {})
  const search = await openSearch(provider.settings)
  expect((await search('kimi')).data.answer).toBe('答：台灯怎么选？')

  const busy = await startProvider('kimi', () => ({ status: 429, message }))
  const hastySearch = await openSearch(busy.settings, { providerMinuteMs: 100 })
  expect(await hastySearch('kimi')).toMatchObject({ status: 429, code: 'RATE_LIMITED' })
})

test('a platform that cannot be reached has not been asked, unlike one that broke the connection', async () => {
  const url = await startPlatform(request => request.socket.destroy())
  for (const [address, message] of [
    ['http://127.0.0.1:59999', /暂时连接不上：无法连接 127/],
    [url, /暂时无法提问：无法连接 127/],
  ] as const) {
    const search = await openSearch({ YUANBAO_URL: address, YUANBAO_KEY: 'sk-key' })
    expect((await search('yuanbao')).message).toMatch(message)
  }
})

test('a platform that stays silent or has no key gives no answer', async () => {
  const silent = await startProvider('kimi', () => new Promise(() => {}))
  const search = await openSearch(silent.settings, { aiSearchTimeoutMs: 50 })
  expect(await search('kimi')).toMatchObject({ status: 504, code: 'UPSTREAM_AI_SEARCH_ERROR' })
  for (const code of ['deepseek', 'practice', 'nothing'])
    expect(await search(code)).toMatchObject({ status: 501, code: 'PLATFORM_ADAPTER_NOT_IMPLEMENTED' })
})
