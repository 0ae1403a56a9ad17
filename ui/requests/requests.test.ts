import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { toast } from 'sonner'
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { deduplicatedRefreshAccessToken } from '../../main/accounts/token-refresh'
import { TokenStore } from '../../main/accounts/token-store'
import { type RunningService, startService } from '../../service'
import { fakeMain, fakeSettings } from '../testing-bridge'
import type { getFriendlyErrorMessage as FriendlyErrorMessage } from './error-texts'
import type { unwrapIpcResult as UnwrapIpcResult } from './ipc-result'
import type * as ServiceApi from './service-api'

const dir = mkdtempSync(join(tmpdir(), 'requests-'))
let service: RunningService
let accountId: string
let refreshes: number
const tokens = () => new TokenStore(dir, accountId)
const events = () => fakeMain.calls('tracking:track').map(({ name, properties }) => [name, properties])
const toasts = vi.spyOn(toast, 'error')

let api: typeof ServiceApi
let getFriendlyErrorMessage: typeof FriendlyErrorMessage
let unwrapIpcResult: typeof UnwrapIpcResult

beforeAll(async () => {
  service = await startService({
    dataFolder: join(dir, 'service'),
    onRequest: ({ path }) => void (path.endsWith('/auth/refresh') && refreshes++),
  })
  Object.assign(globalThis, { location: { hash: '' } })
  fakeSettings.serviceUrl = service.url
  api = await import('./service-api')
  ;({ getFriendlyErrorMessage } = await import('./error-texts'))
  ;({ unwrapIpcResult } = await import('./ipc-result'))
})
afterAll(async () => {
  await service.stop()
  rmSync(dir, { recursive: true })
})

const shownToasts = () => toasts.mock.calls.map(([text]) => text)

beforeEach(async () => {
  const pair = await service.signUp(`person-${Math.random()}`)
  accountId = pair.accountId
  tokens().setAccessToken(pair.access_token)
  tokens().setRefreshToken(pair.refresh_token)
  refreshes = 0
  fakeMain.handle({
    'auth:getAccessToken': () => tokens().getAccessToken(),
    'auth:getRefreshToken': () => tokens().getRefreshToken(),
    'auth:deduplicatedRefreshAccessToken': () =>
      deduplicatedRefreshAccessToken({ accountId, tokenStore: tokens(), serverUrl: service.url }),
    'auth:clearAccessToken': () => {},
    'auth:clearRefreshToken': () => {},
  })
  toasts.mockClear()
  location.hash = ''
})

describe('calls of the service', () => {
  test('concurrent requests with a rejected token share one refresh and all succeed', async () => {
    tokens().setAccessToken('old')
    const replies = await Promise.all(Array.from({ length: 50 }, () => api.apiGet('/auth/me')))
    expect(replies.filter(reply => reply.data)).toHaveLength(50)
    expect(refreshes).toBe(1)
  })

  test('a refresh that fails on the network fails the call but keeps the session', async () => {
    tokens().setAccessToken('old')
    const end = service.misbehave('POST /api/v1/auth/refresh', { status: 503 })
    const { error } = await api.apiGet('/auth/me')
    end()
    expect([error?.code, location.hash, tokens().getRefreshToken() !== null]).toEqual([
      'network_error',
      '',
      true,
    ])
    expect((await api.apiGet('/auth/me')).data).toBeTruthy()
  })

  test('a refresh that the service rejects ends the session', async () => {
    tokens().setAccessToken('old')
    tokens().setRefreshToken('revoked')
    const { error } = await api.apiGet('/auth/me')
    expect([error?.code, location.hash]).toEqual(['unauthorized', '/login'])
    expect(fakeMain.calls('auth:clearAccessToken')).toHaveLength(1)
    expect(fakeMain.calls('auth:clearRefreshToken')).toHaveLength(1)
    expect(events().filter(([name]) => name === 'auth_logout')).toHaveLength(1)
  })

  test.each([
    {
      fault: {
        status: 422,
        body: '{"detail":[{"loc":["body","name"],"msg":"太短"},{"loc":["body","website_url"],"msg":"无效"}]}',
      },
      code: 'internal',
      message: 'name: 太短; website_url: 无效',
    },
    {
      fault: { status: 429, body: '{"detail":{"wait_seconds":30}}' },
      code: 'rate_limit_exceeded',
      message: '{"wait_seconds":30}',
    },
    {
      fault: { status: 403, body: '{"detail":["没有权限",{"loc":"query","msg":"过期"},{"msg":"请续费"}]}' },
      code: 'forbidden',
      message: '没有权限; query: 过期; 请续费',
    },
    { fault: { status: 503, body: 'down' }, code: 'service_unavailable', message: 'API Error: 503' },
    {
      fault: { status: 400, code: 'AUTH_002', message: '密码不对' },
      code: 'validation',
      message: '密码不对',
      quiet: true,
    },
  ])('$message', async ({ fault, code, message, quiet }) => {
    const end = service.misbehave('GET /api/v1/auth/me', fault)
    const { error } = await api.apiGet('/auth/me')
    end()
    expect(error).toMatchObject({ code, message })
    expect(shownToasts()).toEqual(quiet ? [] : [message])
    expect(events()).toMatchObject([
      [
        'err_api_http_error',
        {
          endpoint: '/api/v1/auth/me',
          http_method: 'GET',
          http_status: fault.status,
          error_message: message,
          is_silent: !!quiet,
        },
      ],
    ])
  })

  test.each([true, false])(
    'a service that cannot be reached shows a toast, unless silent: %s',
    async silent => {
      const sent = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'))
      onTestFinished(() => sent.mockRestore())
      const { error } = await api.apiGet('/auth/me', {}, { silent })
      expect(error?.code).toBe('network_error')
      expect(shownToasts()).toEqual(silent ? [] : ['网络请求失败: Failed to fetch'])
    },
  )

  test('calls carry the token, the given parameters and their body as JSON', async () => {
    const sent = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response('{"data":1}'))
    onTestFinished(() => sent.mockRestore())
    const { signal } = new AbortController()
    await api.apiGet('/notes?kind=a', { page: 0, word: '灯 泡', tag: null, sort: undefined }, { signal })
    await api.apiPost('/notes', { text: '甲' })
    await api.apiPut('/notes/1')
    await api.apiDelete('/notes/1')
    const token = { Authorization: `Bearer ${tokens().getAccessToken()}` }
    const json = { 'Content-Type': 'application/json', ...token }
    const notes = `${service.url}/api/v1/notes`
    expect(sent.mock.calls).toEqual([
      [`${notes}?kind=a&page=0&word=%E7%81%AF+%E6%B3%A1`, { signal, credentials: 'include', headers: token }],
      [notes, { method: 'POST', credentials: 'include', headers: json, body: '{"text":"甲"}' }],
      [`${notes}/1`, { method: 'PUT', credentials: 'include', headers: json }],
      [`${notes}/1`, { method: 'DELETE', credentials: 'include', headers: token }],
    ])
  })

  test('a success without a body has no data', async () => {
    const end = service.misbehave('GET /api/v1/auth/me', { status: 200, body: '' })
    expect(await api.apiGet('/auth/me')).toEqual({ data: undefined })
    end()
  })
})

