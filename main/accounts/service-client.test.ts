import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type RunningService, startService } from '../../service'
import { log } from '../base/log'
import { setActiveAccountId } from './active-account'
import { authenticatedFetch, authenticatedFetchJson, type ServiceRequest } from './service-client'
import { StoredSessions } from './stored-sessions'
import { TokenStore } from './token-store'

const REFRESH = 'POST /api/v1/auth/refresh'
const ME = 'GET /api/v1/auth/me'
/** The service accepts the request but responds later than any test waits. */
const silence = { delayMs: 3000, status: 503 }

type Session = { accountId: string; access_token: string; refresh_token: string }

const dir = mkdtempSync(join(tmpdir(), 'accounts-client-'))
let service: RunningService
let serviceClock = 0
/** Signing up is slow, so all accounts are created at once: some with fresh tokens, some with 30 seconds left. */
let full: Session[]
let short: Session[]
let requests: string[]
let onRequest: (route: string) => void
let session: Session
let store: TokenStore
let faults: (() => void)[]

beforeAll(async () => {
  service = await startService({
    dataFolder: join(dir, 'service'),
    now: () => Date.now() + serviceClock,
    onRequest({ method, path, headers }) {
      requests.push(`${method} ${path}`)
      if (path === '/api/v1/auth/me') expect(headers.authorization).toMatch(/^Bearer .{100}/)
      onRequest(`${method} ${path}`)
    },
  })
  const signUp = (prefix: string, count: number) =>
    Promise.all(Array.from({ length: count }, (_, i) => service.signUp(`${prefix}-${i}`)))
  full = await signUp('full', 25)
  serviceClock = -3570_000
  short = await signUp('short', 9)
  serviceClock = 0
})
afterAll(async () => {
  await service.stop()
  rmSync(dir, { recursive: true })
})

function signIn(as: Session) {
  session = as
  store = new TokenStore(dir, session.accountId)
  setActiveAccountId(dir, session.accountId)
  keep(session)
}
const keep = ({ access_token, refresh_token }: Session) => {
  store.setAccessToken(access_token)
  store.setRefreshToken(refresh_token)
}
const stored = () => [store.getAccessToken(), store.getRefreshToken()]
const tokensOf = ({ access_token, refresh_token }: Session) => [access_token, refresh_token]
const misbehave: RunningService['misbehave'] = (route, fault) => {
  const end = service.misbehave(route, fault)
  faults.push(end)
  return end
}
const options = () => ({ userDataPath: dir, serverUrl: `${service.url}/` })
const call = (request: ServiceRequest = {}) =>
  authenticatedFetchJson(`${service.url}/api/v1/auth/me`, { ...options(), ...request })

