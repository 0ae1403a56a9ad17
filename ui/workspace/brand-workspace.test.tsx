// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { useId } from 'react'
import { createMemoryRouter, RouterProvider } from 'react-router'
import { toast } from 'sonner'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import type { ChatIndexEntry } from '../../common/chat-index'
import type { BrandSetup } from '../../common/ipc/requests-brands'
import type { FileInformation } from '../../common/ipc/requests-files'
import type { KnowledgePath } from '../../common/knowledge-path'
import type { UnfinishedPost } from '../../common/platform-publish'
import type { Brand } from '../../common/schemas/brands'
import type { Opportunity } from '../../common/schemas/opportunities'
import type { ChatAreaProps } from '../chat/chat-area'
import type { ChatMessage } from '../chat/message'
import { fakeWorker } from '../chat/stream/testing-worker'
import { ThreadStream } from '../chat/stream/thread-stream'
import { fakeMain } from '../testing-bridge'
import { findLeaks } from '../testing-leaks'
import { readScreen, renderScreen } from '../testing-screen'
import type { TabPageProps } from './right-panel/tabs'

// The chat's view and the tabs have tests of their own. Here the chat only records what the page gives it.
let chat: ChatAreaProps
let panel: TabPageProps
let accountId = 'a'
/** Changes when the chat is mounted anew, which discards drafts. */
let chatInstance: string
vi.mock('../chat/chat-area', () => ({
  ChatArea(props: ChatAreaProps) {
    chat = props
    chatInstance = useId()
  },
}))
vi.mock('./right-panel/right-panel', () => ({ RightPanel: (props: TabPageProps) => void (panel = props) }))
const logout = vi.fn(async () => {})
vi.mock('../sign-in/auth-provider', () => ({
  useAuth: () => ({ user: { id: accountId, name: '林晚舟' }, logout }),
}))
vi.stubGlobal('matchMedia', () => ({ addEventListener() {}, removeEventListener() {} }))

const { BrandWorkspace } = await import('./brand-workspace')
const { ThemeProvider, ToasterWithTheme } = await import('../app/theme')
const { createdNoticeId } = await import('../brands/create-brand')
const { useUpdateStore } = await import('../app/update-store')
const { useWorkspaceStore } = await import('../workspace-store')
const { unsentInputOf } = await import('../unsent-input')

const [first, second] = [crypto.randomUUID(), crypto.randomUUID()]
const address = { accountId: 'a', brandId: first }
let brands: Brand[]
let rows: ChatIndexEntry[]
let opportunities: Opportunity[]
let setups: Map<string, BrandSetup>
let workspaceFile: unknown
let unsentInput: Record<string, unknown> | null
let worker: ReturnType<typeof fakeWorker>
let router: ReturnType<typeof createMemoryRouter>

function row(title: string, minutesAgo: number, fields: Partial<ChatIndexEntry> = {}): ChatIndexEntry {
  const time = new Date(Date.now() - minutesAgo * 60_000).toISOString()
  return {
    threadId: title,
    title,
    brandId: first,
    source: 'user',
    createdAt: time,
    updatedAt: time,
    ...fields,
  }
}
const opportunity = (title: string, fields: Partial<Opportunity> = {}) =>
  ({
    id: title,
    title,
    brand_id: first,
    type: 'opportunity',
    status: 'new',
    created_at: '2026',
    ...fields,
  }) as Opportunity

beforeEach(async () => {
  // Half an hour ago is "yesterday" just after midnight.
  vi.useFakeTimers({ shouldAdvanceTime: true, now: new Date(2026, 5, 1, 12) })
  localStorage.clear()
  localStorage.setItem('velmora_onboarding_completed', 'true')
  brands = [{ id: first, name: '禾烛' } as Brand, { id: second, name: '栗野' } as Brand]
  rows = [row('旧对话', 30), row('近对话', 5), row('栗野的对话', 1, { brandId: second })]
  opportunities = []
  setups = new Map()
  workspaceFile = {}
  unsentInput = null
  worker = fakeWorker()
  const nothing = () => {}
  fakeMain.handle({
    'brands:list': () => brands,
    'brands:get': ({ id }) => brands.find(brand => brand.id === id)!,
    'brands:getLogo': () => null,
    'brands:getSetup': ({ brandId }) => setups.get(brandId) ?? null,
    'brands:endSetup': ({ brandId }) => void setups.delete(brandId),
    'brands:watch': nothing,
    'brands:unwatch': nothing,
    'chat-index:read': () => structuredClone(rows),
    'chat-index:write': ({ data }) => void (rows = data as ChatIndexEntry[]),
    'workspace-store:read': () => workspaceFile,
    'workspace-store:write': ({ data }) => void (workspaceFile = data),
    'unsent-input:read': () => unsentInput,
    'unsent-input:write': ({ changes }) => void (unsentInput = { ...unsentInput, ...changes }),
    'opportunities:listByBrand': ({ brandId }) =>
      structuredClone(opportunities.filter(o => o.brand_id === brandId)),
    'opportunities:delete': ({ id }) => void (opportunities = opportunities.filter(o => o.id !== id)),
    'opportunities:update': ({ id, data }) => Object.assign(opportunities.find(o => o.id === id)!, data),
    'agent-transport:generate-title': () => ({ title: '生成的标题' }),
    'window:setAgentRunning': nothing,
  })
  await unsentInputOf('a').load()
})
afterEach(() => {
  // Notices outlive the page that shows them.
  toast.dismiss()
  cleanup()
  unsentInputOf('a').flush()
  vi.useRealTimers()
})

const pass = (ms = 50) => act(() => vi.advanceTimersByTimeAsync(ms))

async function open() {
  const routes = [{ path: '/brand/:brandId', element: <BrandWorkspace /> }]
  router = createMemoryRouter(routes, { initialEntries: [`/brand/${first}`] })
  renderScreen(
    <ThemeProvider>
      <RouterProvider router={router} />
      <ToasterWithTheme />
    </ThemeProvider>,
    { reactStrictMode: true },
  )
  await settle()
}

