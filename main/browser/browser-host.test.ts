/*
 * Exercises `BrowserHost` against a simulated web view and window, with no engine behind them. The
 * tests mostly start an operation without awaiting it, call `settled()` so that the load reaches
 * the view, let the view finish or fail, and await the operation last; awaiting it first would
 * hang, since nothing else ends the load. Time limits run on a fake clock that the tests advance
 * by hand. `beforeEach` rebuilds the host and the shared records of broadcast states, tracked
 * events and window messages, against which the results are compared.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { BrowserStatus } from '../../common/browser-status'
import { BrowserHost } from './browser-host'
import { waitForHandBack } from './browser-readiness'
import type { HtmlConverter } from './html-converter'
import type { PageScripts } from './page-scripts'
import { TestView, testWindow } from './testing-view'

vi.mock('../base/log')
// Fake timers replace only the global functions.
vi.mock('node:timers/promises', () => ({
  // The inner `setTimeout` is the global one and is looked up at each call, so it is the fake one
  // once `beforeEach` has installed the fake clock. Without this, delays imported from the module
  // would run in real time.
  setTimeout: (milliseconds: number) => new Promise(resolve => setTimeout(resolve, milliseconds)),
}))

const A = 'http://a.test/'
const B = 'http://b.test/'
/**
 * The host looks views up here by id. A test that replaces the view adds the new one under a new
 * id before it registers that id.
 */
let views: Map<number, TestView>
let view: TestView
let host: BrowserHost
/** Every state that was broadcast, with its URL. */
let states: string[]
/**
 * Tracked events as "name status" or, without a status, "name error_message". An event with
 * neither is just its name, because the trailing space is trimmed.
 */
let events: string[]
/**
 * The window holds a reference to this array, so tests empty it with `length = 0`. Assigning a new
 * array would cut it off from the window.
 */
let sent: unknown[]

beforeEach(() => {
  vi.useFakeTimers()
  view = new TestView(1)
  views = new Map([[1, view]])
  states = []
  events = []
  sent = []
  host = new BrowserHost({
    mainWindow: testWindow(sent),
    webViews: { get: id => views.get(id), prepare() {} },
    scripts: { load: name => `${name} script` } as PageScripts,
    converter: {} as HtmlConverter,
    track: (name, properties) =>
      events.push(`${name} ${properties?.status ?? properties?.error_message ?? ''}`.trim()),
    // Empty parts are dropped, so a closed page, whose URL is '', gives just `idle`, and a pending
    // takeover request adds its reason at the end.
    onStatusChanged: ({ state, url, takeoverReason }: BrowserStatus) =>
      states.push([state, url, takeoverReason].filter(Boolean).join(' ')),
  })
  host.registerWebview(1)
  // Vitest runs the returned function as clean-up after the test.
  return () => vi.useRealTimers()
})

/** Runs all pending work that is not waiting for a timer. */
const settled = () => vi.advanceTimersByTimeAsync(0)
/**
 * Brings the host to `agent_control` on the URL and then clears `states`, so that a test sees just
 * the broadcasts that it causes itself.
 */
async function open(url = A) {
  const opening = host.ensureOpen(url)
  await settled()
  view.finish()
  await opening
  states.length = 0
}
/**
 * Turns a promise into a comparable value: 'done', or the error's code and message. The code is
 * undefined for a plain `Error`. Wrapping a promise at once also gives its rejection a handler
 * while the test goes on with other steps.
 */
const outcome = (work: Promise<unknown>) =>
  work.then(
    () => 'done',
    error => [error.code, error.message],
  )

test('opening, taking over, navigating and closing are each reported once', async () => {
  const heard: string[] = []
  host.on('stateChanged', state => heard.push(state))
  const opening = host.ensureOpen(A)
  await settled()
  expect(host.state).toBe('opening')
  view.finish()
  await opening
  await host.takeover()
  expect(view.commands).toEqual(['overlay-inject', 'overlay-remove'])
  expect([view.debugger.isAttached, view.isMuted]).toEqual([false, true])
  // The user holds the page at this point, so the load of the second address has to end in
  // `user_control` again, not in `agent_control`.
  const navigating = host.ensureOpen(B)
  await settled()
  view.finish()
  await navigating
  await host.close()
  // The opening from idle accounts for the first two entries; the takeover, the navigation and the
  // closing add one each. `opening` is missing because the host does not broadcast it.
  expect(states).toEqual([
    `agent_control ${A}`,
    `agent_control ${A}`,
    `user_control ${A}`,
    `user_control ${B}`,
    'idle',
  ])
  // Whoever waits for the page listens to the host itself.
  expect(heard).toEqual(states.map(state => state.split(' ')[0]))
  expect(view.debugger.isAttached).toBe(false)
  expect(view.url).toBe('about:blank')
})

