// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { AppError } from '../../common/app-error'
import type { BrowserStatus } from '../../common/browser-status'
import { fakeMain } from '../testing-bridge'
import { readScreen, renderScreen } from '../testing-screen'

const { Toaster } = await import('../kit/toaster')
const { BrowserTab } = await import('./browser-tab')
const { FetchWebviewLayer } = await import('./fetch-webview-layer')
const { TakeoverDialog } = await import('./takeover-dialog')
const { WebviewLayer } = await import('./webview-layer')
const { useBrowserStatus } = await import('./use-browser-status')
const { useWorkspaceStore } = await import('../workspace-store')

const open: BrowserStatus = {
  state: 'agent_control',
  url: 'https://chat.example/',
  title: '',
  partition: '',
  viewportOverride: null,
}
const announce = (status: Partial<BrowserStatus>) =>
  act(() => fakeMain.send('browser:statusChanged', { ...open, ...status }))

function Page({ hasTab }: { hasTab: boolean }) {
  useBrowserStatus()
  return (
    <>
      {hasTab && <BrowserTab brandId="own" />}
      <TakeoverDialog />
    </>
  )
}

async function show(status: Partial<BrowserStatus>, hasTab = true) {
  fakeMain.handle({ 'browser:getStatus': () => ({ ...open, ...status }) })
  await act(async () => void renderScreen(<Page hasTab={hasTab} />))
}

const field = () => screen.getByLabelText<HTMLInputElement>('网址输入')
function enter(address: string) {
  fireEvent.change(field(), { target: { value: address } })
  fireEvent.keyDown(field(), { key: 'Enter' })
}

beforeEach(() => {
  useWorkspaceStore.setState(useWorkspaceStore.getInitialState())
  fakeMain.handle({
    'browser:getOccupancy': () => null,
    'browser:takeover': () => announce({ state: 'user_control' }),
    'browser:release': () => announce({}),
    'browser:close': () =>
      act(() => fakeMain.send('browser:navigationChanged', { url: 'about:blank', title: '' })),
  })
})
afterEach(cleanup)

test('a takeover request opens its dialog without the panel, and a postponed one returns with the next', async () => {
  useWorkspaceStore.setState({ isRightPanelOpen: false, viewingLocalFilePath: '/covers/the/page.md' })
  const request = { takeoverRequested: true, takeoverReason: '请完成验证' } as const
  await show(request, false)
  expect(readScreen(screen.getByRole('dialog'))).toEqual([
    '需要您接管浏览器',
    '请完成验证',
    '[暂不接管] [立即接管]',
  ])

  fireEvent.click(screen.getByText('暂不接管'))
  announce(request)
  expect(screen.queryByRole('dialog')).toBeNull()

  announce({ ...request, takeoverReason: '请登录' })
  fireEvent.click(screen.getByText('立即接管'))
  await waitFor(() =>
    expect(useWorkspaceStore.getState()).toMatchObject({
      activeTab: 'browser',
      isRightPanelOpen: true,
      viewingLocalFilePath: null,
    }),
  )
  expect(screen.queryByRole('dialog')).toBeNull()
})

const address = `[网址输入 ${open.url}] [清空]`
const toolbar = `[后退] [前进] [刷新] ${address}`
test.each<[state: BrowserStatus['state'], takeoverRequested: true | undefined, shown: string[]]>([
  [
    'idle',
    undefined,
    [
      `[后退 disabled] [前进 disabled] [刷新 disabled] ${address}`,
      '内置浏览器',
      '输入网址开始浏览，或选择快捷入口',
      ...['[豆包]', '[DeepSeek]', '[腾讯元宝]', '[通义千问]', '[Kimi]', '[文心一言]'],
      'Agent 可自动操控浏览器完成信息采集和内容发布',
    ],
  ],
  ['opening', undefined, [`${toolbar} 导航中 [关闭浏览器] 导航中`]],
  [
    'agent_control',
    undefined,
    [
      `${toolbar} Agent 控制 [接管控制] [关闭浏览器]`,
      '网页由 Agent 控制，要自己操作请点击「接管控制」',
      '[接管控制]',
    ],
  ],
  [
    'agent_control',
    true,
    [`${toolbar} 等待接管 [接管控制] [关闭浏览器]`, '请接管控制：请登录', '[接管控制]'],
  ],
  [
    'user_control',
    undefined,
    [
      `${toolbar} 用户控制 [交还 Agent] [关闭浏览器]`,
      '您已接管浏览器，操作完成后请点击「交还 Agent」，以便 Agent 继续执行后续任务 按 F6 键从网页回到网址栏',
      '[交还 Agent]',
    ],
  ],
])('the tab in the state "%s", takeover requested: %s', async (state, takeoverRequested, shown) => {
  await show({ state, takeoverRequested, takeoverReason: '请登录' })
  useWorkspaceStore.setState({ browserTakeoverDialogDismissed: true })
  await waitFor(() => expect(readScreen()).toEqual(shown))
})