/** Lets a chain of requests, renders and effects run to its end. */
async function settle() {
  for (let i = 0; i < 5; i++) await pass(20)
}
async function run(action: () => unknown) {
  act(() => void action())
  await settle()
}
const goTo = (brandId: string, state?: object) => run(() => router.navigate(`/brand/${brandId}`, { state }))
const click = (text: string) => run(() => fireEvent.click(screen.getByText(text)))
const rowAction = (title: string, label: string) =>
  run(() => fireEvent.click(within(screen.getByText(title).closest('li')!).getByLabelText(label)))
const openAccountMenu = () => run(() => fireEvent.keyDown(screen.getByText('林晚舟'), { key: 'Enter' }))
const send = (text: string) => run(() => chat.onSend(text))
const listed = (list: string) =>
  within(screen.getByRole('list', { name: list }))
    .queryAllByRole('listitem')
    .map(item => item.textContent)
const sent = () => worker.calls('run.start').map(({ params }) => params.input.messages[0].content)
/** The question that the open dialog asks. */
const asked = () => readScreen(screen.getByRole('dialog'))
const activeRow = () => rows.find(({ threadId }) => threadId === chat.activeChatId)

/** Keeps every conversation loading until the returned function is called. */
function holdLoading() {
  let release = () => {}
  const held = new Promise<void>(resolve => (release = resolve))
  worker.methods['state.get'] = () => held.then(() => worker.stateOf([]))
  return () => run(release)
}

describe('opening a brand', () => {
  test('restores the conversation of last time, and relative times move on', async () => {
    workspaceFile = { workspaces: { [first]: { activeThreadId: '旧对话' } } }
    await open()
    expect([chat.title, listed('对话')]).toEqual(['旧对话', ['近对话5 分钟前', '旧对话30 分钟前']])
    await pass(60_000)
    expect(listed('对话')[0]).toBe('近对话6 分钟前')
  })

  test('names the files and posts that the last run has not finished', async () => {
    const post = { id: 'post', title: '台灯', platformName: '平台', isRunning: false } as UnfinishedPost
    fakeMain.handle({
      'knowledge:listUnfinishedImports': () => [{ id: 'import', fileNames: ['报价.docx'] }],
      'platformPublish:listUnfinished': () => [post],
    })
    await open()
    expect(screen.getByText('报价.docx')).toBeTruthy()
    expect(screen.getByText('《台灯》可能已经发布到平台')).toBeTruthy()
  })

  test('keeps a conversation that the user opens before the one of last time is known', async () => {
    let release = () => {}
    const held = new Promise<void>(resolve => (release = resolve))
    const lastTime = { workspaces: { [first]: { activeThreadId: '旧对话' } } }
    fakeMain.handle({ 'workspace-store:read': () => held.then(() => lastTime) })
    await open()
    await click('近对话')
    await run(release)
    expect(chat.title).toBe('近对话')
  })

  test('adds a message to the conversation of last time that the user writes before it shows', async () => {
    let release = () => {}
    const held = new Promise<void>(resolve => (release = resolve))
    fakeMain.handle({ 'chat-index:read': () => held.then(() => structuredClone(rows)) })
    workspaceFile = { workspaces: { [first]: { activeThreadId: '旧对话' } } }
    await open()
    await send('继续')
    expect(chat.isSending).toBe(true)
    await run(release)
    expect([chat.title, sent(), rows.length]).toEqual(['旧对话', ['继续'], 3])
  })

  test('starts afresh with another brand, and follows its folder until the workspace is left', async () => {
    await open()
    await send('你好')
    useWorkspaceStore.setState({ activeTab: 'cron', knowledgeItemId: 'knowledge/a.md' as KnowledgePath })
    const draft = chatInstance
    await goTo(second)
    expect(fakeMain.calls('agent-transport:cancel-run')).toEqual([{ ...address, threadId: '近对话' }])
    expect(chatInstance).not.toBe(draft)
    expect(useWorkspaceStore.getState()).toMatchObject({
      currentBrand: { id: second },
      activeTab: 'knowledge',
      knowledgeItemId: null,
    })
    cleanup()
    expect(useWorkspaceStore.getState().currentBrand).toBeNull()
    const watched = fakeMain.calls('brands:watch')
    expect(watched.at(-1)).toEqual({ brandId: second })
    expect(fakeMain.calls('brands:unwatch')).toHaveLength(watched.length)
  })

  test('leaves nothing running once the workspace is closed', async () => {
    async function visit() {
      await open()
      await send('你好')
      await goTo(second)
      await openAccountMenu()
      cleanup()
      router.dispose()
      // Logos stay in the cache for some minutes.
      await pass(600_000)
    }
    expect(await findLeaks(visit)).toEqual([])
  })

  test('shows what the agent adds afterwards', async () => {
    await open()
    rows.unshift(row('早报', 0))
    const brandsChanged = vi.fn()
    addEventListener('velmora:brands-changed', brandsChanged)
    await run(() => fakeMain.send('agent:app-event', { type: 'DomainDataSynced', domain: 'chats' }))
    expect([chat.title, listed('对话')[0]]).toEqual(['近对话', '早报刚刚'])
    expect(brandsChanged).not.toHaveBeenCalled()
    await run(() => fakeMain.send('agent:app-event', { type: 'DomainDataSynced', domain: 'products' }))
    expect(brandsChanged).toHaveBeenCalledOnce()
  })

  test('a new brand is initialised once its files are there, also when it is left during the wait', async () => {
    rows = []
    setups.set(first, { isImporting: true, failedFiles: [] })
    await open()
    await pass(5000)
    expect([chat.isInitializing, rows]).toEqual([true, []])
    const navigation = () => readScreen(screen.getByRole('navigation'))
    const list = ['[新对话 disabled] [机会] [风险]', '对话', '暂无历史对话']
    expect(navigation()).toEqual(['[收起侧边栏]', '[禾烛]', ...list, '[林晚舟]'])
    setups.set(first, { isImporting: false, failedFiles: [] })
    await pass(1000)
    expect(navigation()).toEqual(['[收起侧边栏]', '[禾烛 disabled]', ...list, '[林晚舟 disabled]'])
    await goTo(second)
    await pass(3000)
    await goTo(first)
    expect([rows, sent()]).toEqual([[], []])
    await pass(2000)
    await settle()
    await goTo(second)
    await goTo(first)
    await pass(3000)
    expect(sent()).toEqual(['请进行品牌初始化分析'])
    expect(rows).toMatchObject([{ brandId: first, title: '生成的标题', isTitleGenerated: false }])
  })

  test('late replies for the previous brand neither show nor are stored, and a route action waits', async () => {
    opportunities = [opportunity('栗野的机会', { brand_id: second })]
    await open()
    await click('新对话')
    let release = () => {}
    const held = new Promise<void>(resolve => (release = resolve))
    fakeMain.handle({ 'chat-index:read': () => held.then(() => structuredClone(rows)) })
    await send('给禾烛的话')
    await goTo(second, { pendingWorkspaceAction: { type: 'click_opportunity_risk', id: '栗野的机会' } })
    expect(listed('对话')).toEqual([])

    await run(release)
    expect(listed('对话')).toEqual(['【跟进】栗野的机会', '栗野的对话1 分钟前'])
    const [{ brandId, threadId, params }] = worker.calls('run.start')
    expect([brandId, params.config.configurable]).toEqual([
      second,
      {
        brand_id: second,
        thread_id: threadId,
        run_id: expect.any(String),
        source_type: 'opportunity',
        source_id: '栗野的机会',
      },
    ])
    expect(workspaceFile).toMatchObject({
      lastActiveBrandId: second,
      workspaces: { [first]: { activeThreadId: '近对话' } },
    })
    expect(chat.initialMessage).toBeNull()
    await run(() => chat.onDraftChange!('给栗野的草稿'))
    await goTo(first)
    expect(chat.initialMessage).toBe('给禾烛的话')
    await goTo(second)
    expect(chat.initialMessage).toBe('给栗野的草稿')
  })
})