test('the window learns the address, title and icon of the page, also of one that fails to load', async () => {
  await open()
  sent.length = 0
  Object.assign(view, { icons: ['http://a.test/icon.png'], title: '灯' })
  const icon = { favicon: 'http://a.test/icon.png' }
  // The second, identical event must not lead to another message, hence two messages for the three
  // events here.
  for (let i = 0; i < 2; i++) view.emit('titleUpdated', { title: '灯' })
  view.emit('didNavigateInPage', { url: `${A}#2` })
  expect(sent).toEqual([
    ['browser:navigationChanged', { url: A, title: '灯', ...icon }],
    ['browser:navigationChanged', { url: `${A}#2`, title: '灯', ...icon }],
  ])

  sent.length = 0
  view.icons = []
  view.url = B
  // The view still has its old title, but the message must carry an empty one and no icon, as both
  // belong to the page before.
  view.emit('didFailLoad', { code: -102, description: 'ERR_CONNECTION_REFUSED', url: B, isMainFrame: true })
  expect(sent).toEqual([['browser:navigationChanged', { url: B, title: '' }]])
})

test('the end of the previous load, or the failure of a frame, does not end a load', async () => {
  await open()
  const navigating = host.navigate(B)
  // These three events must leave the load of B running: an end that belongs to the page before,
  // an abort that names the old address, and a failure outside the main frame.
  view.emit('didFinishLoad')
  view.emit('didFailLoad', { code: -3, description: 'ERR_ABORTED', url: A, isMainFrame: true })
  view.emit('didFailLoad', { code: -105, description: 'ERR_NAME_NOT_RESOLVED', url: B, isMainFrame: false })
  expect(host.state).toBe('opening')
  view.finish()
  await navigating
  expect(states).toEqual([`agent_control ${B}`])
})

test('a failed load restores the previous control state', async () => {
  const opening = outcome(host.open(A))
  await settled()
  view.fail(-105, 'ERR_NAME_NOT_RESOLVED')
  expect(await opening).toEqual([undefined, 'ERR_NAME_NOT_RESOLVED'])
  expect(states).toEqual([`idle ${A}`, 'idle'])
  // Otherwise the engine would keep running for the error page.
  expect(view.url).toBe('about:blank')

  // The second half repeats the failure while the user holds the page: control goes back to
  // `user_control`, not to `idle`, and the page is not blanked.
  await open()
  await host.takeover()
  const navigating = outcome(host.navigate(B))
  view.fail(-102, 'ERR_CONNECTION_REFUSED')
  await navigating
  expect(states).toEqual([`user_control ${A}`, `user_control ${B}`, `user_control ${B}`])
})

test.each([
  ['closed', () => host.close(), ['browser_closed', '浏览器已被关闭']],
  [
    'dead',
    () => view.emit('crashed', { reason: 'crashed', exitCode: 5 }),
    ['browser_crashed', '浏览器渲染进程崩溃或无响应（render-process-gone）'],
  ],
])('a page that is %s before its load ends counts as not opened', async (_, end, error) => {
  const opening = outcome(host.open(A))
  await settled()
  // This call queues behind the first one. It must fail with the same error instead of starting
  // its own load after the page has gone.
  const next = outcome(host.ensureOpen(B))
  await settled()
  await end()
  // Closing may leave a load under way in the view. Its late failure must not replace the error
  // that the callers get.
  if (view.isLoading) view.fail(-3, 'ERR_ABORTED')
  expect([await opening, await next]).toEqual([error, error])
  expect(host.state).toBe('idle')
  expect(states.at(-1)).toBe('idle')
  expect(states.join()).not.toContain('agent')
  expect(events).not.toContain('browser_open_complete')
})

test('a takeover just before an opening returns leaves the page with the user', async () => {
  const opening = outcome(host.open(A))
  await settled()
  view.finish()
  // The load has ended, but the code awaiting it has not resumed yet. When it does, it must not
  // take the page back or attach the debugger again.
  await host.takeover()
  await opening
  await settled()
  expect([host.state, view.debugger.isAttached]).toEqual(['user_control', false])
  expect(states.slice(-2)).toEqual([`agent_control ${A}`, `user_control ${A}`])
  // A page that the user opens stays free of automation.
  const navigating = host.navigate(B)
  view.finish()
  view.emit('didFinishLoad')
  await navigating
  await settled()
  expect(view.debugger.isAttached).toBe(false)
})