test('each button asks for its own action, and the tab is empty again after the page is closed', async () => {
  fakeMain.handle({ 'browser:goBack': () => {}, 'browser:goForward': () => {}, 'browser:navigate': () => {} })
  await show({})
  const requests = ['goBack', 'goForward', 'navigate', 'takeover', 'release', 'close'] as const
  const counts = () => requests.map(name => fakeMain.calls(`browser:${name}`).length)
  for (const [index, name] of ['后退', '前进', '刷新', '接管控制', '交还 Agent', '关闭浏览器'].entries()) {
    await waitFor(() => expect(screen.getAllByRole('button', { name })[0]).toHaveProperty('disabled', false))
    fireEvent.click(screen.getAllByRole('button', { name })[0])
    expect(counts()).toEqual(requests.map((_, position) => Number(position <= index)))
  }
  expect(fakeMain.calls('browser:navigate')).toEqual([{ url: open.url }])
  await screen.findByText('内置浏览器')
  expect(field().value).toBe('')
  fireEvent.click(screen.getByText('DeepSeek'))
  await waitFor(() => expect(fakeMain.calls('browser:navigate')).toHaveLength(2))
  expect(fakeMain.calls('browser:navigate')[1]).toEqual({ url: 'https://chat.deepseek.com' })
})

test('addresses are completed, rejected when they are not web addresses, and kept when they fail to load', async () => {
  fakeMain.handle({ 'browser:navigate': () => Promise.reject(new AppError('internal', '')) })
  await show({ state: 'idle', url: '' })
  enter('file:///etc/passwd')
  expect(screen.getByRole('alert').textContent).toBe('不支持该协议，仅允许 http/https 地址')

  enter(' liye.example ')
  await screen.findByText('网页无法打开，请检查网址和网络后重试')
  expect(fakeMain.calls('browser:navigate')).toEqual([{ url: 'https://liye.example' }])
  expect(field().value).toBe('https://liye.example')

  enter('https：//liye.example')
  expect(fakeMain.calls('browser:navigate')[1]).toEqual({ url: 'https://liye.example' })

  announce({})
  expect(screen.queryByRole('alert')).toBeNull()
  const refuse = () => Promise.reject(new AppError('validation', ''))
  fakeMain.handle({ 'browser:navigate': refuse })
  enter('desk lamp')
  await screen.findByText('网页无法打开，请检查网址和网络后重试')
  await waitFor(() => expect(document.activeElement).toBe(field()))
})

test('a corrected address is not replaced by the late failure of the wrong one', async () => {
  const answers: ((failure?: AppError) => void)[] = []
  fakeMain.handle({
    'browser:navigate': () =>
      new Promise<void>((resolve, reject) =>
        answers.push(failure => (failure ? reject(failure) : resolve())),
      ),
  })
  await show({ state: 'idle', url: '' })
  enter('lyie.example')
  await screen.findAllByText('导航中')
  enter('liye.example')
  await act(async () => answers[0](new AppError('internal', 'not found')))
  expect([field().value, screen.queryByRole('alert')]).toEqual(['https://liye.example', null])
  expect(screen.getAllByText('导航中')).toHaveLength(2)
  await act(async () => answers[1]())
  expect(screen.queryByText('导航中')).toBeNull()

  enter('lyie.example')
  fireEvent.change(field(), { target: { value: 'liye' } })
  await act(async () => answers[2](new AppError('internal', 'not found')))
  expect([field().value, screen.queryByRole('alert')]).toEqual(['liye', null])
})