test.each([
  ['the conversation is loading', 'state.get'],
  ['the agent has not accepted it', 'run.start'],
])('a message is back in the composer when the application ends while %s', async (_, method) => {
  const reply = worker.methods[method]
  worker.methods[method] = () => new Promise(() => {})
  await open()
  await send('别丢了')
  await run(() => chat.onDraftChange!(''))
  cleanup()
  await unsentInputOf('a').load()
  worker.methods[method] = reply
  await open()
  expect(chat.initialMessage).toBe('别丢了')
  await send('别丢了')
  await goTo(second)
  await goTo(first)
  expect(chat.initialMessage).toBeNull()
})

describe('a brand that cannot be opened', () => {
  const refuse = (code: string) => () => Promise.reject(new AppError(code, '数据库忙'))

  test('says why, and can be loaded again', async () => {
    fakeMain.handle({ 'brands:get': refuse('internal') })
    await open()
    expect(document.body.textContent).toContain('品牌信息加载失败')
    fakeMain.handle({ 'brands:get': () => brands[0] })
    await click('重新加载')
    expect(listed('对话')).toHaveLength(2)
  })

  test('gives way to another one when it is gone', async () => {
    fakeMain.handle({ 'brands:get': refuse('not_found') })
    await open()
    expect(router.state.location.pathname).toBe('/')
  })
})

describe('a first message', () => {
  beforeEach(async () => {
    await open()
    await click('新对话')
  })

  test('waits for its conversation, and a title typed meanwhile outlasts the generated one', async () => {
    let generate = (_: { title: string }) => {}
    fakeMain.handle({ 'agent-transport:generate-title': () => new Promise(resolve => (generate = resolve)) })
    const load = holdLoading()
    await send('你好')
    expect([sent(), chat.isSwitchingChat]).toEqual([[], true])
    await load()
    const [{ threadId }] = rows
    const configurable = { brand_id: first, thread_id: threadId, run_id: expect.any(String) }
    expect(worker.calls('run.start')).toMatchObject([{ ...address, threadId }])
    expect(worker.calls('run.start')[0].params.config.configurable).toEqual(configurable)

    const timestamp = Date.now() + 5000
    await run(() => {
      chat.onUpdateTitle!('我的标题')
      worker.emit('values', {
        messages: [...chat.messages, { id: 'm', type: 'ai', content: '', additional_kwargs: { timestamp } }],
      })
    })
    await run(() => generate({ title: '生成的标题' }))
    expect(activeRow()).toMatchObject({ title: '我的标题', updatedAt: new Date(timestamp).toISOString() })
  })

  test('starts the worker while it is being written, and when the user points at the conversations', async () => {
    await run(() => chat.onBeginMessage!())
    expect(worker.calls('subscription.reconnect')).toHaveLength(1)
    await run(() => fireEvent.pointerEnter(screen.getByRole('list', { name: '对话' })))
    expect(worker.calls('subscription.reconnect')).toHaveLength(2)
    expect(sent()).toEqual([])
  })

  const fail = () => Promise.reject(new AppError('internal', 'failed'))
  const refuseRow = () => fakeMain.handle({ 'chat-index:write': fail })
  const refuseStream = () => fakeMain.handle({ 'agent-transport:open-stream': fail })
  const breakStream = () => vi.spyOn(ThreadStream.prototype, 'submit').mockImplementationOnce(fail)
  test.each([
    ['its row cannot be written', refuseRow, undefined, '创建对话失败'],
    ['the agent cannot start', refuseStream, undefined, undefined],
    ['sending it fails unexpectedly', breakStream, undefined, '发送消息失败，请重试'],
    ['another conversation is opened first', holdLoading, '旧对话', undefined],
  ])('goes back into the composer when %s', async (_, prepare, other, notice) => {
    const { length } = rows
    prepare()
    await send('别丢了')
    if (other) await click(other)
    expect(document.querySelector('[data-sonner-toast]')?.textContent).toBe(notice)
    expect([chat.initialMessage, sent()]).toEqual(['别丢了', []])
    if (other) expect([chat.title, rows.length]).toEqual([other, length])
  })

  test('that is stopped before its conversation has loaded returns to the empty one', async () => {
    holdLoading()
    await send('别丢了')
    const { length } = rows
    const saveSlowly = async ({ data }: { data: unknown }) => {
      await new Promise(resolve => setTimeout(resolve, 50))
      rows = data as ChatIndexEntry[]
    }
    fakeMain.handle({ 'chat-index:write': saveSlowly })
    await run(chat.onStop!)
    expect([chat.activeChatId, chat.initialMessage, rows.length]).toEqual([null, '别丢了', length - 1])
  })

  test('gives the conversation its title when the agent finds none', async () => {
    fakeMain.handle({ 'agent-transport:generate-title': fail })
    await send('写一篇新品介绍')
    expect(chat.title).toBe('写一篇新品介绍')
  })

  test('goes back into the composer when its run fails before it is saved', async () => {
    await send('别丢了')
    await run(() => worker.emit('lifecycle', { event: 'failed', error: '磁盘已满' }))
    expect(chat.initialMessage).toBe('别丢了')
  })

  test('that failed says why, also when its conversation is opened again', async () => {
    const failure = 'AGENT_RUNTIME::AppError::LLM_NOT_CONFIGURED::没有密钥'
    worker.methods['state.get'] = async () => worker.stateOf([{ type: 'ai', content: '', failure }])
    await click('旧对话')
    expect(chat.error).toMatchObject({ code: 'LLM_NOT_CONFIGURED' })
  })

  test.each([
    ['is still stored', 'refresh', 0],
    ['is gone', null, 1],
  ])('that fails for want of an access token, when the refresh token %s', async (_, token, signOuts) => {
    fakeMain.handle({ 'auth:getRefreshToken': () => token, 'auth:clearRefreshToken': () => {} })
    await send('你好')
    await run(() =>
      worker.emit('lifecycle', { event: 'failed', error: 'AGENT_RUNTIME::AppError::no_access_token::过期' }),
    )
    expect(chat.error).toMatchObject({ code: 'network_error' })
    expect(fakeMain.calls('auth:clearRefreshToken')).toHaveLength(signOuts)
  })

  test('that meets an expired sign-in waits for the next sign-in of its account', async () => {
    fakeMain.handle({ 'auth:getRefreshToken': () => null, 'auth:clearRefreshToken': () => {} })
    worker.methods['run.start'] = () => Promise.reject(new AppError('no_access_token', '过期'))
    await send('别丢了')
    cleanup()
    const shown: unknown[] = []
    for (accountId of ['b', 'a']) {
      await open()
      shown.push(chat.initialMessage)
      cleanup()
    }
    expect(shown).toEqual([null, '别丢了'])
  })
})