test('the user takes over at once while the agent loads a page that does not come', async () => {
  await open()
  const navigating = outcome(host.navigate(B))
  await host.takeover()
  // The page is still in `opening`, which would suppress the broadcast, so `takeover` passes the
  // control state explicitly. The URL is still A because B has not arrived.
  expect([states, host.getState()]).toEqual([[`user_control ${A}`], 'user_control'])
  view.finish()
  expect([await navigating, host.state, view.debugger.isAttached]).toEqual(['done', 'user_control', false])
})

test('a page that the user hands back while it is loading goes to the agent afterwards', async () => {
  await open()
  await host.takeover()
  const navigating = host.navigate(B)
  // The page is in `opening`, not `user_control`, so `release` first waits for the load to end and
  // then checks the state.
  const releasing = host.release()
  view.finish()
  await Promise.all([navigating, releasing])
  expect([host.state, view.debugger.isAttached]).toEqual(['agent_control', true])
})

test('a page that hangs changes hands within seconds', async () => {
  await open()
  // Neither call settles any more, so every step that needs the debugger has to give up by its own
  // time limit. Six simulated seconds must be enough for each change.
  view.debugger.send = view.debugger.detach = () => new Promise(() => {})
  for (const [change, state] of [
    [() => host.takeover(), 'user_control'],
    [() => host.release(), 'agent_control'],
  ] as const) {
    const changing = change()
    await vi.advanceTimersByTimeAsync(6000)
    expect(states.at(-1)).toBe(`${state} ${A}`)
    await changing
  }
  void host.close()
  await vi.advanceTimersByTimeAsync(6000)
  expect(host.state).toBe('idle')
})

test('a load that begins during a takeover is not broadcast before it ends', async () => {
  await open()
  const takingOver = host.takeover()
  // The takeover began while nothing was loading, so it passes no state of its own. By the time it
  // broadcasts, the page is in `opening` and the broadcast is skipped; the one entry comes from
  // the end of the load.
  const navigating = host.navigate(B)
  await takingOver
  view.finish()
  await navigating
  expect(states).toEqual([`user_control ${B}`])
})

test('concurrent callers are served one after another', async () => {
  const order: string[] = []
  const all = ['a', 'b', 'c'].map(name =>
    host.ensureOpen(`http://${name}.test/`).then(
      () => order.push(name),
      error => order.push(error.message),
    ),
  )
  // Each round lets the next queued load reach the view and then finishes it, so three rounds
  // serve three callers.
  for (let i = 0; i < 3; i++) {
    await settled()
    view.finish()
  }
  await Promise.all(all)
  expect(order).toEqual(['a', 'b', 'c'])
  expect(host.state).toBe('agent_control')
})

test('of two pages that are opened at the same time, the second is refused', async () => {
  const both = [A, B].map(url => outcome(host.open(url)))
  await settled()
  view.finish()
  expect(await Promise.all(both)).toEqual([
    'done',
    ['validation', '状态错误: 当前状态 opening, 需要状态 idle'],
  ])
  expect(host.getStatus()).toMatchObject({ state: 'agent_control', url: A })
})

test('an address that the user corrects replaces the one that is still loading', async () => {
  // Each call aborts the one before it in the same turn. The second is therefore aborted while it
  // still waits for the first to wind up, and does not get as far as loading A.
  const entered = ['http://typo.test/', A, B].map(url => outcome(host.openEntered(url)))
  await settled()
  view.finish()
  expect(await Promise.all(entered)).toEqual([
    ['browser_closed', '已改为打开另一个网址'],
    ['browser_closed', '已改为打开另一个网址'],
    'done',
  ])
  expect(host.getStatus()).toMatchObject({ state: 'agent_control', url: B })
})

test('a load that never ends gives way to the next one after 10 seconds', async () => {
  const first = outcome(host.ensureOpen(A))
  await settled()
  const second = host.ensureOpen(B)
  // The queued caller waits for the running load for at most 10 seconds; then the first is aborted
  // and B loads.
  await vi.advanceTimersByTimeAsync(10_000)
  view.finish()
  await second
  expect(await first).toEqual([undefined, 'aborted'])
  expect([host.state, host.getStatus().url]).toEqual(['agent_control', B])
})