beforeEach(() => {
  requests = []
  faults = []
  onRequest = () => {}
  signIn(full.pop()!)
})
afterEach(() => {
  for (const end of faults) end()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

/** Makes timeouts expire twenty times faster and returns the requested durations. */
function hurryTimeouts() {
  const timeout = AbortSignal.timeout.bind(AbortSignal)
  const spy = vi.spyOn(AbortSignal, 'timeout').mockImplementation(ms => timeout(ms / 20))
  return () => spy.mock.calls.map(([ms]) => ms)
}

test('ten requests with a token that expires in 30 seconds cause one refresh', async () => {
  signIn(short.pop()!)
  const replies = await Promise.all(Array.from({ length: 10 }, () => call()))
  expect(replies.map(({ data }) => data.id)).toEqual(Array(10).fill(session.accountId))
  expect(requests.sort()).toEqual([...Array(10).fill(ME), REFRESH])
  for (const [i, token] of stored().entries()) expect(token).not.toBe(tokensOf(session)[i])
})

test('ten requests that get a 401 also share one refresh', async () => {
  misbehave(ME, { status: 401, times: 10 })
  await Promise.all(Array.from({ length: 10 }, () => call()))
  expect(requests.sort()).toEqual([...Array(20).fill(ME), REFRESH])
})

test.each([-3, 3])("one refresh is enough while the service's clock is %i hours ahead", async hours => {
  serviceClock = hours * 3_600_000
  onTestFinished(() => void (serviceClock = 0))
  store.clearAccessToken()
  for (let i = 0; i < 3; i++) expect((await call()).data.id).toBe(session.accountId)
  const [accessToken, refreshToken] = stored()
  new StoredSessions(dir).signIn(session.accountId, accessToken!, refreshToken!)
  await call()
  expect(requests).toEqual([REFRESH, ME, ME, ME, ME])
})

const unreachable = { code: 'network_error', message: '网络连接异常，刷新登录凭证失败，请稍后重试' }
const unauthorized = (message: string) => ({ code: 'unauthorized', message })
test.each([
  {
    refresh: { status: 403 },
    before: unauthorized('未登录或登录态已失效，请重新登录'),
    after: unauthorized('登录态已失效，请重新登录'),
  },
  { refresh: { status: 403, body: '<h1>Blocked by proxy</h1>' }, before: unreachable, after: unreachable },
  { refresh: { status: 500 }, before: unreachable, after: unreachable },
  { refresh: silence, before: unreachable, after: unreachable },
  { refresh: { breakOff: true }, before: unreachable, after: unreachable },
  {
    refresh: { body: '{"data":{"access_token":"has.no.expiry"}}' },
    before: unreachable,
    after: unreachable,
  },
])('a refresh that ends in $refresh', async ({ refresh, before, after }) => {
  const timeouts = hurryTimeouts()
  misbehave(REFRESH, refresh)
  const expectFailure = async (failure: object) => {
    await expect(call()).rejects.toMatchObject(failure)
    expect(stored()).toEqual(failure === unreachable ? tokensOf(session) : [null, null])
  }
  misbehave(ME, { status: 401 })
  await expectFailure(after)
  signIn(short.pop()!)
  await expectFailure(before)
  expect(timeouts()).toEqual([15_000, 10_000, 10_000])
  expect(requests).toEqual([ME, REFRESH, REFRESH])
  for (const end of faults) end()
  vi.restoreAllMocks()
  if (before === unreachable) expect((await call()).data.id).toBe(session.accountId)
})

test('nothing is sent while nobody is signed in', async () => {
  store.clearAccessToken()
  store.clearRefreshToken()
  const failure = unauthorized('未登录或登录态已失效，请重新登录')
  await expect(call()).rejects.toMatchObject(failure)
  await expect(call({ getActiveAccountId: () => null })).rejects.toMatchObject(failure)
  expect(requests).toEqual([])
})

test('a second 401 ends the session without a third attempt', async () => {
  misbehave(ME, { status: 401 })
  const reply = await authenticatedFetch(`${service.url}/api/v1/auth/me`, options())
  expect(reply.status).toBe(401)
  expect(requests).toEqual([ME, REFRESH, ME])
  expect(stored()).toEqual([null, null])
})

test.each([
  { moment: 'a refresh', refresh: {} },
  { moment: 'a refused refresh', refresh: { status: 401 } },
  { moment: 'a second 401', refresh: {} },
])('a sign-in made during $moment is kept', async ({ moment, refresh }) => {
  const isLate = moment === 'a second 401'
  const newSession = full.pop()!
  misbehave(ME, { status: 401, times: isLate ? 2 : 1 })
  misbehave(REFRESH, refresh)
  onRequest = route => {
    if (route === (isLate ? ME : REFRESH) && requests.length === (isLate ? 3 : 2)) keep(newSession)
  }
  const reply = await authenticatedFetch(`${service.url}/api/v1/auth/me`, options())
  expect(reply.status).toBe(isLate ? 401 : 200)
  expect(stored()).toEqual(tokensOf(newSession))
})

test('a sign-out made during a refresh is kept', async () => {
  signIn(short.pop()!)
  onRequest = () => {
    store.clearAccessToken()
    store.clearRefreshToken()
  }
  await expect(call()).rejects.toMatchObject({ code: 'unauthorized' })
  expect(stored()).toEqual([null, null])
})

test.each([
  [{ status: 429 }, { code: 'rate_limit_exceeded', message: '请求过于频繁，请稍后再试' }],
  [
    { status: 500, body: 'down' },
    { code: 'external_api_error', message: '请求失败 (500)' },
  ],
  [
    { status: 409, body: '{"code":"conflict","message":"已存在","detail":{"id":1}}' },
    { code: 'conflict', message: '已存在', details: { id: 1 } },
  ],
  [silence, { code: 'timeout', message: '网络请求超时，请检查网络连接后重试' }],
])('handles the service response %j', async (fault, failure) => {
  hurryTimeouts()
  misbehave(ME, fault)
  await expect(call()).rejects.toMatchObject(failure)
})

test('an unreachable service is reported with the cause', async () => {
  await expect(authenticatedFetch('http://127.0.0.1:59999', options())).rejects.toMatchObject({
    code: 'network_error',
    message: '网络连接异常: connect ECONNREFUSED 127.0.0.1:59999',
  })
})

test('the request log contains everything except tokens', async () => {
  vi.stubEnv('VELMORA_DEBUG_API_LOG', '1')
  const lines: string[] = []
  for (const level of ['info', 'error'] as const)
    vi.spyOn(log, level).mockImplementation((...parts) => void lines.push(JSON.stringify(parts)))
  signIn(short.pop()!)
  await authenticatedFetch(`${service.url}/a%2Cb?q=%E7%8E%8B`, { ...options(), headers: { 'X-A': 'b' } })
  await expect.poll(() => lines).toHaveLength(4)

  const text = lines.join('\n')
  for (const token of [...stored(), ...tokensOf(session)]) expect(text).not.toContain(token)
  const masked = (token: string) => `${token.slice(0, 8)}...${token.slice(-6)} (len: ${token.length})`
  expect(text).toContain(`"refresh_token":"${masked(session.refresh_token)}"`)
  expect(text).toContain(`"authorization":"Bearer ${masked(store.getAccessToken()!)}"`)
  expect(text).toContain('"x-a":"b"')
  expect(text).toMatch(/\[API Response #\d+\] 404 \(\d+ms\) GET http:[^"]+\/a,b\?q=王"/)
})