test.each([
  [
    { code: 'validation', message: 'x', details: { field: 'brandId', reason: 'invalid_format' } },
    '品牌 ID 格式不正确。',
  ],
  [{ code: 'validation', message: '名称过长', details: { issues: [] } }, '参数错误: 名称过长'],
  [{ code: 'not_found', message: '', details: { resourceType: 'brand' } }, '对应的品牌信息不存在或已被删除'],
  [{ code: 'not_found', message: '', details: { resourceType: 'cloud' } }, '记录不存在'],
  [{ code: 'not_found', message: 'File not found', details: { filename: 'a.md' } }, '文件已被移动或删除'],
  [
    { code: 'parse_failed', message: '', details: { type: 'scanned_pdf' } },
    '目前暂不支持扫描件 PDF，请上传可编辑的文档',
  ],
  [
    { code: 'file_too_large', message: '', details: { limitMB: 20 } },
    '文件大小超过限制，请选择小于 20MB 的文件',
  ],
  [{ code: 'unheard_of', message: '/home/me/x' }, '操作失败，请稍后重试'],
  [new TypeError('Failed to fetch'), '网络连接错误'],
  [new Error('ENOSPC: no space left on device'), '磁盘空间不足'],
  [
    Object.assign(new Error('The model is gone'), { name: 'NotFoundError' }),
    '请求的 AI 模型不可用或已下线，请更换模型后重试',
  ],
  [Object.assign(new Error('502 Bad Gateway'), { name: 'APIError' }), '服务暂时不可用'],
  [new Error('OpenAI: insufficient_quota'), 'AI 服务额度已用尽'],
  ['text', '操作失败，请稍后重试'],
])('%o is shown as %s', (error, text) => {
  expect(getFriendlyErrorMessage(error)).toBe(text)
})

test('a rejected request shows one toast and an aborted one none; both are thrown and reported', () => {
  const refuse = (code: string) => () =>
    unwrapIpcResult({ error: { code, message: 'C:\\secret', details: { type: 'changed' } } }, 'brands:get')
  expect(refuse('conflict')).toThrow(
    expect.objectContaining({
      message: '操作冲突：目标资源已存在',
      code: 'conflict',
      details: { type: 'changed' },
    }),
  )
  expect(refuse('aborted')).toThrow('操作已取消')
  expect(shownToasts()).toEqual(['操作冲突：目标资源已存在'])
  expect(events().map(([name]) => name)).toEqual([
    'err_error_message_leak_check',
    'err_ipc_invoke_error',
    'err_ipc_invoke_error',
  ])
  expect(events()[0][1]).toMatchObject({ channel: 'brands:get', has_absolute_path: true })
})