test('a page that fails to load says so until another one opens, but a failed frame in it does not', async () => {
  fakeMain.handle({ 'browser:navigate': () => {} })
  renderScreen(<WebviewLayer />)
  const dispatch = (name: string, detail: object) =>
    act(() => void screen.getByLabelText('网页').dispatchEvent(new CustomEvent(name, { detail })))
  const failure = { code: -105, description: '找不到网址', url: 'https://liye.example/', isMainFrame: true }
  for (const harmless of [{ isMainFrame: false }, { code: -3 }, { url: 'about:blank' }]) {
    dispatch('did-fail-load', { ...failure, ...harmless })
    expect([harmless, screen.queryByText('页面加载失败')]).toEqual([harmless, null])
  }
  dispatch('did-fail-load', failure)
  expect(readScreen()).toEqual([
    '页面加载失败',
    '请检查网址和网络连接（找不到网址） https://liye.example/',
    '[重试]',
  ])
  fireEvent.click(screen.getByText('重试'))
  expect(fakeMain.calls('browser:navigate')).toEqual([{ url: failure.url }])
  expect(readScreen()).toEqual(['导航中'])
  dispatch('did-fail-load', failure)
  dispatch('did-navigate', { url: 'https://other.example/' })
  expect(screen.queryByText('页面加载失败')).toBeNull()
})

test('only a user who controls the page is told that its pop-ups, downloads and dialogs are refused', async () => {
  renderScreen(
    <>
      <WebviewLayer />
      <Toaster />
    </>,
  )
  const page = screen.getByLabelText('网页')
  const refuse = (name: string, detail: object) =>
    page.dispatchEvent(new CustomEvent(name, { detail: { url: 'https://a.example/', ...detail } }))
  function tryAll() {
    refuse('new-window', { kind: 'tab' })
    refuse('new-window', { kind: 'pop-up' })
    refuse('download-refused', {})
    refuse('dialog-refused', { kind: 'confirm', text: '确定删除吗？' })
  }
  useWorkspaceStore.setState({ browserState: 'locked' })
  tryAll()
  useWorkspaceStore.setState({ browserState: 'taken_over' })
  tryAll()
  await screen.findByText(/打不开这个弹出窗口/)
  await screen.findByText(/不能下载文件/)
  await screen.findByText(/确定删除吗？.*“取消”/)
  const notices = () => within(screen.getByLabelText(/通知/)).getAllByRole('listitem')
  expect(notices()).toHaveLength(3)

  for (let count = 1; count <= 20; count++)
    refuse('dialog-refused', { kind: 'alert', text: `第 ${count} 次` })
  await screen.findByText(/第 20 次/)
  expect(notices()).toHaveLength(3)
})

test('the page takes neither clicks nor keys until the user has taken it over', () => {
  renderScreen(<WebviewLayer />)
  const states = ['locked', 'awaiting_takeover', 'taken_over', 'locked'] as const
  const isInert = states.map(browserState => {
    act(() => useWorkspaceStore.setState({ browserState }))
    return screen.getByLabelText('网页').matches('[inert]')
  })
  expect(isInert).toEqual([true, true, false, true])
})

test('the page registers its view once, again after a refusal, and with a new view after a crash', async () => {
  let isReady = false
  fakeMain.handle({
    'browser:registerWebview': () => {
      if (!isReady) throw new AppError('internal', 'not ready')
    },
  })
  renderScreen(<WebviewLayer />)
  const load = async (viewId: number) => {
    const page = Object.assign(screen.getByLabelText('网页'), { viewId })
    await act(async () => void page.dispatchEvent(new CustomEvent('dom-ready')))
  }
  await load(0)
  await load(7)
  isReady = true
  await load(7)
  await load(7)
  act(() => fakeMain.send('browser:webviewCrashed', { reason: 'crashed' }))
  await load(8)
  const registered = fakeMain.calls('browser:registerWebview').map(({ webContentsId }) => webContentsId)
  expect(registered).toEqual([7, 7, 8])
})

