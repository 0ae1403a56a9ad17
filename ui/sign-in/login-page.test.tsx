// @vitest-environment jsdom
import { createHash } from 'node:crypto'
import { act, cleanup, fireEvent, screen } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import { ApiError } from '../requests/errors'
import { fakeMain } from '../testing-bridge'
import { readScreen, renderScreen } from '../testing-screen'

const exchangeDesktopCode = vi.fn()
let endOfSession: string | undefined
vi.mock('./auth-provider', () => ({ useAuth: () => ({ exchangeDesktopCode, error: endOfSession }) }))
vi.mock('../../common/sign-in-backdrop', () => ({ drawBackdrop() {} })) // jsdom has no layout.

const { LoginPage } = await import('./login-page')

beforeEach(() => {
  vi.useFakeTimers()
  exchangeDesktopCode.mockReset()
  fakeMain.handle({ 'auth:openWebLogin': ({ state }) => ({ state: state! }) })
  endOfSession = undefined
  open()
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

const open = () =>
  renderScreen(
    <MemoryRouter>
      <LoginPage />
    </MemoryRouter>,
  )
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
const button = () => screen.getByRole<HTMLButtonElement>('button')
const attempts = () => fakeMain.calls('auth:openWebLogin')
/** Presses the button, waits until it can be pressed again, and returns the request. */
async function begin() {
  const { length } = attempts()
  fireEvent.click(button())
  fireEvent.click(button())
  await vi.waitFor(() => expect(attempts()).toHaveLength(length + 1))
  await pass(1000)
  expect([attempts().length, button().disabled]).toEqual([length + 1, false])
  return attempts()[length]
}
const comeBack = async (state: string) => {
  act(() => fakeMain.send('auth:deep-link-callback', { code: 'code', state }))
  await pass(0)
}

test('the page leads to the web site and then says what to do there', async () => {
  const shown = [
    'Sorvent',
    '欢迎回来',
    '登录您的账户以继续使用',
    '[使用网页登录]',
    '登录即表示您同意 [《用户协议》 http://service.example/terms] 和 [《隐私政策》 http://service.example/privacy]',
  ]
  expect(readScreen()).toEqual(shown)
  expect((await begin()).loginPageUrl).toBe('http://service.example/dashboard/login')
  expect(readScreen()).toEqual(shown.with(2, '请在打开的浏览器页面中登录'))

  cleanup()
  endOfSession = '登录已过期，请重新登录'
  open()
  expect(readScreen()).toEqual(shown.with(2, endOfSession))
})

test('a sign-in that comes back is completed with the verifier of its own attempt', async () => {
  const first = await begin()
  const second = await begin()
  await comeBack(second.state!)
  await comeBack(first.state!)
  const verifiers = exchangeDesktopCode.mock.calls.map(([code, state, verifier]) => ({
    code,
    state,
    verifier,
  }))
  expect(verifiers).toMatchObject([{ state: second.state }, { state: first.state }])
  const challengeOf = ({ verifier }: { verifier: string }) =>
    createHash('sha256').update(verifier).digest('base64url')
  expect(verifiers.map(challengeOf)).toEqual([second.codeChallenge, first.codeChallenge])
  expect(first.codeChallenge).not.toBe(second.codeChallenge)

  await comeBack(first.state!)
  expect(exchangeDesktopCode).toHaveBeenCalledTimes(2)
  expect(screen.getByRole('alert').textContent).toBe('登录失败，请重试')
  expect(screen.getByRole('status').textContent).toMatch(/已失效，请.*重新打开/)
})

test('a link that the browser opens twice is no failed sign-in while the first one is being completed', async () => {
  const { state } = await begin()
  const exchange = Promise.withResolvers<void>()
  exchangeDesktopCode.mockReturnValue(exchange.promise)
  await comeBack(state!)
  await comeBack(state!)
  expect([screen.queryByRole('alert'), button().disabled]).toEqual([null, true])
  await act(async () => exchange.reject(new TypeError('Failed to fetch')))
  expect([screen.getByRole('alert').textContent, button().disabled]).toEqual(['登录失败，请重试', false])
})

test.each([
  ['an expired code', new ApiError(400, 'expired'), /已失效，请.*重新打开/],
  ['a lost connection', new TypeError('Failed to fetch'), /网络连接错误/],
])('a sign-in that fails because of %s says so until the next attempt', async (_, failure, advice) => {
  fakeMain.handle({ 'auth:openWebLogin': () => Promise.reject(new AppError('internal', '')) })
  await begin()
  expect(screen.getByRole('alert').textContent).toBe('无法打开登录页面，请检查默认浏览器设置')
  fakeMain.handle({ 'auth:openWebLogin': ({ state }) => ({ state: state! }) })
  const { state } = await begin()
  expect(screen.queryByRole('alert')).toBeNull()

  exchangeDesktopCode.mockRejectedValue(failure)
  await comeBack(state!)
  expect([screen.getByRole('alert').textContent, button().disabled]).toEqual(['登录失败，请重试', false])
  expect(screen.getByRole('status').textContent).toMatch(advice)
  await begin()
  expect([screen.queryByRole('alert'), screen.getByRole('status').textContent]).toEqual([
    null,
    '请在打开的浏览器页面中登录',
  ])
})
