import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { log } from '../shell/log'
import { setActiveAccountId } from './active-account'
import { authenticatedFetch, authenticatedFetchJson, type ServiceRequest } from './service-client'
import { TokenStore } from './token-store'

interface Reply {
  status?: number
  body?: unknown
}
type Answer = (request: IncomingMessage, body: any) => Reply | 'silence' | Promise<Reply | 'silence'>

let server: Server
let url: string
let dir: string
let store: TokenStore
let refreshes: string[]
let requests: string[]
let answerRefresh: Answer
let answerRequest: Answer

const tokenOf = (seconds: number, name: string) =>
  `h.${Buffer.from(JSON.stringify({ exp: Math.floor(Date.now() / 1000) + seconds, name })).toString('base64url')}.s`
const tokens = (access: string, refresh?: string) => ({
  body: { code: 200, data: { access_token: access, refresh_token: refresh } },
})
const stored = () => [store.getAccessToken(), store.getRefreshToken()]
const call = (request: ServiceRequest = {}) =>
  authenticatedFetchJson(`${url}/api`, { userDataPath: dir, serverUrl: `${url}/`, ...request })

const old = tokenOf(30, 'old')
const usable = tokenOf(600, 'usable')
const fresh = tokenOf(900, 'fresh')

beforeEach(async () => {
  dir = mkdtempSync(join(tmpdir(), 'accounts-'))
  store = new TokenStore(dir, 'a')
  setActiveAccountId(dir, 'a')
  store.setRefreshToken('refresh-1')
  refreshes = []
  requests = []
  answerRefresh = () => tokens(fresh)
  answerRequest = ({ headers }) => (headers.authorization === `Bearer ${fresh}` ? {} : { status: 401 })
  server = createServer(async (request, response) => {
    let text = ''
    for await (const chunk of request) text += chunk
    const body = text && JSON.parse(text)
    const isRefresh = request.url === '/api/v1/auth/refresh'
    if (isRefresh) refreshes.push(body.refresh_token)
    else requests.push(request.headers.authorization!.slice(7))
    const reply = await (isRefresh ? answerRefresh : answerRequest)(request, body)
    if (reply === 'silence') return
    const { status = 200, body: content = {} } = reply
    response.writeHead(status).end(typeof content === 'string' ? content : JSON.stringify(content))
  }).listen(0, '127.0.0.1')
  await new Promise(done => server.once('listening', done))
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  server.closeAllConnections()
  server.close()
  rmSync(dir, { recursive: true })
})

/** Time-outs run a hundred times faster; the given ones are handed back. */
function hurryTimeouts() {
  const timeout = AbortSignal.timeout.bind(AbortSignal)
  const spy = vi.spyOn(AbortSignal, 'timeout').mockImplementation(ms => timeout(ms / 100))
  return () => spy.mock.calls.map(([ms]) => ms)
}

test('ten requests with a short-lived token share one refresh', async () => {
  store.setAccessToken(old)
  answerRefresh = () => tokens(fresh, 'refresh-2')
  await Promise.all(Array.from({ length: 10 }, () => call()))
  expect(refreshes).toEqual(['refresh-1'])
  expect(requests).toEqual(Array(10).fill(fresh))
  expect(stored()).toEqual([fresh, 'refresh-2'])
})

test('ten requests that meet a 401 at different moments share one refresh too', async () => {
  store.setAccessToken(usable)
  answerRequest = async ({ headers }) => {
    if (headers.authorization === `Bearer ${fresh}`) return {}
    await new Promise(done => setTimeout(done, requests.length * 5))
    return { status: 401 }
  }
  await Promise.all(Array.from({ length: 10 }, () => call()))
  expect(refreshes).toHaveLength(1)
  expect(requests).toHaveLength(20)
})

const unreachable = { code: 'network_error', message: '网络连接异常，刷新登录凭证失败，请稍后重试' }
test.each([
  {
    refresh: { status: 403 },
    before: { code: 'unauthorized', message: '未登录或登录态已失效，请重新登录' },
    after: { code: 'unauthorized', message: '登录态已失效，请重新登录' },
    keeps: false,
  },
  { refresh: { status: 500 }, before: unreachable, after: unreachable, keeps: true },
  { refresh: 'silence' as const, before: unreachable, after: unreachable, keeps: true },
  { refresh: { body: 'no JSON' }, before: unreachable, after: unreachable, keeps: true },
  { refresh: tokens('a token without expiry'), before: unreachable, after: unreachable, keeps: true },
])('a refresh answered with $refresh', async ({ refresh, before, after, keeps }) => {
  const timeouts = hurryTimeouts()
  answerRefresh = () => refresh
  for (const [token, failure] of [
    [old, before],
    [usable, after],
  ] as const) {
    store.setAccessToken(token)
    store.setRefreshToken('refresh-1')
    await expect(call()).rejects.toMatchObject(failure)
    expect(stored()).toEqual(keeps ? [token, 'refresh-1'] : [null, null])
  }
  expect(timeouts()).toEqual([10_000, 15_000, 10_000])
  expect(requests).toEqual([usable])
})

