// @vitest-environment jsdom

import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, renderHook, waitFor } from '@testing-library/react'
import type { PropsWithChildren } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { fakeMain } from '../testing-bridge'

const { AuthProvider, useAuth } = await import('./auth-provider')

const client = new QueryClient()
const wrapper = ({ children }: PropsWithChildren) => (
  <QueryClientProvider client={client}>
    <AuthProvider>{children}</AuthProvider>
  </QueryClientProvider>
)

afterEach(() => vi.unstubAllGlobals())

test.each([
  { service: 'confirms it', logout: async () => Response.json({}) },
  { service: 'cannot be reached', logout: () => Promise.reject(new TypeError('Failed to fetch')) },
])('signing out forgets the tokens and the user when the service $service', async ({ logout }) => {
  const logoutRequest = vi.fn(logout)
  const user = { id: 'a1', phone: '', created_at: '' }
  vi.stubGlobal('fetch', async (url: string) =>
    url.endsWith('/logout') ? logoutRequest() : Response.json({ data: user }),
  )
  fakeMain.handle({
    'auth:getAccessToken': () => 'token',
    'auth:clearAccessToken': () => {},
    'auth:clearRefreshToken': () => {},
    'tracking:identify': () => {},
    'tracking:clear': () => {},
  })
  const { result } = renderHook(useAuth, { wrapper })
  await waitFor(() => expect(result.current.user).toEqual(user))

  await act(() => result.current.logout().catch(() => {}))
  expect(logoutRequest).toHaveBeenCalledOnce()
  expect(result.current.user).toBeUndefined()
  for (const channel of ['auth:clearAccessToken', 'auth:clearRefreshToken'] as const)
    expect(fakeMain.calls(channel)).toEqual([{ accountId: 'a1' }])
})