test.each([
  ['is complete but for a blocked tracker', true, 10_000],
  ['waits for a blocked script', false, 20_000],
])('a page that %s counts as loaded after a while', async (_, isComplete, limit) => {
  const opening = host.ensureOpen(A)
  await settled()
  view.emit('domReady') // of the previous page
  // A minute passes without effect, since the limit counts from the moment the new document
  // arrives with `didNavigate`. The early `domReady` must not count for it either.
  await vi.advanceTimersByTimeAsync(60_000)
  view.emit('didNavigate', { url: A })
  if (isComplete) view.emit('domReady')
  // One millisecond short of the limit the page is still opening; the next millisecond ends the
  // load. This pins 10 seconds with `domReady` and 20 seconds without.
  await vi.advanceTimersByTimeAsync(limit - 1)
  expect(host.state).toBe('opening')
  await vi.advanceTimersByTimeAsync(1)
  await opening
  expect([host.state, view.commands]).toEqual(['agent_control', ['overlay-inject']])
  view.fail(-3, 'ERR_ABORTED') // The user stops the rest.
  expect(host.state).toBe('agent_control')
})

test('a navigation that the server never answers fails after two minutes', async () => {
  await open(A)
  const navigation = outcome(host.ensureOpen(B))
  await vi.advanceTimersByTimeAsync(119_000)
  expect(host.state).toBe('opening')
  await vi.advanceTimersByTimeAsync(1000)
  expect(await navigation).toEqual(['browser_navigation_failed', '页面加载失败: 服务器没有响应'])
  expect(host.state).toBe('agent_control')
})

test('pages that redirect to each other without end are given up after 20 seconds', async () => {
  const opening = outcome(host.ensureOpen(A))
  await settled()
  // Forty rounds of 500 ms make 20 seconds, with the last check at 19.5 seconds. Every round
  // brings a new document, so a limit that restarted with each document would not run out.
  for (let elapsedMs = 0; elapsedMs < 20_000; elapsedMs += 500) {
    expect(host.state).toBe('opening')
    view.emit('didNavigate', { url: A })
    view.emit('domReady')
    await vi.advanceTimersByTimeAsync(500)
  }
  expect(await opening).toEqual(['browser_navigation_failed', '页面加载失败: 网页不停地跳转'])
})

test('opening waits up to 10 seconds for a web view and continues as soon as there is one', async () => {
  host.unregisterWebview()
  const late = outcome(host.ensureOpen(A))
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await late).toEqual(['browser_closed', '浏览器视图未就绪，请稍后重试'])

  const opening = host.ensureOpen(A)
  await vi.advanceTimersByTimeAsync(9000)
  host.registerWebview(1)
  await settled()
  view.finish()
  await opening
  // No view has the id 7, so registration throws and the window can retry.
  expect(() => host.registerWebview(7)).toThrow('浏览器视图未就绪')

  view.isDestroyed = true
  view.emit('destroyed')
  expect(host.state).toBe('idle')
  // This call starts while there is no view and must go on in the one registered below. `view` is
  // reassigned so that `finish()` acts on the new one.
  const next = host.ensureOpen(B)
  await settled()
  view = new TestView(2)
  views.set(2, view)
  host.registerWebview(2)
  await settled()
  view.finish()
  await next
})

test('opening a page waits until the previous one has closed', async () => {
  await open()
  const closing = host.close()
  const opening = host.ensureOpen(B)
  await closing
  await settled()
  view.finish()
  await opening
  expect(states).toEqual(['idle', `agent_control ${B}`, `agent_control ${B}`])
})

test('a closed page that has just redirected itself does not stay open', async () => {
  await open()
  await host.close()
  // Simulates a redirect that was under way when the page closed and has replaced the blank page.
  // The host must load the blank page again without broadcasting anything.
  view.url = B
  view.emit('didNavigate', { url: B })
  await settled()
  expect(view.url).toBe('about:blank')
  expect(states).toEqual(['idle'])
})

test.each([
  ['the user holds the page', () => host.takeover()],
  [
    'the user opens another one in it',
    async () => {
      await host.takeover()
      void outcome(host.openEntered(B))
      await settled()
    },
  ],
  ['the user is asked to take it over', () => void outcome(host.requestTakeover('登录'))],
  ['a scheduled run has the browser', () => host.setOverlayBrand('栗野')],
])('the end of a chat does not close the page while %s, but the close button does', async (_, occupy) => {
  await open()
  await occupy()
  // Read after `occupy`, because the expected state differs: `user_control`, `opening`, and
  // `agent_control` for the last two cases.
  const { state } = host
  await host.close({ preserveIfUserControl: true })
  expect(host.state).toBe(state)
  await host.close()
  expect(host.state).toBe('idle')
})

