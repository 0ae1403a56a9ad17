import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { BrowserHost } from './browser-host'
import type { HtmlConverter } from './html-converter'
import type { PageScripts } from './page-scripts'
import { TestView, testWindow } from './testing-view'

vi.mock('../base/log')
// Fake timers replace only the global functions.
vi.mock('node:timers/promises', () => ({
  setTimeout: (milliseconds: number) => new Promise(resolve => setTimeout(resolve, milliseconds)),
}))

const A = 'http://a.test/'
let view: TestView
let host: BrowserHost
/** What the page's scripts return, by name. */
let replies: Record<string, unknown>
/** The scripts and the input that reach the page, in order. */
let done: string[]
/** The usage events, each with its properties. */
let reported: [string, Record<string, unknown> | undefined][]

const describeInput = (method: string, { type, x, y, key, text, width, height }: any) =>
  [method.split('.')[1], type, key, text, x, y, width, height].filter(part => part !== undefined).join(' ')

beforeEach(async () => {
  vi.useFakeTimers()
  view = new TestView(1)
  replies = { 'click-get-coords': { found: true, x: 5, y: 7 }, 'focus-element': true }
  done = []
  reported = []
  const reply = view.debugger.send
  view.debugger.send = async (method, params: any = {}) => {
    await reply(method, params)
    const name = view.commands.at(-1)!
    done.push(method === 'Runtime.evaluate' ? name : describeInput(method, params))
    const value = replies[name]
    return { result: { value: typeof value === 'function' ? value() : value } }
  }
  host = new BrowserHost({
    mainWindow: testWindow([]),
    webViews: { get: () => view, prepare() {} },
    scripts: { load: name => `${name} script` } as PageScripts,
    converter: { convert: async (html: string) => ({ html, markdown: `# ${html}` }) } as HtmlConverter,
    track: (name, properties) => void reported.push([name, properties]),
  })
  host.registerWebview(1)
  const opening = host.ensureOpen(A)
  await vi.advanceTimersByTimeAsync(0)
  view.finish()
  await opening
  done.length = 0
  const { listenerCount } = view
  return () => {
    vi.useRealTimers()
    expect(view.listenerCount).toBe(listenerCount)
  }
})

/** Lets the pauses between the inputs pass. */
async function outcome<T>(work: Promise<T>) {
  const ended = work.then(
    value => value,
    ({ code, message }) => [code, message],
  )
  await vi.advanceTimersByTimeAsync(60_000)
  return ended
}
const press = ['dispatchMouseEvent mousePressed 5 7', 'dispatchMouseEvent mouseReleased 5 7']
const lifted = (...input: string[]) => ['overlay-remove', ...input, 'overlay-inject']

test('a click reaches the element while the overlay is lifted, and tells whether it asked for a new window', async () => {
  const clicking = outcome(host.agentClick('1'))
  await vi.advanceTimersByTimeAsync(0)
  view.emit('newWindow', { kind: 'tab', url: 'about:blank' })
  expect(await clicking).toEqual({ success: true, newTabOpened: false, navigationOccurred: true })
  expect(done).toEqual([
    'click-scroll',
    'click-get-coords',
    ...lifted('dispatchMouseEvent mouseMoved 5 7', ...press),
  ])
  const next = host.agentClick('1')
  await vi.advanceTimersByTimeAsync(200)
  view.emit('newWindow', { kind: 'tab', url: 'https://b.test/' })
  expect(await outcome(next)).toEqual({ success: true, newTabOpened: true, navigationOccurred: false })
})

