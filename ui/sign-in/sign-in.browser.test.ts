import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startWindowPages, type WindowHandlers, type WindowPage } from '../../e2e/support/window-page'
import { deduplicatedRefreshAccessToken } from '../../main/accounts/token-refresh'
import { TokenStore } from '../../main/accounts/token-store'
import { PAGE_ORIGIN } from '../../runtime/types'
import { type RunningService, startService } from '../../service'

const dir = mkdtempSync(join(tmpdir(), 'sign-in-'))
let service: RunningService
let windows: Awaited<ReturnType<typeof startWindowPages>>
let requests: string[]

beforeAll(async () => {
  service = await startService({
    dataFolder: join(dir, 'service'),
    pageOrigins: [PAGE_ORIGIN],
    onRequest: ({ method, path }) => requests.push(`${method} ${path.replace('/api/v1', '')}`),
  })
  process.env.VELMORA_SERVICE_URL = service.url
  windows = await startWindowPages()
})
afterAll(async () => {
  await windows?.stop()
  await service?.stop()
  rmSync(dir, { recursive: true })
})

/** The main process's side of signing in, with real token files. */
let accountId: string
let events: [name: string, properties?: Record<string, unknown>][]
let opened: { loginPageUrl: string; state?: string; codeChallenge?: string }[]
let handlers: WindowHandlers
let window: WindowPage
const tokens = (id = accountId) => new TokenStore(join(dir, 'user-data'), id)

beforeEach(() => {
  requests = []
  events = []
  opened = []
  accountId = ''
  handlers = {
    'auth:getAccessToken': () => tokens().getAccessToken(),
    'auth:getRefreshToken': () => tokens().getRefreshToken(),
    'auth:getSignedInAccount': () => (tokens().getRefreshToken() ? accountId : null),
    'auth:deduplicatedRefreshAccessToken': () =>
      deduplicatedRefreshAccessToken({ accountId, tokenStore: tokens() }),
    'auth:setSessionCredentials': ({ token, refreshToken, accountId: id }) => {
      accountId = id
      tokens().setAccessToken(token)
      tokens().setRefreshToken(refreshToken)
    },
    'auth:clearAccessToken': () => tokens().clearAccessToken(),
    'auth:clearRefreshToken': () => tokens().clearRefreshToken(),
    'auth:openWebLogin': request => {
      opened.push(request)
      return { state: request.state ?? '' }
    },
    'tracking:track': ({ name, properties }) => void events.push([name, properties]),
    'tracking:identify': () => {},
    'tracking:clear': () => {},
  }
})
afterEach(() => window.close())

const open = async () => {
  window = await windows.open({ serviceUrl: service.url }, handlers)
}
const keep = (pair: { access_token: string; refresh_token: string }) => {
  tokens().setAccessToken(pair.access_token)
  tokens().setRefreshToken(pair.refresh_token)
}
/** The computer may be busy with other tests. */
const PATIENCE_MS = 15_000
const eventually = (check: () => unknown) => vi.waitFor(check, PATIENCE_MS)
const fragment = () => window.page.evaluate(() => location.hash)
const shown = (text: string) =>
  window.page.waitForFunction(
    text => document.body.textContent.includes(text),
    { timeout: PATIENCE_MS },
    text,
  )
const properties = (name: string) => events.find(event => event[0] === name)?.[1]

test('a fresh window shows the login page in Chinese, whatever the system language', async () => {
  await open()
  await shown('欢迎回来')
  const page = await window.page.evaluate(() => ({
    title: document.title,
    theme: [document.documentElement.className, localStorage.getItem('velmora-theme')],
    text: document.querySelector('main')!.textContent,
    links: [...document.querySelectorAll('main a')].map(link => [
      link.textContent,
      link.getAttribute('href'),
    ]),
  }))
  const links = [
    ['《用户协议》', `${service.url}/terms`],
    ['《隐私政策》', `${service.url}/privacy`],
  ]
  expect(page).toMatchObject({ title: 'Sorvent', theme: ['light', 'light'], links })
  expect(page.text).toContain('登录即表示您同意《用户协议》和《隐私政策》')
  expect(await fragment()).toBe('#/login')
})