test('a scheduled run waits for the user also while the user opens another page', async () => {
  await open()
  await host.takeover()
  const entered = host.openEntered(B)
  await settled()
  const turn = vi.fn()
  const waiting = waitForHandBack(host).then(turn)
  await settled()
  // `opening` must not be mistaken for a hand-back, although the state is no longer
  // `user_control`.
  expect([host.state, turn.mock.calls]).toEqual(['opening', []])
  view.finish()
  await entered
  await host.release()
  await waiting
})

test('a page that runs have used closes when the last of them ends, unless the user needs it', async () => {
  await open()
  // Two holders: the first release leaves one and the page stays open, the second leaves none and
  // closes it. The close requested in between is refused, not postponed.
  const [first, second] = [host.keepOpen(), host.keepOpen()]
  await host.close({ preserveIfUserControl: true })
  first()
  await settled()
  expect(host.state).toBe('agent_control')
  second()
  await settled()
  expect(host.state).toBe('idle')

  await open()
  const release = host.keepOpen()
  await host.takeover()
  release()
  await settled()
  expect(host.state).toBe('user_control')
})

test('a link to a new tab is followed for the user only, and no link leads to a forbidden address', async () => {
  await open()
  const loads = vi.spyOn(view, 'load')
  const follow = (kind: string, url: string) => view.emit('newWindow', { kind, url })
  // Ignored, because automation controls the page. After the takeover just the last of the four
  // links qualifies: an allowed address in a new tab. So one load is expected in all.
  follow('tab', B)
  await host.takeover()
  for (const [kind, url] of [
    ['pop-up', B],
    ['unasked', B],
    ['tab', 'file:///etc/passwd'],
    ['tab', B],
  ] as const)
    follow(kind, url)
  expect(loads.mock.calls).toEqual([[B]])

  const refused: string[] = []
  for (const event of ['willNavigate', 'willRedirect'] as const)
    for (const url of [A, 'file:///etc/passwd'])
      view.emit(event, { url, preventDefault: () => refused.push(`${event} ${url}`) })
  expect(refused).toEqual(['willNavigate file:///etc/passwd', 'willRedirect file:///etc/passwd'])
})

test('a view that has been replaced is no longer listened to', async () => {
  await open()
  expect(view.listenerCount).toBeGreaterThan(0)
  host.unregisterWebview()
  expect(view.listenerCount).toBe(0)
})

test('a takeover request ends on hand-back, a new request, closing or cancellation', async () => {
  await open()
  const replaced = new AbortController()
  const first = outcome(host.requestTakeover('登录', { signal: replaced.signal }))
  const second = host.requestTakeover('验证码')
  expect((await first)[0]).toBe('aborted')
  // The first request is already settled, so aborting its signal must not touch the second. The
  // reload that follows must not end the second request either; only the hand-back does.
  replaced.abort()
  const reloaded = host.ensureOpen(A)
  await settled()
  view.finish()
  await reloaded
  await host.takeover()
  await host.release()
  expect(await second).toEqual({ success: true, currentUrl: A, currentTitle: '' })
  expect(host.getStatus()).not.toHaveProperty('takeoverRequested')
  expect(states).toEqual([
    `agent_control ${A} 登录`,
    `agent_control ${A} 验证码`,
    `agent_control ${A} 验证码`,
    `user_control ${A} 验证码`,
    `agent_control ${A}`,
  ])
  expect(events.filter(event => event.includes('request_takeover'))).toEqual(
    ['pending', 'failure', 'pending', 'success'].map(status => `browser_request_takeover ${status}`),
  )

  const run = new AbortController()
  const third = outcome(host.requestTakeover('登录', { signal: run.signal }))
  // The signal's own reason reaches the caller unchanged, hence no code. The withdrawn request
  // also disappears from the broadcast status.
  run.abort(new Error('停止'))
  expect(await third).toEqual([undefined, '停止'])
  expect(states.at(-1)).toBe(`agent_control ${A}`)

  const fourth = outcome(host.requestTakeover('登录'))
  await host.close()
  expect(await fourth).toEqual(['browser_closed', '浏览器已被关闭'])
})

