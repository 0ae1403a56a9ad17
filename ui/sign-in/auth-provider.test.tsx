// @vitest-environment jsdom

import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, renderHook, waitFor } from '@testing-library/react'
import type { PropsWithChildren } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeMain } from '../testing-bridge'

const { AuthProvider, useAuth } = await import('./auth-provider')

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
    if (url.endsWith('/exchange'))
      return Promise.resolve(
        Response.json({ data: { access_token: `.${btoa('{"sub":"b2"}')}.`, refresh_token: 'r' } }),
      )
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
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('without the service, the signed-in account is used until the service is back', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true })
  me.mockImplementation(unreachable)
  const { result } = renderHook(useAuth, { wrapper })
  await waitFor(() => expect(result.current.loading).toBe(false))
  expect(result.current.user).toMatchObject({ id: 'a1', name: '离线' })

  me.mockImplementation(async () => Response.json({ data: user }))
  await act(() => vi.advanceTimersByTimeAsync(10_000))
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

  act(() => void result.current.logout().catch(() => {}))
  await waitFor(() => expect(cleared.mock.calls).toEqual([[{ accountId: 'a1' }], [{ accountId: 'a1' }]]))
  expect(result.current.user).toBeUndefined()
})