test('an import of a web site gets a hidden page, or the reason why there is none, exactly once', async () => {
  fakeMain.handle({ 'urlfetch:register': () => {}, 'urlfetch:failure': () => {} })
  renderScreen(<FetchWebviewLayer />)
  const page = () => document.querySelector('web-view')
  const ask = (requestId: string) => act(() => fakeMain.send('urlfetch:mount', { requestId, url: '' }))
  const end = (requestId: string) => act(() => fakeMain.send('urlfetch:unmount', { requestId }))
  const report = (event: string, detail = {}) => page()!.dispatchEvent(new CustomEvent(event, { detail }))
  const failure = { code: -105, description: '找不到网址', url: 'https://liye.example/', isMainFrame: true }

  ask('first')
  Object.assign(page()!, { viewId: 7 })
  for (const event of ['dom-ready', 'dom-ready']) report(event)
  report('did-fail-load', failure)
  ask('second')
  end('first')
  report('did-fail-load', { ...failure, code: -3 })
  for (const _ of [1, 2]) report('did-fail-load', failure)
  end('second')
  expect(page()).toBeNull()
  ask('third')
  report('dom-ready')
  expect([fakeMain.calls('urlfetch:register'), fakeMain.calls('urlfetch:failure')]).toEqual([
    [{ requestId: 'first', webContentsId: 7 }],
    [
      { requestId: 'second', reason: '找不到网址' },
      { requestId: 'third', reason: '网页容器初始化失败' },
    ],
  ])
})

test('a page that opens while the user is typing does not replace the typed address', async () => {
  await show({})
  expect(field().value).toBe(open.url)
  fireEvent.change(field(), { target: { value: 'liye.exa' } })
  announce({ url: 'https://other.example/' })
  expect(field().value).toBe('liye.exa')
  fireEvent.blur(field())
  announce({ url: 'https://other.example/next' })
  expect(field().value).toBe('https://other.example/next')
})

test('an address typed while the last page is closing is kept', async () => {
  await show({})
  const closed = Promise.withResolvers<void>()
  fakeMain.handle({ 'browser:close': () => closed.promise })
  fireEvent.click(screen.getByLabelText('关闭浏览器'))
  act(() => fakeMain.send('browser:navigationChanged', { url: 'about:blank', title: '' }))
  expect(field().value).toBe('')
  fireEvent.change(field(), { target: { value: 'new.example' } })
  await act(async () => closed.resolve())
  expect(field().value).toBe('new.example')
})

test('only another brand that holds the browser is named', async () => {
  const occupancy = { brandName: '禾烛', triggerSource: 'cron_job', phase: 'running' } as const
  fakeMain.handle({ 'browser:getOccupancy': () => ({ ...occupancy, brandId: 'other' }) })
  await show({})
  expect(readScreen().slice(1)).toEqual([
    '当前浏览器正被「禾烛」的定时任务使用',
    '网页由 Agent 控制，要自己操作请点击「接管控制」 · 由「禾烛」的定时任务占用运行中',
    '[接管控制]',
  ])
  act(() => fakeMain.send('browser:occupancyChanged', { ...occupancy, brandId: 'own' }))
  expect(screen.queryByText(/禾烛/)).toBeNull()
})

test('automation blocks keys except in text fields and layers, and Escape hands a page back unless it closes something', async () => {
  await show({})
  const heard: string[] = []
  document.body.onkeydown = ({ key }) => void heard.push(key)
  fireEvent.keyDown(screen.getByRole('toolbar'), { key: 'a' })
  fireEvent.keyDown(field(), { key: 'b' })
  const dialog = document.body.appendChild(document.createElement('div'))
  dialog.setAttribute('role', 'dialog')
  fireEvent.keyDown(dialog, { key: 'ArrowDown' })
  announce({ state: 'user_control' })
  fireEvent.keyDown(screen.getByRole('toolbar'), { key: 'c' })
  for (const target of [dialog, field()]) fireEvent.keyDown(target, { key: 'Escape' })
  expect(heard).toEqual(['b', 'ArrowDown', 'c', 'Escape', 'Escape'])
  dialog.remove()
  fireEvent.keyDown(screen.getByRole('toolbar'), { key: 'Escape' })
  expect(heard).toHaveLength(5)
  await screen.findByText('Agent 控制')
})

test('a visit is reported once, with its last address', async () => {
  await show({})
  fireEvent.click(screen.getByLabelText('关闭浏览器'))
  await screen.findByText('内置浏览器')
  cleanup()
  expect(fakeMain.calls('tracking:track').filter(({ name }) => name === 'browser_close')).toMatchObject([
    { properties: { brand_id: 'own', last_url: open.url } },
  ])
})