/** Signs in as the user would in the system browser, and returns the deep link's parameters. */
async function signInOnTheWeb() {
  await window.page.click('main button')
  await eventually(() => expect(opened).toHaveLength(1))
  const { loginPageUrl, state, codeChallenge } = opened.pop()!
  expect(loginPageUrl).toBe(`${service.url}/dashboard/login`)
  expect(state).toMatch(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/)
  expect(codeChallenge).toMatch(/^[\w-]{43}$/)
  const query = new URLSearchParams({
    redirect: 'velmora://auth/callback',
    state: state!,
    code_challenge: codeChallenge!,
    create: '1',
  })
  const reply = await fetch(`${loginPageUrl}/desktop-bridge?${query}`, {
    method: 'POST',
    body: new URLSearchParams({ name: `person-${Date.now()}`, password: 'correct horse' }),
  })
  const link = /velmora:[^"]*/.exec(await reply.text())![0].replaceAll('&amp;', '&')
  return Object.fromEntries(new URL(link).searchParams) as { code: string; state: string }
}

test('signing in on the web site leads from the login page into the application', async () => {
  await open()
  await shown('使用网页登录')
  const callback = await signInOnTheWeb()
  await shown('请在打开的浏览器页面中登录')
  await window.send('auth:deep-link-callback', callback)
  await eventually(async () => expect(await fragment()).toBe('#/'))
  expect(tokens().getAccessToken()).toBeTruthy()
  await eventually(() => expect(properties('login_success')).toEqual({ source: 'deep_link' }))
})

test('a callback that matches no attempt of this page is rejected without calling the service', async () => {
  await open()
  await shown('使用网页登录')
  const { code } = await signInOnTheWeb()
  await window.send('auth:deep-link-callback', { code, state: crypto.randomUUID() })
  await shown('登录失败，请重试')
  await eventually(() =>
    expect(properties('login_failed')).toMatchObject({ error: '登录请求已失效，请重新发起登录' }),
  )
  expect(requests).not.toContain('POST /auth/desktop/exchange')
})

test('a restart with an old access token skips the login page', async () => {
  const pair = await service.signUp('restarted')
  accountId = pair.accountId
  keep({ ...pair, access_token: 'expired' })
  await open()
  await shown('加载中...')
  expect(await fragment()).toBe('')
  expect(requests.filter(request => request.endsWith('/auth/refresh'))).toHaveLength(1)
  expect(events.map(([name]) => name)).not.toContain('screen_view')
})

test('an account that the service refuses lands on the login page and stays there', async () => {
  accountId = 'somebody'
  keep({ access_token: 'expired', refresh_token: 'revoked' })
  await open()
  await shown('欢迎回来')
  expect([await fragment(), tokens().getRefreshToken()]).toEqual(['#/login', null])
})

test('an error in a timer leaves the page alone and is reported once', async () => {
  await open()
  await shown('欢迎回来')
  await window.page.evaluate(() => {
    setTimeout(() => {
      throw new Error('late')
    })
  })
  await eventually(() => expect(properties('sys_unhandled_exception')).toBeTruthy())
  expect(events.filter(([name]) => name === 'sys_unhandled_exception')).toHaveLength(1)
  await eventually(() =>
    expect(properties('sys_unhandled_exception')).toMatchObject({ source: 'renderer', error_name: 'Error' }),
  )
  expect(window.log.join('\n')).toContain('[Renderer window error]')
  await shown('欢迎回来')
})

test('when a screen fails to render, the window offers to reload and to restart', async () => {
  const pressed: string[] = []
  handlers['app:reloadWindow'] = () => void pressed.push('reload')
  handlers['app:relaunch'] = () => void pressed.push('relaunch')
  window = await windows.open({ serviceUrl: service.url }, handlers, { missing: /login-page.*js$/ })
  await shown('应用遇到错误')
  for (const button of await window.page.$$('button')) await button.click()
  await eventually(() => expect(pressed).toEqual(['reload', 'relaunch']))
  await eventually(() =>
    expect(properties('err_ui_render_error')).toMatchObject({ boundary_name: 'GlobalErrorBoundary' }),
  )
})
