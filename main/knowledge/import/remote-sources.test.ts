import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { generateUrlFilename, normalizeUrl, validateUrl } from './page-address'
import { readPage } from './read-page'
import { RemoteParserClient } from './remote-parser-client'
import { UrlFetchBrowser } from './url-fetch-browser'

afterEach(() => vi.useRealTimers())

test('an address is checked, cleaned and turned into a file name', () => {
  expect(() => validateUrl('ftp://a.cn')).toThrow('仅支持 http:// 和 https:// 的网页链接。')
  expect(() => validateUrl('a.cn')).toThrow('URL 格式无效，请检查后重试。')
  expect(normalizeUrl('HTTP://A.cn:80/x?b&utm_source=1&a=1%202&gclid=2#top')).toBe('http://a.cn/x?b=&a=1+2')
  // Without this part, many sites would show their home page.
  expect(normalizeUrl('https://a.cn/#/news/1')).toBe('https://a.cn/#/news/1')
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

describe('a web page', () => {
  const article = { url: 'http://a.cn/end', title: '题', html: '<p>文</p>' }
  const never = () => new Promise<never>(() => {})
  const refused = (code: number) => () =>
    Promise.reject(Object.assign(new Error('NAME_NOT_RESOLVED'), { failure: { code } }))

  /** A page that loads within a second and answers its script at once, unless a test says otherwise. */
  function openPage({
    load = () => new Promise<void>(resolve => setTimeout(resolve, 1000)),
    extract = async (): Promise<object> => ({ ...article, status: 200 }),
  }) {
    const calls: string[] = []
    const listeners = new Map<string, (...values: any[]) => void>()
    const on = (name: string, listener: () => void) => {
      listeners.set(name, listener)
      return () => void listeners.delete(name)
    }
    const view = {
      url: 'http://a.cn/',
      isLoading: load === never,
      on,
      load,
      setMuted: (isMuted: boolean) => calls.push(isMuted ? 'mute' : 'unmute'),
      stop: () => calls.push('stop'),
      debugger: {
        attach: async () => {},
        detach: async () => void calls.push('detach'),
        onEvent: (listener: () => void) => on('network', listener),
        send: async (method: string) =>
          method === 'Runtime.evaluate' ? { result: { value: await extract() } } : undefined,
      },
    }
    const cancel = new AbortController()
    const outcome = readPage(view as never, view.url, 'script', cancel.signal).catch(error => error.message)
    const emit = (name: string, ...values: unknown[]) => listeners.get(name)!(...values)
    const request = (requestId: string, step: string, more = {}) =>
      emit('network', `Network.${step}`, { requestId, frameId: 'main', ...more })
    return { outcome, calls, listeners, cancel, emit, request }
  }
  type Page = ReturnType<typeof openPage>

  test.each<
    [
      string,
      Parameters<typeof openPage>[0],
      (page: Page) => void,
      result: unknown,
      seconds: number,
      stop?: 'stop',
    ]
  >([
    ['is read half a second after its last request', {}, () => {}, article, 2],
    [
      'is read when its late requests have ended, too',
      {},
      page => {
        page.request('page', 'requestWillBeSent', { type: 'Document' })
        page.request('frame', 'requestWillBeSent', { type: 'Document', frameId: 'advertisement' })
        page.request('chat', 'requestWillBeSent', { type: 'WebSocket' })
        page.request('worker', 'requestWillBeSent', { type: 'Script', loaderId: '' })
        page.request('frame', 'responseReceived', { type: 'Document', frameId: 'advertisement' })
        page.request('page', 'responseReceived', { type: 'Document' })
        setTimeout(() => page.request('page', 'loadingFinished'), 4000)
      },
      article,
      5,
    ],
    [
      'that always loads something is read after 20 seconds',
      {},
      page => page.request('a', 'requestWillBeSent', { type: 'Script' }),
      article,
      20,
    ],
    ['that never loads is stopped and read as it is', { load: never }, () => {}, article, 20, 'stop'],
    ['that replaces itself while it loads is read', { load: refused(-3) }, () => {}, article, 1],
    ['without an address', { load: refused(-105) }, () => {}, '无法打开该网页：NAME_NOT_RESOLVED', 0],
    [
      'that reports an error',
      { extract: async () => ({ ...article, status: 404 }) },
      () => {},
      '无法打开该网页：HTTP 404',
      2,
    ],
    [
      'that comes with an error status but has a long text is read',
      { extract: async () => ({ ...article, html: '文'.repeat(2000), status: 404 }) },
      () => {},
      { ...article, html: '文'.repeat(2000) },
      2,
    ],
    ['whose script never ends is given up', { extract: never }, () => {}, '网页正文提取失败', 22],
    [
      'that leads to an unreachable one',
      {},
      page => {
        page.emit('didFailLoad', { isMainFrame: false, code: -105, description: 'an advertisement' })
        page.emit('didFailLoad', { isMainFrame: true, code: -3, description: 'replaced' })
        page.emit('didFailLoad', { isMainFrame: true, code: -105, description: 'GONE' })
      },
      '无法打开该网页：GONE',
      0,
    ],
    ['that crashes', {}, page => page.emit('crashed', {}), '网页渲染进程异常退出', 0],
    ['whose view is closed', {}, page => page.emit('destroyed'), '无法打开该网页：网页渲染进程已退出', 0],
    ['that is cancelled', {}, page => page.cancel.abort(new Error('已取消')), '已取消', 0, 'stop'],
  ])('%s', async (_, behaviour, happen, result, seconds, stop) => {
    vi.useFakeTimers()
    const page = openPage(behaviour)
    const startedAt = Date.now()
    const ended = page.outcome.then(result => [result, Math.ceil((Date.now() - startedAt) / 1000)])
    await vi.advanceTimersByTimeAsync(0)
    happen(page)
    await vi.advanceTimersByTimeAsync(100_000)
    expect(await ended).toEqual([result, seconds])
    expect(page.calls).toEqual(['mute', ...(stop ? [stop] : []), 'detach'])
    expect([page.listeners.size, vi.getTimerCount()]).toEqual([0, 0])
  })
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