test('input for an element that has gone, or of a run that has stopped, does not begin', async () => {
  replies['click-get-coords'] = { found: false }
  replies['focus-element'] = false
  const notFound = expect.stringContaining('Element not found')
  expect(await outcome(host.agentClick('9'))).toEqual(['not_found', notFound])
  expect(await outcome(host.agentType('9', 'x'))).toEqual(['not_found', notFound])
  expect(await outcome(host.agentPressKey('Enter', '9'))).toEqual(['validation', notFound])

  replies['click-get-coords'] = { found: true, x: 5, y: 7 }
  const stopped = AbortSignal.abort(new Error('停止'))
  for (const begin of [
    () => host.agentClick('1', stopped),
    () => host.agentType('1', 'x', 'insert', stopped),
    () => host.agentPressKey('Enter', undefined, stopped),
  ])
    expect(await outcome<unknown>(begin())).toEqual([undefined, '停止'])
  expect(done.join()).not.toMatch(/mousePressed|keyDown|insertText/)
  expect(done.at(-1)).toBe('overlay-inject')
})

test('input into a view that has gone fails with what has happened', async () => {
  view.isDestroyed = true
  expect(await outcome(host.agentClick('1'))).toEqual(['browser_closed', '浏览器已被关闭'])
})

const field = { editable: true, hasContent: true, isNativeInput: true }
const selectAll = ['dispatchKeyEvent rawKeyDown a', 'dispatchKeyEvent keyUp a']
test.each([
  ['is empty', [{ ...field, hasContent: false }], 'none', false, []],
  ['can be selected by the key', [field, { selectedAll: true }], 'cdp', false, selectAll],
  ['ignores the key', [field, { selectedAll: false }, { selectedAll: true }], 'js', false, selectAll],
  ['ignores both', [field, { selectedAll: false }, { selectedAll: false }], 'none', true, selectAll],
  ['is an editor that ignores the key', [{ ...field, isNativeInput: false }, {}], 'none', true, selectAll],
  ['hangs', [new Promise(() => {})], 'none', true, []],
])(
  'the text of a field that %s is replaced if possible',
  async (_, states, replaceFallback, replaceDegraded, keys) => {
    replies['field-selection'] = () => states.shift()
    expect(await outcome(host.agentType('1', '新'))).toEqual({
      mode: 'replace',
      replaceFallback,
      replaceDegraded,
    })
    expect(states).toEqual([])
    expect(done.filter(input => input !== 'field-selection')).toEqual([
      'click-get-coords',
      ...lifted(...press),
      ...keys,
      'insertText 新',
    ])
  },
)

test.each([
  ['Enter', ['dispatchKeyEvent keyDown Enter \r', 'dispatchKeyEvent keyUp Enter']],
  ['Escape', ['dispatchKeyEvent rawKeyDown Escape', 'dispatchKeyEvent keyUp Escape']],
])('the key %s goes to the element, or else to the page', async (key, input) => {
  expect(await outcome(host.agentPressKey(key, '1'))).toEqual({ success: true })
  expect(await outcome(host.agentPressKey(key))).toEqual({ success: true })
  expect(done).toEqual(['focus-element', ...lifted(...input), ...lifted(...input)])
})

test('a wait for time lasts as long as asked, within its limits', async () => {
  const lengthOf = async (...wait: [value?: string, timeout?: number]) => {
    const startedAt = Date.now()
    let endedAt = 0
    const waiting = host.agentWait('time', ...wait).then(() => (endedAt = Date.now()))
    await vi.advanceTimersByTimeAsync(100_000)
    await waiting
    return endedAt - startedAt
  }
  expect([await lengthOf(), await lengthOf('?'), await lengthOf('700')]).toEqual([5000, 5000, 700])
  expect([await lengthOf('700', 900), await lengthOf('1'), await lengthOf('', 90_000)]).toEqual([
    900, 100, 60_000,
  ])
})

test('the page shows at once for which brand a scheduled run works, unless the user has it', async () => {
  await host.setOverlayBrand('栗野')
  expect(done).toEqual(['overlay-inject'])
  await host.takeover()
  done.length = 0
  await host.setOverlayBrand(null)
  expect(done).toEqual([])
})

