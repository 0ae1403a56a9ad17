// @vitest-environment jsdom

import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, renderHook, waitFor } from '@testing-library/react'
import type { PropsWithChildren } from 'react'
import { toast } from 'sonner'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import { fakeMain } from '../testing-bridge'

const { AuthProvider, useAuth } = await import('./auth-provider')
const { isBrandClaimDismissed, setBrandClaimDismissed } = await import('../brands/claim-dismissal')

const client = new QueryClient()
const wrapper = ({ children }: PropsWithChildren) => (
  <QueryClientProvider client={client}>
    <AuthProvider>{children}</AuthProvider>
  </QueryClientProvider>
)

const user = { id: 'a1', phone: '', created_at: '' }
const me = vi.fn<() => Promise<Response>>()
const logout = vi.fn<() => Promise<Response>>()
const unreachable = () => Promise.reject(new TypeError('Failed to fetch'))

beforeEach(() => {
  me.mockReset().mockImplementation(async () => Response.json({ data: user }))
  vi.stubGlobal('fetch', (url: string) => {
    if (url.endsWith('/exchange')) {
      // Encoded, the name contains both characters that tokens use in place of "+" and "/", several times.
      const claims = Buffer.from('{"sub":"b2","name":"~~~~~~?????"}').toString('base64url')
      return Promise.resolve(Response.json({ data: { access_token: `.${claims}.`, refresh_token: 'r' } }))
    }
    return url.endsWith('/logout') ? logout() : me()
  })
  fakeMain.handle({
    'auth:getAccessToken': () => 'token',
    'auth:getRefreshToken': () => 'refresh',
    'auth:getSignedInAccount': () => 'a1',
    'auth:setSessionCredentials': () => {},
    'auth:clearAccessToken': () => {},
    'auth:clearRefreshToken': () => {},
    'tracking:identify': () => {},
    'tracking:clear': () => {},
    'workflow:syncNow': () => ({ ok: true, synced: 0, skipped: 0 }),
  })
})
afterEach(() => {
  cleanup()
  location.hash = ''
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('without the service, the signed-in account is used until the service is back', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true })
  me.mockImplementation(unreachable)
  const { result } = renderHook(useAuth, { wrapper })
  await waitFor(() => expect(result.current.loading).toBe(false))
  expect(result.current.user).toMatchObject({ id: 'a1', name: '离线' })
  const notices = () => toast.getToasts().map(notice => 'title' in notice && notice.title)
  expect(notices()).toEqual(['暂时连不上服务'])

  me.mockImplementation(async () => Response.json({ data: user }))
  await act(() => vi.advanceTimersByTimeAsync(10_000))
  expect(result.current.user).toEqual(user)
  expect(notices()).toEqual([])
})

test('an access token that a failing disk has damaged is renewed', async () => {
  const token = `.${btoa('{"sub":"a1"}')}.`
  let stored: string | undefined
  fakeMain.handle({
    'auth:getAccessToken': () => {
      if (stored) return stored
      throw new AppError('internal', 'Internal error')
    },
    'auth:deduplicatedRefreshAccessToken': () => (stored = token),
  })
  const { result } = renderHook(useAuth, { wrapper })
  await waitFor(() => expect(result.current.loading).toBe(false))
  expect(result.current.user).toEqual(user)
})

test('a late result of the start-up check does not replace the user who has signed in meanwhile', async () => {
  let answer = (_: Response) => {}
  me.mockImplementationOnce(() => new Promise(resolve => (answer = resolve)))
  const { result } = renderHook(useAuth, { wrapper })
  await waitFor(() => expect(me).toHaveBeenCalledOnce())
  const newUser = { ...user, id: 'b2' }
  me.mockImplementation(async () => Response.json({ data: newUser }))
  await act(() => result.current.exchangeDesktopCode('code', 'state', 'verifier'))
  await act(async () => answer(Response.json({ data: user })))
  await waitFor(() => expect(result.current).toMatchObject({ loading: false, user: newUser }))
})