test('nobody signed in: nothing is sent', async () => {
  store.clearRefreshToken()
  const failure = { code: 'unauthorized', message: '未登录或登录态已失效，请重新登录' }
  await expect(call()).rejects.toMatchObject(failure)
  await expect(call({ getActiveAccountId: () => null })).rejects.toMatchObject(failure)
  expect([...refreshes, ...requests]).toEqual([])
})

test('a second 401 ends the session without a third attempt', async () => {
  store.setAccessToken(usable)
  answerRequest = () => ({ status: 401 })
  const reply = await authenticatedFetch(url, { userDataPath: dir, serverUrl: url })
  expect(reply.status).toBe(401)
  expect(requests).toEqual([usable, fresh])
  expect(stored()).toEqual([null, null])
})

test.each(['refresh', 'refused refresh', 'second 401'])('a sign-in made during a %s stays', async moment => {
  const newSession = [tokenOf(700, 'new session'), 'refresh of the new session'] as const
  const signIn = () => {
    store.setAccessToken(newSession[0])
    store.setRefreshToken(newSession[1])
  }
  answerRefresh = () => {
    if (moment !== 'second 401') signIn()
    return moment === 'refused refresh' ? { status: 401 } : tokens(fresh, 'refresh-2')
  }
  answerRequest = ({ headers }) => {
    if (requests.length === 2 && moment === 'second 401') signIn()
    return headers.authorization === `Bearer ${newSession[0]}` ? {} : { status: 401 }
  }
  store.setAccessToken(usable)
  const reply = await authenticatedFetch(url, { userDataPath: dir, serverUrl: url })
  expect(reply.status).toBe(moment === 'second 401' ? 401 : 200)
  expect(stored()).toEqual(newSession)
})

test('a sign-out made during a refresh stays', async () => {
  store.setAccessToken(old)
  answerRefresh = () => {
    store.clearAccessToken()
    store.clearRefreshToken()
    return tokens(fresh, 'refresh-2')
  }
  await expect(call()).rejects.toMatchObject({ code: 'unauthorized' })
  expect(stored()).toEqual([null, null])
})

test.each([
  { reply: { body: { data: 1 } }, result: { data: 1 } },
  { reply: { status: 429 }, failure: { code: 'rate_limit_exceeded', message: '请求过于频繁，请稍后再试' } },
  {
    reply: { status: 500, body: 'down' },
    failure: { code: 'external_api_error', message: '请求失败 (500)' },
  },
  {
    reply: { status: 409, body: { code: 'conflict', message: '已存在', detail: { id: 1 } } },
    failure: { code: 'conflict', message: '已存在', details: { id: 1 } },
  },
  { reply: 'silence' as const, failure: { code: 'timeout', message: '网络请求超时，请检查网络连接后重试' } },
])('the service answers $reply', async ({ reply, result, failure }) => {
  hurryTimeouts()
  store.setAccessToken(usable)
  answerRequest = () => reply
  if (failure) await expect(call()).rejects.toMatchObject(failure)
  else expect(await call({ method: 'POST', json: { a: 1 } })).toEqual(result)
})

test('a service that is not there is named with its cause', async () => {
  store.setAccessToken(usable)
  await new Promise(done => server.close(done))
  await expect(call()).rejects.toMatchObject({
    code: 'network_error',
    message: `网络连接异常: connect ECONNREFUSED ${url.slice(7)}`,
  })
})

test('the request log tells everything but tokens', async () => {
  vi.stubEnv('VELMORA_DEBUG_API_LOG', '1')
  const lines: string[] = []
  for (const level of ['info', 'error'] as const)
    vi.spyOn(log, level).mockImplementation((...parts) => void lines.push(JSON.stringify(parts)))
  const secret = 'refresh-of-forty-characters-0123456789ab'
  store.setRefreshToken(secret)
  answerRefresh = () => tokens(fresh, `${secret}-2`)
  await authenticatedFetch(`${url}/a%2Cb?q=%E7%8E%8B`, {
    userDataPath: dir,
    serverUrl: url,
    headers: { 'X-A': 'b' },
  })
  await vi.waitFor(() => expect(lines).toHaveLength(4))

  const text = lines.join('\n')
  for (const token of [secret, fresh]) expect(text).not.toContain(token)
  expect(text).toContain(`"refresh_token":"refresh-...6789ab (len: 40)"`)
  expect(text).toContain(
    `"authorization":"Bearer ${fresh.slice(0, 8)}...${fresh.slice(-6)} (len: ${fresh.length})"`,
  )
  expect(text).toContain('"x-a":"b"')
  expect(text).toMatch(/\[API Response #\d+\] 200 \(\d+ms\) GET http:[^"]+\/a,b\?q=王"/)
})