describe('runs', () => {
  test('switching away from a streaming run asks first and stops it', async () => {
    await open()
    await send('你好')
    await click('旧对话')
    await click('取消切换')
    expect([chat.title, chat.isSending]).toEqual(['近对话', true])
    await click('旧对话')
    await click('终止任务并切换')
    expect([chat.title, chat.isSending]).toEqual(['旧对话', false])
    expect(fakeMain.calls('agent-transport:cancel-run')).toEqual([{ ...address, threadId: '近对话' }])
  })

  test('the question whether to stop a run is withdrawn when the run ends by itself', async () => {
    await open()
    await send('你好')
    await click('旧对话')
    expect(asked()[0]).toBe('切换会话确认')
    await run(() => worker.emit('lifecycle', { event: 'completed' }))
    expect([screen.queryByRole('dialog'), chat.title]).toEqual([null, '近对话'])
    await click('旧对话')
    expect(chat.title).toBe('旧对话')
  })

  test.each([
    [
      'switching the brand',
      ['禾烛', '栗野'],
      '切换',
      () => router.state.location.pathname === `/brand/${second}`,
    ],
    [
      'creating a brand',
      ['禾烛', '新建品牌'],
      '新建',
      () => !!screen.queryByRole('heading', { name: '新建品牌' }),
    ],
    [
      'asking for a scheduled task',
      [],
      '切换',
      () =>
        !useWorkspaceStore.getState().isRightPanelMaximized && sent().at(-1) === '请帮我创建一个定时任务。',
    ],
  ])('%s during a run asks first and stops it', async (_, path, verb, hasHappened) => {
    fakeMain.handle({ 'platforms:listTrackable': () => [] })
    await open()
    await send('你好')
    useWorkspaceStore.setState({ isRightPanelMaximized: !path.length })
    for (const answer of [`取消${verb}`, `终止任务并${verb}`]) {
      expect([hasHappened(), chat.isSending]).toEqual([false, true])
      expect(useWorkspaceStore.getState().isRightPanelMaximized).toBe(!path.length)
      for (const text of path) await click(text)
      if (!path.length) await run(panel.onCreateTaskClick)
      expect(asked().join()).toMatch(new RegExp(`${verb}.*确认,.*自动终止.*是否确认${verb}`))
      await click(answer)
    }
    expect(hasHappened()).toBe(true)
    expect(fakeMain.calls('agent-transport:cancel-run')).toEqual([{ ...address, threadId: '近对话' }])
  })

  test('a form makes way for the page that the user takes over, and returns with its input', async () => {
    fakeMain.handle({ 'platforms:listTrackable': () => [] })
    await open()
    for (const text of ['禾烛', '新建品牌']) await click(text)
    const name = () => screen.queryByLabelText<HTMLInputElement>('品牌名称（必填）')
    fireEvent.change(name()!, { target: { value: '砚光' } })
    await run(() => useWorkspaceStore.setState({ browserState: 'taken_over' }))
    expect(name()).toBeNull()
    await run(() => useWorkspaceStore.setState({ browserState: 'locked' }))
    expect(name()!.value).toBe('砚光')
  })

  test('a form that made way while its brand was being created does not return', async () => {
    let finish = () => {}
    fakeMain.handle({
      'platforms:listTrackable': () => [],
      'brands:create': ({ name }) =>
        new Promise(resolve => (finish = () => resolve({ id: crypto.randomUUID(), name } as Brand))),
    })
    await open()
    for (const text of ['禾烛', '新建品牌']) await click(text)
    const name = screen.getByLabelText<HTMLInputElement>('品牌名称（必填）')
    fireEvent.change(name, { target: { value: '砚光' } })
    await run(() => fireEvent.submit(name.form!))
    for (const browserState of ['taken_over', 'locked'] as const)
      await run(() => useWorkspaceStore.setState({ browserState }))
    expect(screen.queryByRole('dialog')).toBeNull()
    await run(finish)
    await screen.findByText('品牌「砚光」已创建')
  })

  test("the mouse's back button does not return to another brand", async () => {
    await open()
    for (const text of ['禾烛', '栗野']) await click(text)
    await run(() => router.navigate(-1))
    expect(router.state.location.pathname).toBe(`/brand/${second}`)
  })

  test('closing the window during a run asks once, and stops the run only when the user agrees', async () => {
    const replies: string[] = []
    fakeMain.handle({
      'window:acceptCloseRequest': () => void replies.push('heard'),
      'window:cancelClose': () => void replies.push('stays open'),
      'window:confirmClose': () => void replies.push('closes'),
    })
    const close = () => run(() => fakeMain.send('window:close-request', undefined))
    const isReportedRunning = () => fakeMain.calls('window:setAgentRunning').at(-1)
    await open()
    await send('你好')
    expect(listed('对话')).toEqual(['近对话', '旧对话30 分钟前'])
    expect(isReportedRunning()).toEqual({ running: true })
    await close()
    await close()
    await click('取消')
    expect([replies.splice(0), chat.isSending]).toEqual([['heard', 'heard', 'stays open'], true])
    await close()
    await click('确认退出')
    expect([replies.splice(0), chat.isSending]).toEqual([['heard', 'closes'], false])
    expect(isReportedRunning()).toEqual({ running: false })
    await close()
    expect(replies.splice(0)).toEqual(['heard', 'closes'])
    cleanup()
    fakeMain.send('window:close-request', undefined)
    expect(replies).toEqual([])
  })

  test('a question asked again replaces the old one, and deleting a message says whether it is gone or why not', async () => {
    let saved: ChatMessage[] = [
      { id: 'q1', type: 'human', content: '旧问题' },
      { id: 'a1', type: 'ai', content: '' },
    ]
    worker.methods['state.get'] = () => worker.stateOf(saved)
    worker.methods['state.update'] = ({ payload }) => {
      const ids = payload.values.messages.map((message: ChatMessage) => message.id)
      saved = saved.filter(message => !ids.includes(message.id))
      return worker.stateOf(saved)
    }
    await open()
    await run(() => chat.onSend('旧问题', 'q1'))
    expect(chat.messages.map(message => message.content)).toEqual(['旧问题'])
    await run(() => worker.emit('lifecycle', { event: 'completed' }))

    const [{ id }] = chat.messages
    await run(() => chat.onDeleteHumanMessage!(id!))
    screen.getByText('消息已删除')
    worker.methods['state.update'] = () => Promise.reject(new AppError('run_active', ''))
    await send('再问')
    await run(() => chat.onDeleteHumanMessage!(chat.messages[0].id!))
    screen.getByText('删除消息失败')
    screen.getByText('当前有任务正在运行中，请等待其完成')
    expect(chat.messages).toHaveLength(1)
  })

  test('a question that replaces an old one counts as sending meanwhile, and never goes to another conversation', async () => {
    worker.methods['state.get'] = () => worker.stateOf([{ id: 'q1', type: 'human', content: '旧问题' }])
    let replace = () => {}
    const removed = new Promise<void>(resolve => (replace = resolve))
    worker.methods['state.update'] = () => removed.then(() => worker.stateOf([]))
    await open()
    await run(() => chat.onSend('旧问题', 'q1'))
    expect(chat.isSending).toBe(true)
    await click('旧对话')
    await click('终止任务并切换')
    await run(replace)
    expect([chat.title, chat.initialMessage, sent()]).toEqual(['旧对话', '旧问题', []])

    // Before the old one is gone, there is nothing to give back.
    useWorkspaceStore.getState().setComposerInitialMessage(null)
    worker.methods['subscription.reconnect'] = () => chat.onStop!()
    await run(() => chat.onSend('旧问题', 'q1'))
    expect([chat.initialMessage, chat.messages.length]).toEqual([null, 1])
  })

  test('a message that waits for its conversation to load counts as sending, so that no second one overtakes it', async () => {
    const load = holdLoading()
    await open()
    await send('你好')
    expect([chat.isSending, sent()]).toEqual([true, []])
    await load()
    expect([chat.isSending, sent(), chat.messages.length]).toEqual([true, ['你好'], 1])
  })

  test('an agent that stays silent for ten seconds is reported until it replies', async () => {
    await open()
    worker.methods['run.start'] = () => new Promise(() => {})
    await send('在吗')
    await pass(9000)
    expect(chat.isUnresponsive).toBe(false)
    await pass(1000)
    expect(chat.isUnresponsive).toBe(true)
    await run(() => worker.emit('lifecycle', { event: 'started' }))
    expect([chat.isUnresponsive, chat.isSending]).toEqual([false, true])

    holdLoading()
    await click('旧对话')
    await click('终止任务并切换')
    await pass(10_000)
    expect([chat.isUnresponsive, chat.isSwitchingChat]).toEqual([true, true])
  })

  test('the conversation gets what the agent does and asks', async () => {
    await open()
    await send('发布')
    const call = {
      event: 'tool-started',
      tool_call_id: 'c1',
      tool_name: 'task',
      input: { description: '写' },
    }
    await run(() => worker.emit('tools', call, { namespace: ['tools:1'] }))
    expect(chat.toolCalls).toMatchObject([{ id: 'c1', status: 'running' }])
    expect([...chat.subagents!.keys()]).toEqual(['c1'])
    await run(() => worker.emit('input.requested', { interrupt_id: 'i1', payload: '可以吗' }))
    expect(chat.interrupt).toMatchObject({ id: 'i1', value: '可以吗' })
    expect([chat.isSending, chat.stream?.respond]).toEqual([true, expect.any(Function)])
  })

  test('a scheduled conversation tells why its run failed, and loads again when it could not be read', async () => {
    rows = [row('早报', 0, { source: 'cron', runError: '超时' })]
    worker.methods['state.get'] = () => Promise.reject(new AppError('internal', ''))
    await open()
    const shown = { activeChatId: '早报', title: '早报', isScheduled: true, runError: '超时' }
    expect(chat).toMatchObject({ ...shown, isUnreadable: true, isSwitchingChat: false })
    worker.methods['state.get'] = () => worker.stateOf([{ id: 'q', type: 'human', content: '写早报' }])
    await run(chat.onReload!)
    expect(chat).toMatchObject({ ...shown, isUnreadable: false, messages: [{ content: '写早报' }] })
  })

  test('a run can be stopped', async () => {
    await open()
    await send('你好')
    await run(chat.onStop!)
    expect(chat.isSending).toBe(false)
    expect(fakeMain.calls('agent-transport:cancel-run')).toEqual([{ ...address, threadId: '近对话' }])
  })

  test('a conversation counts as running until its latest run ends', async () => {
    await open()
    const report = (runId: string, status: 'started' | 'completed') =>
      run(() =>
        fakeMain.send('agent:app-event', { type: 'ThreadRunChanged', threadId: '近对话', runId, status }),
      )
    await report('old', 'started')
    await report('new', 'started')
    await report('old', 'completed')
    expect(chat.isSending).toBe(true)
    await report('new', 'completed')
    expect(chat.isSending).toBe(false)
  })

  test.each([
    [
      'ConversationsLost',
      '这个品牌的对话记录文件已损坏，以前的对话内容无法显示',
      '您可以继续对话，知识库和品牌数据不受影响。损坏的文件仍保留在数据目录中。',
    ],
    ['DiskFull', '磁盘空间不足，对话无法保存', '请清理磁盘后重试。'],
  ] as const)('the notice about "%s" stays until the user closes it', async (type, words, advice) => {
    await open()
    await run(() => fakeMain.send('agent:app-event', { type }))
    if (type === 'DiskFull') await run(() => fakeMain.send('agent:app-event', { type }))
    await pass(60_000)
    const notice = screen.getByText(words).closest('li')!
    expect(readScreen(notice)).toEqual([`[关闭通知] ${words} ${advice}`])
    await run(() => fireEvent.click(within(notice).getByRole('button')))
    await pass(1000)
    expect(screen.queryByText(words)).toBeNull()
  })

  test('deleting a scheduled run’s conversation stops the run and shows the next one', async () => {
    rows.unshift(row('早报', 0, { source: 'cron' }))
    fakeMain.handle({ 'cron:stopRun': () => ({ success: true, phase: 'queuing' }) })
    worker.methods['thread.delete'] = () => Promise.reject(new AppError('internal', 'refused'))
    await open()
    await rowAction('早报', '删除')
    expect(asked()).toEqual(['删除对话', '确定要删除对话「早报」吗？', '[取消] [确认]'])
    await click('确认')
    expect(worker.calls('thread.delete')).toMatchObject([{ ...address, payload: { threadId: '早报' } }])
    expect(fakeMain.calls('cron:stopRun')).toEqual([{ threadId: '早报' }])
    expect([chat.title, rows.length]).toEqual(['近对话', 3])
  })
})

