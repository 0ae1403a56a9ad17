import { json as readJson } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { callApi, startPlatform, startTestService } from '../testing'

const search = async (settings: Record<string, string>, code = 'kimi', aiSearchTimeoutMs = 5000) => {
  const service = await startTestService({ settings, aiSearchTimeoutMs })
  const { access_token: token } = await service.signUp('lin')
  return callApi(service, `v1/ai-search/${code}/chat`, {
    token,
    json: { query: ' 台灯怎么选？ ', request_id: '1' },
  })
}
const kimi = (url: string) => ({ KIMI_URL: url, KIMI_MODEL: 'k2', KIMI_KEY: 'sk-secret-key' })

test("an answer comes from the platform's own interface, with what it cites", async () => {
  let received: any
  const url = await startPlatform(async (request, response) => {
    received = { path: request.url, key: request.headers.authorization, body: await readJson(request) }
    const message = {
      content: '先看照度。',
      annotations: [{ type: 'url_citation', url_citation: { url: 'https://a.example/1', title: '一' } }],
    }
    const search_info = {
      search_results: [
        { link: 'https://b.example/2', title: '二', summary: '摘要', publish_time: '2026-01-02' },
      ],
    }
    response.end(
      JSON.stringify({
        choices: [{ message }],
        search_info,
        citations: ['https://a.example/1', 'no address'],
      }),
    )
  })
  const { status, data } = await search({ ...kimi(url), KIMI_OPTIONS: '{"web_search":true}' })
  expect(status).toBe(200)
  expect(data).toEqual({
    answer: '先看照度。',
    title: null,
    sources: [
      { url: 'https://a.example/1', title: '一', snippet: '', published_at: '' },
      { url: 'https://b.example/2', title: '二', snippet: '摘要', published_at: '2026-01-02' },
    ],
  })
  expect(received).toEqual({
    path: '/v1/chat/completions',
    key: 'Bearer sk-secret-key',
    body: {
      web_search: true,
      model: 'k2',
      stream: false,
      messages: [{ role: 'user', content: '台灯怎么选？' }],
    },
  })
})

test.each([
  [429, { status: 429, code: 'RATE_LIMITED' }],
  [503, { status: 503, code: 'PLATFORM_UNAVAILABLE' }],
  [500, { status: 502, code: 'UPSTREAM_AI_SEARCH_ERROR' }],
  [401, { status: 400, code: 'PLATFORM_KEY_REFUSED' }],
  [404, { status: 400, code: 'PLATFORM_REQUEST_REFUSED' }],
])('a platform that answers %i is reported as what it is, without the key', async (status, expected) => {
  const url = await startPlatform((_, response) =>
    response.writeHead(status).end(JSON.stringify({ error: { message: 'no entry for sk-secret-key' } })),
  )
  const reply = await search(kimi(url))
  expect(reply).toMatchObject(expected)
  expect(reply.message).toMatch(/^Kimi .*no entry for \*\*\*$/)
})

test('without an answer in time, without any text and without a key nothing is made up', async () => {
  const silent = await startPlatform(() => {})
  expect(await search(kimi(silent), 'kimi', 50)).toMatchObject({
    status: 504,
    code: 'UPSTREAM_AI_SEARCH_ERROR',
  })
  const empty = await startPlatform((_, response) =>
    response.end(JSON.stringify({ choices: [{ message: { content: ' ' } }] })),
  )
  expect(await search(kimi(empty))).toMatchObject({ status: 502, message: 'Kimi 返回答案正文为空' })
  for (const code of ['deepseek', 'practice', 'nothing'])
    expect(await search({}, code)).toMatchObject({ status: 501, code: 'PLATFORM_ADAPTER_NOT_IMPLEMENTED' })
})