test('a wait ends with what the page did', async () => {
  replies.wait = { success: true }
  expect(await outcome(host.agentWait('text', '好'))).toEqual({ success: true })
  replies.wait = () => {
    throw new Error('Execution context was destroyed.')
  }
  expect(await outcome(host.agentWait('selector', 'p'))).toMatchObject({
    success: false,
    error: expect.stringContaining('正在导航'),
  })
  expect(await outcome(host.agentWait('colour', 'red'))).toEqual(['validation', 'Unknown wait condition'])

  replies['page-complete'] = false
  expect(await outcome(host.agentWait('load'))).toEqual({
    success: false,
    error: '等待页面 complete 状态超时',
  })
  replies['page-complete'] = true
  expect(await outcome(host.agentWait('load'))).toEqual({ success: true })
  void view.load('http://b.test/').catch(() => {})
  const [loaded, impatient] = [host.agentWait('load'), host.agentWait('load', '', 1000)]
  await vi.advanceTimersByTimeAsync(1000)
  expect(await impatient).toMatchObject({ success: false, error: expect.stringContaining('超时') })
  view.finish()
  expect(await loaded).toEqual({ success: true })

  host.unregisterWebview()
  for (const condition of ['load', 'networkidle'])
    expect(await outcome(host.agentWait(condition))).toEqual({ success: false, error: 'WebContents 不可用' })
  host.registerWebview(1)
})

test('the network is quiet when no request has been open for half a second, whatever streams', async () => {
  let report = (_method: string, _params: object) => {}
  let detach = () => {}
  Object.assign(view.debugger, {
    onDetach(listener: typeof detach) {
      detach = listener
      return () => {}
    },
    onEvent(listener: typeof report) {
      report = listener
      return () => (report = () => {})
    },
  })
  const wait = async (timeout?: number) => {
    const startedAt = Date.now()
    const result = await host.agentWait('networkidle', '', timeout)
    return [Date.now() - startedAt, result.success]
  }
  const request = (requestId: string, type = 'Fetch') =>
    report('Network.requestWillBeSent', { requestId, type })
  const waiting = wait()
  await vi.advanceTimersByTimeAsync(400)
  for (const type of ['WebSocket', 'EventSource', 'Media']) request(type, type)
  request('1')
  request('2')
  await vi.advanceTimersByTimeAsync(600)
  report('Network.loadingFailed', { requestId: '1' })
  await vi.advanceTimersByTimeAsync(600)
  report('Network.loadingFinished', { requestId: '2' })
  await vi.advanceTimersByTimeAsync(600)
  expect(await waiting).toEqual([2100, true])
  expect(done).toEqual(['enable', 'disable'])

  const impatient = wait(1000)
  await vi.advanceTimersByTimeAsync(100)
  request('3')
  await vi.advanceTimersByTimeAsync(1000)
  expect(await impatient).toEqual([1000, false])

  // The user takes the page over, and then closes it.
  for (const isDestroyed of [false, true]) {
    const interrupted = host.agentWait('networkidle')
    await vi.advanceTimersByTimeAsync(100)
    view.isDestroyed = isDestroyed
    detach()
    expect(await interrupted).toEqual(
      isDestroyed ? { success: false, error: '浏览器已关闭' } : { success: true },
    )
  }
})

test('a screenshot is written or returned with its size, but not taken on demand while the user has the page', async () => {
  const png = Buffer.alloc(24)
  png.writeUInt32BE(800, 16)
  png.writeUInt32BE(600, 20)
  view.capture = async () => png
  const size = { width: 800, height: 600 }
  vi.useRealTimers()
  const outputPath = join(temporaryFolder(), 'new/a.png')
  expect(await host.capturePage('manual', { outputPath })).toEqual({ ...size, path: outputPath })
  expect(readFileSync(outputPath)).toEqual(png)
  expect(await host.capturePage('manual')).toEqual({ ...size, base64: png.toString('base64') })

  await host.takeover()
  await expect(host.capturePage('manual')).rejects.toThrow('用户控制状态下禁止主动截图')
  expect(await host.capturePage('auto_failure')).toMatchObject(size)
  await host.close()
  await expect(host.capturePage('auto_failure')).rejects.toThrow('浏览器当前状态为 idle')
})