test('a page that is unresponsive for 30 seconds is abandoned, and the window creates a new view', async () => {
  await open()
  const request = outcome(host.requestTakeover('登录'))
  view.emit('unresponsive')
  await vi.advanceTimersByTimeAsync(29_000)
  // Recovery after 29 seconds cancels the countdown, so 30 more seconds change nothing.
  view.emit('responsive')
  await vi.advanceTimersByTimeAsync(30_000)
  expect(host.state).toBe('agent_control')

  view.emit('unresponsive')
  // A repeated event must not start a second countdown, or the window would be told twice to
  // create a view.
  view.emit('unresponsive')
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await request).toEqual(['browser_crashed', '浏览器渲染进程崩溃或无响应（unresponsive-timeout）'])
  expect(sent.filter(([channel]: any) => channel === 'browser:webviewCrashed')).toEqual([
    ['browser:webviewCrashed', { reason: 'unresponsive-timeout' }],
  ])
  expect(host.getStatus()).toMatchObject({ state: 'idle', url: '', title: '' })

  const opening = host.ensureOpen(B)
  await settled()
  const abandoned = view
  view = new TestView(2)
  views.set(2, view)
  host.registerWebview(2)
  await settled()
  view.finish()
  await opening
  // The host stopped listening to this view when it gave it up, so its late end must not close the
  // page in the new view.
  abandoned.emit('destroyed')
  expect(host.getStatus()).toMatchObject({ state: 'agent_control', url: B })
  // The crash leaves the old id in place, so registering the second view counts as a rebuild and
  // unregisters the first on the way. The crash event itself does not contain `webview` and is
  // filtered out.
  expect(events.filter(event => event.includes('webview'))).toEqual([
    'browser_webview_register',
    'browser_webview_rebuild',
    'browser_webview_unregister',
    'browser_webview_register',
  ])
})

test('commands are accepted only while automation controls the page, and they time out', async () => {
  await open()
  view.debugger.send = () => new Promise(() => {})
  const hanging = outcome(host.sendCdpCommand('Page.enable', {}, 7500))
  await vi.advanceTimersByTimeAsync(7500)
  expect(await hanging).toEqual(['timeout', 'CDP 命令执行超时（7.5s）: Page.enable'])
  view.debugger.send = () => Promise.reject(new Error('gone'))
  for (const action of [host.agentSnapshot(), host.agentClick('1'), host.agentScroll('down', 10)])
    expect(await outcome(action)).toEqual([undefined, 'gone'])

  const closing = host.close()
  // The debugger now rejects every command, yet closing must still end, and the checks below need
  // the idle state.
  await vi.advanceTimersByTimeAsync(10_000)
  await closing
  expect(await outcome(host.sendCdpCommand('Page.enable'))).toEqual([
    'validation',
    'CDP 权限错误: 仅在 agent_control 状态下允许执行 CDP 命令，当前状态: idle',
  ])
  expect(await outcome(host.navigate(A))).toEqual([
    'validation',
    '状态错误: 当前状态 idle, 需要状态 agent_control 或 user_control',
  ])
  expect(await outcome(host.open('file:///etc/passwd'))).toEqual([
    'validation',
    '导航被拦截: file:///etc/passwd',
  ])
})

test("automation can neither read nor use an account page that the page's own script has opened", async () => {
  const address = 'https://service.test/dashboard'
  vi.stubEnv('VELMORA_SERVICE_URL', 'https://service.test')
  onTestFinished(() => void vi.unstubAllEnvs())
  await open()
  // The address changes without any navigation event, so the check cannot rest on `willNavigate`;
  // each action has to look at the current address itself.
  view.url = address
  for (const action of [host.agentSnapshot(), host.agentExtract(), host.agentClick('1')])
    expect(await outcome(action)).toEqual(['validation', `导航被拦截: ${address}`])
})

test.each([
  ['Page.navigate', { url: 'file:///etc/passwd' }, '导航被拦截: file:///etc/passwd'],
  ['Page.navigate', { url: 'view-source:file:///a' }, '导航被拦截: view-source:file:///a'],
  ['Target.sendMessageToTarget', {}, '不允许执行 CDP 命令: Target.sendMessageToTarget'],
  ['DOM.setFileInputFiles', { files: ['/etc/passwd'] }, '不允许执行 CDP 命令: DOM.setFileInputFiles'],
])('%s with %j does not get around the address rule', async (method, params, message) => {
  // The page is under automation's control, so the state check would pass. The refusal comes from
  // the check of the method and its parameters, which runs before the command is sent.
  await open()
  expect(await outcome(host.sendCdpCommand(method, params))).toEqual(['validation', message])
})