test.each([
  { outcome: 'is renewed', refreshToken: 'refresh', fails: false },
  { outcome: 'cannot be renewed for now', refreshToken: 'refresh', fails: true },
  { outcome: 'has ended', refreshToken: null, fails: true },
])('a sign-in that the model refuses $outcome', async ({ refreshToken, fails }) => {
  vi.useFakeTimers({ shouldAdvanceTime: true })
  const token = `.${btoa('{"sub":"a1"}')}.`
  fakeMain.handle({
    'auth:deduplicatedRefreshAccessToken': () => (fails ? null : token),
    'auth:getAccessToken': () => token,
    'auth:getRefreshToken': () => refreshToken,
  })
  const { result } = renderHook(useAuth, { wrapper })
  await waitFor(() => expect(result.current.user).toEqual(user))
  for (const _ of ['one conversation', 'another'])
    fakeMain.send('agent:app-event', { type: 'LLMAuthError', code: 401, message: 'Unauthorized' })
  await act(() => vi.advanceTimersByTimeAsync(5000))

  expect(fakeMain.calls('auth:deduplicatedRefreshAccessToken')).toHaveLength(fails ? 3 : 1)
  expect(fakeMain.calls('auth:setSessionCredentials')).toEqual(
    fails ? [] : [{ token, refreshToken, accountId: 'a1' }],
  )
  expect(result.current).toMatchObject(
    refreshToken ? { user } : { user: undefined, error: '登录已过期，请重新登录' },
  )
  expect([!!result.current.error, location.hash]).toEqual([fails, refreshToken ? '' : '#/login'])
})

test('tokens never end up with an account that they do not belong to', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true })
  const { result } = renderHook(useAuth, { wrapper })
  await waitFor(() => expect(result.current.user).toEqual(user))
  // The code is for b2, but the service goes on answering with a1.
  await act(() => expect(result.current.exchangeDesktopCode('code', 'state', 'verifier')).rejects.toThrow())
  expect(result.current.user).toEqual(user)
  expect(fakeMain.calls('auth:setSessionCredentials')).toHaveLength(1)

  const token = `.${btoa('{"sub":"b2"}')}.`
  fakeMain.handle({ 'auth:deduplicatedRefreshAccessToken': () => token, 'auth:getAccessToken': () => token })
  fakeMain.send('agent:app-event', { type: 'LLMAuthError', code: 401, message: 'Unauthorized' })
  await act(() => vi.advanceTimersByTimeAsync(5000))
  expect(fakeMain.calls('auth:deduplicatedRefreshAccessToken')).toHaveLength(3)
  expect(fakeMain.calls('auth:setSessionCredentials')).toHaveLength(1)
})

test.each([
  ['AUTH_CODE_EXPIRED', '登录码已过期，请重新登录'],
  ['AUTH_STATE_MISMATCH', '登录状态校验失败，请重新登录'],
])(
  'a sign-in code refused with %s leaves the start-up check in charge and says "%s"',
  async (code, error) => {
    vi.stubGlobal('fetch', (url: string) =>
      url.endsWith('/exchange') ? Promise.resolve(Response.json({ code }, { status: 400 })) : me(),
    )
    const { result } = renderHook(useAuth, { wrapper })
    await act(() => expect(result.current.exchangeDesktopCode('code', 'state', 'verifier')).rejects.toThrow())
    await waitFor(() => expect(result.current).toMatchObject({ error, user, loading: false }))
    expect(fakeMain.calls('auth:setSessionCredentials')).toEqual([])
  },
)

test.each([
  { service: 'confirms it', reply: async () => Response.json({}) },
  { service: 'cannot be reached', reply: unreachable },
  { service: 'stays silent', reply: () => new Promise<Response>(() => {}) },
])('signing out forgets the tokens and the user before the service $service', async ({ reply }) => {
  const cleared = vi.fn()
  logout.mockImplementation(() => {
    for (const channel of ['auth:clearAccessToken', 'auth:clearRefreshToken'] as const)
      cleared(...fakeMain.calls(channel))
    return reply()
  })
  const { result } = renderHook(useAuth, { wrapper })
  await waitFor(() => expect(result.current.user).toEqual(user))
  setBrandClaimDismissed('a1')
  toast.warning('合同.docx 没有导入')

  act(() => void result.current.logout().catch(() => {}))
  await waitFor(() => expect(cleared.mock.calls).toEqual([[{ accountId: 'a1' }], [{ accountId: 'a1' }]]))
  expect([result.current.user, toast.getToasts()]).toEqual([undefined, []])
  expect([fakeMain.calls('tracking:clear').length, isBrandClaimDismissed('a1')]).toEqual([1, false])
})