test('a requested viewport never exceeds the window, follows its size and ends with the page', async () => {
  await host.setViewportOverride(2000, 500)
  host.updateContainerBounds({ left: 0, width: 900, height: 700 })
  host.updateContainerBounds({ left: 0, width: 0, height: 0 }) // The tab is hidden.
  await vi.advanceTimersByTimeAsync(0)
  expect(done).toEqual(['setDeviceMetricsOverride 1280 800', 'setDeviceMetricsOverride 900 700'])
  await host.clearViewportOverride()
  expect([done.at(-1), host.getStatus().viewportOverride]).toEqual(['clearDeviceMetricsOverride', null])

  await host.setViewportOverride(400)
  await host.takeover()
  await expect(host.setViewportOverride(300)).rejects.toThrow('仅在 agent_control 状态下允许设置 viewport')
  await host.release()
  expect(done.at(-1)).toBe('setDeviceMetricsOverride 400 700')
  expect(host.getStatus().viewportOverride).toEqual({ width: 400, height: 0 })
  await outcome(host.close())
  const opening = host.ensureOpen(A)
  await vi.advanceTimersByTimeAsync(0)
  view.finish()
  await opening
  expect(host.getStatus().viewportOverride).toBeNull()
})

test('an extract holds the page as Markdown, and a snapshot its readable frames', async () => {
  replies.extract = { url: A, title: '题', html: '好灯' }
  expect(await outcome(host.agentExtract('p'))).toEqual({
    url: A,
    title: '题',
    html: '好灯',
    markdown: '# 好灯',
    wordCount: 4,
  })
  replies.snapshot = { visibleText: '字', interactiveElements: [] }
  view.evaluateInFrames = async () => [null, { url: 'b' }] as never
  expect(await outcome(host.agentSnapshot())).toEqual({
    visibleText: '字',
    interactiveElements: [],
    frames: [{ url: 'b' }],
  })
})

test('the usage report says of each action how it went, but not what was typed', async () => {
  reported.length = 0
  replies.snapshot = { interactiveElements: [{}, {}] }
  replies['login-state'] = { isLoggedIn: true, confidence: 0.7 }
  replies['field-selection'] = { editable: false }
  await outcome(host.agentSnapshot())
  await outcome(host.agentClick('1'))
  await outcome(host.agentType('1', '密码'))
  await outcome(host.agentPressKey('Enter'))
  await outcome(host.agentScroll('up', 90))
  await outcome(host.getLoginState())
  await outcome(host.setViewportOverride(300))
  await outcome(host.takeover())
  await outcome(host.agentWait('load', '', 10))
  await outcome(host.agentClick('1'))
  const page = { url: A, duration_ms: expect.toSatisfy((ms: number) => ms >= 0 && ms < 10_000) }
  const success = { ...page, status: 'success' }
  const size = { viewport_width: 300, viewport_height: undefined }
  expect(reported).toEqual([
    ['browser_cdp_snapshot', { ...success, element_count: 2 }],
    ['browser_cdp_click', { ...success, new_tab_opened: false }],
    [
      'browser_cdp_type',
      { ...success, text_length: 2, mode: 'replace', replace_degraded: false, replace_fallback: 'none' },
    ],
    ['browser_cdp_press_key', { ...success, key: 'Enter', has_target_ref: false }],
    ['browser_cdp_scroll', { ...success, direction: 'up', amount: 90 }],
    ['browser_cdp_login_check', { ...success, is_logged_in: true, confidence: 0.7 }],
    ['browser_cdp_viewport_set', { ...success, ...size, effective_width: 300, effective_height: 800 }],
    ['browser_takeover_complete', page],
    ['browser_cdp_wait', { ...success, condition: 'load', value: '', timeout: 10 }],
    [
      'browser_cdp_click',
      {
        ...page,
        status: 'failure',
        error_code: 'validation',
        error_message: expect.stringContaining('user_control'),
      },
    ],
  ])
})
