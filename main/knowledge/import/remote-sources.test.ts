import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { generateUrlFilename, normalizeUrl, validateUrl } from './page-address'
import { RemoteParserClient } from './remote-parser-client'
import { UrlFetchBrowser } from './url-fetch-browser'

afterEach(() => vi.useRealTimers())

test('an address is checked, cleaned and turned into a file name', () => {
  expect(() => validateUrl('ftp://a.cn')).toThrow('仅支持 http:// 和 https:// 的网页链接。')
  expect(() => validateUrl('a.cn')).toThrow('URL 格式无效，请检查后重试。')
  expect(normalizeUrl('HTTP://A.cn:80/x?b&utm_source=1&a=1%202&gclid=2#top')).toBe('http://a.cn/x?b=&a=1+2')
  expect(generateUrlFilename('HTTPS://a.cn/')).toBe('a.cn')
  expect(generateUrlFilename('http://a.cn:81/news/2024?id=12345678901234')).toBe(
    'a.cn_81_news_2024_id=123456789',
  )
})

test('fetches take turns, each with its own time to mount, and a waiting one can be cancelled', async () => {
  vi.useFakeTimers()
  const events: string[] = []
  const fetches = new UrlFetchBrowser({
    webViews: { get: () => undefined },
    scripts: { load: () => '' },
    broadcast: (event, value) =>
      events.push(`${event.slice(9)} ${(value as { requestId: string }).requestId}`),
  })
  const outcomes = ['a', 'b', 'c'].map(id =>
    fetches.fetchArticle('http://a.cn', id).catch(error => error.message),
  )
  fetches.cancel('b')
  await vi.advanceTimersByTimeAsync(29_999)
  expect([await outcomes[1], events]).toEqual(['已取消网页抓取', ['mount a']])
  await vi.advanceTimersByTimeAsync(29_999)
  fetches.reportFailure('c', '网页容器初始化失败')
  expect(await outcomes[0]).toBe('网页抓取超时，请稍后重试')
  expect(await outcomes[2]).toBe('无法打开该网页：网页容器初始化失败')
  expect(events).toEqual(['mount a', 'unmount a', 'mount c', 'unmount c'])
})

describe('the remote parser client', () => {
  /** The service gives the replies in order and repeats the last one. */
  async function start(replies: [status: number, body: object][], pollTimeoutMs?: number) {
    const requests: string[] = []
    const server = createServer(async (request, response) => {
      const [status, body] = replies[requests.length] ?? replies.at(-1)
      requests.push(`${request.url} ${await text(request)}`.trim())
      response.writeHead(status).end(JSON.stringify(body))
    })
    await once(server.listen(0, '127.0.0.1'), 'listening')
    onTestFinished(() => void server.close())
    const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}//`
    return { requests, client: new RemoteParserClient({ baseUrl, pollIntervalMs: 1, pollTimeoutMs }) }
  }

  test('uploads a file and polls its task to the end', async () => {
    const replies = [{ task_id: 'a/b c' }, { status: 'running' }, { status: 'failed', reason: 'blurred' }]
    const { client, requests } = await start(replies.map(data => [200, { data }]))
    expect(await client.uploadAndWait('package.json')).toEqual(replies[2])
    expect(requests[0]).toMatch(
      /^\/api\/v1\/remote\/upload .*filename="package.json".*"parse_type"\s+generic/s,
    )
    expect(requests.slice(1)).toEqual(Array(2).fill('/api/v1/remote/status/a%2Fb%20c'))
  })

  test.each([
    ['upload', 500, {}, 'Upload failed (HTTP 500): {}'],
    ['upload', 200, { data: {} }, 'Upload response missing task_id'],
    ['poll', 404, {}, 'Task not found: package.json'],
    ['poll', 200, {}, 'Status response missing data'],
    ['poll', 200, { data: { status: 'running' } }, 'Poll timeout after 100ms for task package.json'],
  ] as const)('%s fails for the reply %i %j', async (method, status, body, message) => {
    const { client } = await start([[status, body]], 100)
    await expect(client[method]('package.json')).rejects.toThrow(message)
  })
})