test('a deleted conversation is left and hidden at once, and returns only if its row cannot be removed', async () => {
  let finish = () => {}
  worker.methods['thread.delete'] = () => new Promise<void>(resolve => (finish = resolve))
  fakeMain.handle({ 'chat-index:write': () => Promise.reject(new AppError('io_error', '')) })
  await open()
  await rowAction('近对话', '删除')
  await click('确认')
  for (const brandId of [second, first]) await goTo(brandId)
  expect([chat.title, listed('对话')]).toEqual(['旧对话', ['旧对话30 分钟前']])
  await run(finish)
  expect([chat.title, listed('对话')]).toEqual(['旧对话', ['近对话5 分钟前', '旧对话30 分钟前']])
})

describe('the navigation', () => {
  test('renames in place; Escape and a blank title change nothing, and unknown keys survive', async () => {
    rows[0].lastRunId = 'kept'
    await open()
    for (const [value, key] of [
      ['丢弃', 'Escape'],
      ['  ', 'Enter'],
      [' 新名字 ', 'Enter'],
    ]) {
      await rowAction('旧对话', '重命名')
      const field = screen.getByRole<HTMLInputElement>('textbox')
      fireEvent.change(field, { target: { value } })
      fireEvent.focus(field) // The user comes back from another window.
      expect(field.selectionStart).toBe(value.length)
      await run(() => fireEvent.keyDown(field, { key }))
    }
    expect(rows[0]).toMatchObject({ title: '新名字', lastRunId: 'kept' })
    expect(fakeMain.calls('chat-index:write')).toHaveLength(1)

    await rowAction('近对话', '重命名')
    await run(() => chat.onUpdateTitle!('生成的标题'))
    await run(() => screen.getByRole('textbox').blur())
    expect(rows[1].title).toBe('生成的标题')
  })

  test('lists five open opportunities by urgency, and follows one up only once', async () => {
    opportunities = [
      opportunity('无优先级'),
      opportunity('完成的', { status: 'completed' }),
      ...(['P3', 'P2', 'P1'] as const).map(priority => opportunity(priority, { priority })),
      opportunity('榜单', { priority: 'P0', description: '缺少台灯', impact: 'high' }),
      opportunity('进行中', { status: 'in_progress' }),
    ]
    await open()
    expect(listed('机会')).toEqual(['进行中', '榜单', 'P1', 'P2', 'P3'])
    await click('榜单')
    await click('跟进机会')
    expect(sent()).toEqual(['跟进机会：榜单\n描述：缺少台灯\n优先级：P0\n影响程度：high'])
    expect(worker.calls('run.start')[0].params.config.configurable).toMatchObject({
      source_type: 'opportunity',
      source_id: '榜单',
    })
    expect(opportunities[5]).toMatchObject({ status: 'in_progress', chat_id: chat.activeChatId })

    await run(() => worker.emit('lifecycle', { event: 'completed' }))
    await click('旧对话')
    await click('榜单')
    await click('查看跟进')
    expect([chat.title, sent().length]).toEqual(['【跟进】榜单', 1])
  })

  test('a risk is handled in a conversation of its own, also when that cannot be noted', async () => {
    const known = { description: '灯罩发黄', priority: 'P1', impact: 'high', scene: '宿舍' } as const
    opportunities = [opportunity('差评', { type: 'risk', ...known })]
    fakeMain.handle({ 'opportunities:update': () => Promise.reject(new AppError('internal', '')) })
    await open()
    await click('风险')
    await click('差评')
    await click('处理风险')
    expect([chat.title, sent()]).toEqual([
      '【处理】差评',
      ['处理风险：差评\n描述：灯罩发黄\n优先级：P1\n影响程度：high\n场景：宿舍'],
    ])
    screen.getByText('会话已创建，但关联机会失败')
  })

  test('an opportunity stays new until the agent has the message about it', async () => {
    opportunities = [opportunity('榜单')]
    await open()
    const load = holdLoading()
    await click('机会')
    await click('榜单')
    await click('跟进机会')
    await click('旧对话')
    await load()
    expect([sent(), opportunities[0].status]).toEqual([[], 'new'])
  })

  test('an opportunity shows all that is known of it, and can be completed or deleted', async () => {
    const known = {
      description: '缺少台灯',
      priority: 'P1',
      impact: 'low',
      scene: '宿舍',
      problem_type: '缺失',
    } as const
    opportunities = [
      opportunity('差评', { type: 'risk', status: 'in_progress', chat_id: '旧对话', ...known }),
      opportunity('榜单', { status: 'in_progress' }),
    ]
    await open()
    await click('差评')
    expect(screen.getByRole('dialog', { name: '差评' }).textContent).toBe(
      '风险高优先级低影响差评描述缺少台灯场景宿舍问题类型缺失查看处理',
    )
    await click('查看处理')
    expect(chat.title).toBe('旧对话')

    await rowAction('榜单', '完成')
    expect([opportunities[1].status, listed('机会')]).toEqual(['completed', ['暂无机会']])
    await rowAction('差评', '删除')
    expect(asked()).toEqual([
      '删除机会/风险',
      '确定要删除机会/风险「差评」吗？此操作不可恢复。',
      '[取消] [确认]',
    ])
    await click('取消')
    expect(opportunities).toHaveLength(2)
    await rowAction('差评', '删除')
    await click('确认')
    expect([opportunities.length, listed('风险')]).toEqual([1, ['暂无风险']])
  })

  test.each([
    ['dismiss_opportunity', '确认', 'dismissed', undefined],
    ['complete_opportunity', undefined, 'completed', '榜单 已处理'],
  ])('%s, asked for by another screen, runs once', async (type, answer, status, notice) => {
    opportunities = [opportunity('榜单')]
    await open()
    await goTo(first, { pendingWorkspaceAction: { type, id: '榜单', title: '榜单' } })
    if (answer) {
      expect(asked()).toEqual(['忽略机会/风险', '确定要放弃「榜单」吗？', '[取消] [确认]'])
      await click(answer)
    }
    expect([opportunities[0].status, router.state.location.state]).toEqual([status, {}])
    if (notice) screen.getByText(notice)
    expect(fakeMain.calls('opportunities:update')).toHaveLength(1)
  })

  test('a list of more than 80 conversations goes on when it is scrolled to its end', async () => {
    rows = Array.from({ length: 100 }, (_, n) => row(`对话 ${n}`, n))
    await open()
    expect(listed('对话')).toHaveLength(80)
    await run(() =>
      fireEvent.scroll(screen.getByRole('list', { name: '对话' }), { target: { scrollTop: 1 } }),
    )
    expect([listed('对话').length, listed('对话').at(-1)]).toEqual([100, '对话 991 小时前'])
  })

  test('the list of brands is read again each time it opens, and its rows follow the arrow keys', async () => {
    await open()
    brands.push({ id: crypto.randomUUID(), name: '新来的' } as Brand)
    await click('禾烛')
    const menu = screen.getByRole('dialog')
    expect(readScreen(menu)).toEqual([
      '[禾烛 pressed] [删除]',
      '[栗野] [删除]',
      '[新来的] [删除]',
      '[新建品牌]',
    ])
    const focused = ['ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowUp'].map(key => {
      fireEvent.keyDown(document.activeElement!, { key })
      return readScreen(document.activeElement!)[0]
    })
    expect(focused).toEqual(['[栗野]', '[新来的]', '[新建品牌]', '[禾烛 pressed]', '[新建品牌]'])
  })

  test('the navigation can be hidden, and the chat brings it back', async () => {
    await open()
    await run(() => fireEvent.click(screen.getByLabelText('收起侧边栏')))
    await pass(500)
    expect([screen.queryByRole('navigation'), chat.isLeftNavOpen]).toEqual([null, false])
    await run(chat.onToggleLeftNav!)
    expect([!!screen.queryByRole('navigation'), chat.isLeftNavOpen]).toEqual([true, true])
  })

  test('opportunities that failed to load say so and can be loaded again', async () => {
    fakeMain.handle({
      'opportunities:listByBrand': () => {
        throw new AppError('internal', 'Unreadable')
      },
    })
    await open()
    await click('机会')
    expect(listed('机会')).toEqual(['加载失败，重新加载'])

    fakeMain.handle({ 'opportunities:listByBrand': () => [opportunity('写评测')] })
    await click('重新加载')
    expect(listed('机会')).toEqual(['写评测'])
  })

  test('conversations that failed to load say so and can be loaded again', async () => {
    fakeMain.handle({
      'chat-index:read': () => {
        throw new AppError('internal', 'Unreadable')
      },
    })
    await open()
    expect(screen.getByRole('alert').textContent).toContain('对话列表加载失败')

    fakeMain.handle({ 'chat-index:read': () => structuredClone(rows) })
    await click('重新加载')
    expect(listed('对话')).toHaveLength(2)
  })

  test.each([
    ['栗野', first],
    ['禾烛', second],
  ])('deleting the brand %s asks first, stops its tasks and leaves a brand in view', async (name, shown) => {
    fakeMain.handle({
      'brands:update': ({ id }) => {
        const brand = brands.find(brand => brand.id === id)!
        brands = brands.filter(other => other !== brand)
        return brand
      },
      'cron:stopAllForBrand': () => ({ stopped: 0 }),
      'localfiles:readInfo': ({ path }) => ({ fullPath: `/data/${path}` }) as FileInformation,
    })
    await open()
    const deleted = shown === first ? second : first
    act(() => void toast.success('品牌已创建', { id: createdNoticeId(deleted), duration: Infinity }))
    await click('禾烛')
    const row = within(screen.getByRole('dialog')).getByText(name).closest('li')!
    await run(() => fireEvent.click(within(row).getByLabelText('删除')))
    expect(brands).toHaveLength(2)
    expect(asked()).toEqual([
      '删除品牌',
      `「${name}」会从应用中移除，定时任务也会停止，之后无法在应用中恢复。`,
      `它的数据不会从这台电脑上删除，文件保留在：/data/brands/${deleted}`,
      '[取消] [确认删除]',
    ])
    await click('确认删除')
    expect([brands.length, router.state.location.pathname]).toEqual([1, `/brand/${shown}`])
    expect(fakeMain.calls('cron:stopAllForBrand')).toHaveLength(1)
    const data = { status: 'archived', name: expect.stringMatching(`^${name}-archived-\\d+$`) }
    expect(fakeMain.calls('brands:update')).toEqual([{ id: deleted, data }])
    await waitFor(() => expect(screen.queryByText('品牌已创建')).toBeNull())
    expect(!!screen.queryByText('品牌已删除')).toBe(name === '栗野')
    await click(shown === first ? '禾烛' : '栗野')
    expect(screen.queryByText(name)).toBeNull()
  })

  test('a deleted brand counts as deleted when the others cannot be listed', async () => {
    fakeMain.handle({ 'brands:update': () => brands[0], 'cron:stopAllForBrand': () => ({ stopped: 0 }) })
    await open()
    await click('禾烛')
    fakeMain.handle({ 'brands:list': () => Promise.reject(new Error('The database is locked')) })
    const row = within(screen.getByRole('dialog')).getByText('禾烛').closest('li')!
    await run(() => fireEvent.click(within(row).getByLabelText('删除')))
    await click('确认删除')
    expect(screen.queryByText('操作失败')).toBeNull()
    expect(router.state.location.pathname).toBe('/')
  })

  test('the search for brands stops filtering when its field is hidden', async () => {
    brands.push(...['Alpha', 'b', 'c', 'd'].map(name => ({ id: crypto.randomUUID(), name }) as Brand))
    const names = () => within(screen.getByRole('dialog')).getAllByRole('listitem').length
    await open()
    await click('禾烛')
    fireEvent.change(screen.getByLabelText('搜索品牌...'), { target: { value: 'ALP' } })
    expect(names()).toBe(1)
    await run(() => fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' }))
    brands = brands.slice(0, 5)
    await click('禾烛')
    expect(names()).toBe(5)
  })

  test('shows everything that the brand has, and the ways to the rest', async () => {
    opportunities = [opportunity('榜单', { status: 'in_progress', chat_id: '旧对话' })]
    const opened = vi.spyOn(window, 'open').mockReturnValue(null)
    const navigation = () => readScreen(screen.getByRole('navigation', { hidden: true }))
    await open()
    expect(navigation()).toEqual([
      '[收起侧边栏]',
      '[禾烛]',
      '[新对话] [机会 1 expanded]',
      '[榜单] [完成] [删除]',
      '[风险]',
      '对话',
      '[近对话 5 分钟前 current] [重命名] [删除]',
      '[旧对话 30 分钟前] [重命名] [删除]',
      '[林晚舟]',
    ])
    await openAccountMenu()
    const menu = [
      '林晚舟',
      ...['[媒体发布订单]', '[通用设置]', '[关于]', '[检查更新]', '[主题 切换主题]', '[退出登录]'],
    ]
    expect(readScreen(screen.getByRole('menu'))).toEqual(menu)
    await run(() => useUpdateStore.setState({ status: 'downloading', percent: 42 }))
    expect(readScreen(screen.getByRole('menu'))).toEqual(menu.with(4, '[下载中 (42%) disabled]'))
    expect(navigation().at(-1)).toBe('[林晚舟 expanded] 正在下载更新...')
    await click('主题')
    expect([document.documentElement.className, !!screen.queryByRole('menu')]).toEqual(['dark', true])
    await click('媒体发布订单')
    expect(opened.mock.calls[0][0]).toBe('http://service.example/dashboard/account/media-delivery')
  })

  test('a downloaded update installs from the account menu', async () => {
    fakeMain.handle({ 'updates:restartAndInstall': () => {} })
    await open()
    act(() => useUpdateStore.setState({ status: 'downloaded' }))
    await openAccountMenu()
    await click('重启完成更新')
    expect(fakeMain.calls('updates:restartAndInstall')).toHaveLength(1)
  })

  test('signing out during a run asks first and stops it', async () => {
    await open()
    await send('你好')
    for (const answer of ['取消退出', '终止任务并退出']) {
      expect([logout.mock.calls.length, chat.isSending]).toEqual([0, true])
      await openAccountMenu()
      await click('退出登录')
      await click(answer)
    }
    expect([logout.mock.calls.length, chat.isSending]).toEqual([1, false])
  })

  test('the settings report a failed sync, and the keep-awake switch follows the main process', async () => {
    fakeMain.handle({
      'workflow:syncNow': () => ({ ok: true, synced: 0, skipped: 0, error: 'backoff' }),
      'powersave:getEnabled': () => ({ enabled: true }),
      'powersave:setEnabled': () => Promise.reject(new AppError('internal', 'refused')),
    })
    await open()
    await openAccountMenu()
    await click('通用设置')
    await run(() => fireEvent.click(screen.getByRole('button', { name: '同步搜索脚本' })))
    await waitFor(() => screen.getByText('同步失败，请检查网络后重试'))
    await run(() => fireEvent.click(screen.getByLabelText('保持系统唤醒')))
    expect(fakeMain.calls('powersave:setEnabled')).toEqual([{ enabled: false }])
    expect(screen.getByLabelText('保持系统唤醒').getAttribute('aria-checked')).toBe('true')
  })
})

test('the tour opens after half a second, and Escape ends it for good', async () => {
  localStorage.clear()
  await open()
  await pass(500)
  await run(() => fireEvent.keyDown(screen.getByText('1 / 8'), { key: 'Escape' }))
  cleanup()
  await open()
  await pass(1000)
  expect(screen.queryByRole('dialog')).toBeNull()
})
