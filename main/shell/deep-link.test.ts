import { expect, test, vi } from 'vitest'
import type { Application, AppWindow } from '../../runtime/types'
import { createSignInDelivery, findDeepLink, handleAuthCallbackUrl, setupDeepLinkHandler } from './deep-link'
import { TestApplication } from './testing'

test.each([
  [
    ['node', 'start.js', '"velmora://auth/callback?code=a&state=b"'],
    ['a', 'b'],
  ],
  [["'velmora://auth/callback?code=%E4%B8%AD&state=b' "], ['中', 'b']],
  [['velmora://auth/callback?code=a'], undefined],
  [['velmora://settings?code=a&state=b'], undefined],
  [['https://velmora.test/'], undefined],
])('finds the deep link in %j', (argv, signIn) => {
  const onSignIn = vi.fn()
  handleAuthCallbackUrl(findDeepLink(argv), onSignIn)
  expect(onSignIn.mock.calls[0]).toEqual(signIn)
})

function windowThat(isLoading: boolean, hasBridge = true) {
  const received: unknown[] = []
  const listeners: Record<string, () => void> = {}
  const window = {
    isLoading,
    hasBridge,
    isDestroyed: false,
    send: (_: string, value: unknown) => received.push(value),
    on(event: string, listener: () => void) {
      listeners[event] = listener
      return () => delete listeners[event]
    },
  }
  return { window: window as unknown as AppWindow, received, emit: (event: string) => listeners[event]?.() }
}

test('a sign-in goes to the first ready window, or else to the first window once it has loaded', () => {
  const [foreign, loading, ready] = [windowThat(false, false), windowThat(true), windowThat(false)]
  let open: AppWindow[] = []
  const signIns = createSignInDelivery({ windows: { all: () => open } } as unknown as Application)

  signIns.receive('before', 'any window')
  open = [foreign.window, loading.window]
  signIns.deliverPending()
  signIns.deliverPending()
  expect(loading.received).toEqual([])
  loading.emit('didFinishLoad')
  loading.emit('didFinishLoad')
  open.push(ready.window)
  signIns.receive('a', 'b')

  expect([foreign, loading, ready].map(({ received }) => received)).toEqual([
    [],
    [{ code: 'before', state: 'any window' }],
    [{ code: 'a', state: 'b' }],
  ])
})

test('a second start hands its sign-in over, brings the minimised window back, and ends', async () => {
  const application = new TestApplication()
  await application.windows.open({} as never)
  const [window] = application.opened
  window!.isMinimized = true
  const focus = vi.spyOn(window!, 'focus')
  const quit = vi.spyOn(application, 'quit').mockReturnValue()
  const onSignIn = vi.fn()
  const start = (isFirst: boolean) => {
    Object.assign(application, { requestSingleInstanceLock: async () => isFirst })
    return setupDeepLinkHandler(application.asApplication, onSignIn)
  }
  expect(await start(true)).toBe(true)
  application.emit('secondInstance', { argv: ['velmora://auth/callback?code=a&state=b'] })
  expect(onSignIn.mock.calls).toEqual([['a', 'b']])
  expect([window!.isMinimized, focus.mock.calls.length, quit.mock.calls.length]).toEqual([false, 1, 0])

  expect(await start(false)).toBe(false)
  expect(quit).toHaveBeenCalledOnce()
})
