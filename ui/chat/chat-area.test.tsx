// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { KnowledgeTreeNode } from '../../common/knowledge-records'
import type { Brand } from '../../common/schemas/brands'
import type { AiPlatform } from '../../common/schemas/platforms'
import { fakeMain } from '../testing-bridge'
import { readScreen, renderScreen } from '../testing-screen'
import type { ChatAreaProps } from './chat-area'
import type { ChatMessage } from './message'
import type { SubagentEntry } from './stream/thread-state'

const { ChatArea } = await import('./chat-area')
const { useWorkspaceStore } = await import('../workspace-store')

// jsdom has no layout.
Element.prototype.scrollIntoView = () => {}
Range.prototype.getClientRects = () => [] as unknown as DOMRectList
Range.prototype.getBoundingClientRect = () => ({ top: 0, bottom: 0, left: 0, right: 0 }) as DOMRect

const brandId = crypto.randomUUID()

beforeEach(() => {
  useWorkspaceStore.setState({ currentBrand: { id: brandId } as Brand, knowledgeItemId: null })
  fakeMain.handle({
    'cron:getRunPhase': () => ({ phase: 'not_found' }),
    'knowledge:getTree': () => [],
    'search:progress': () => [],
  })
})
afterEach(cleanup)

function show(initial: Partial<ChatAreaProps>) {
  const onSend = vi.fn()
  const view = (props: Partial<ChatAreaProps>) => (
    <ChatArea
      activeChatId="t1"
      title="周报"
      messages={[]}
      isSending={false}
      onSend={onSend}
      {...initial}
      {...props}
    />
  )
  const { rerender } = renderScreen(view({}))
  return { onSend, update: (props: Partial<ChatAreaProps>) => rerender(view(props)) }
}

const button = (name: string | RegExp) => screen.getByRole('button', { name })
const press = (name: string | RegExp) => fireEvent.click(button(name))
const tracked = (name: string) =>
  fakeMain.calls('tracking:track').flatMap(call => (call.name === name ? [call.properties] : []))

const conversation = () => readScreen(document.querySelector('[data-slot=conversation]')!)

const question: ChatMessage = { id: 'q', type: 'human', content: [{ type: 'text', text: '问题' }] }
const answer = (content: string): ChatMessage => ({ id: 'a', type: 'ai', content })
const step = (id: string, name: string, args: object): ChatMessage => ({
  id,
  type: 'ai',
  content: '',
  tool_calls: [{ id: `call-${id}`, name, args }],
})
const resultOf = (id: string): ChatMessage => ({ type: 'tool', content: '好', tool_call_id: `call-${id}` })

test('a conversation shows what was said, when, and what can be done with it', async () => {
  vi.useFakeTimers({ now: new Date(2026, 5, 1, 12), toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const minutesAgo = (minutes: number) => ({ timestamp: Date.now() - minutes * 60_000 })
  const attachment = '<attachment path="knowledge/%E6%8A%A5%E5%91%8A.md#L3-7">[文件: 报告.md]</attachment>'
  const messages = [
    { ...question, content: `看看${attachment}`, additional_kwargs: minutesAgo(5) },
    { ...step('1', 'ls', {}), additional_kwargs: { reasoning_content: '想' } },
    resultOf('1'),
    { ...answer('都好'), additional_kwargs: minutesAgo(4) },
    { ...question, id: 'next', additional_kwargs: minutesAgo(1) },
  ]
  const { update } = show({
    messages,
    onDeleteHumanMessage: () => {},
    onStop: () => {},
    onToggleLeftNav: () => {},
    isSending: true,
  })
  // The first conversation loads the code for messages.
  await screen.findByText('都好')
  const firstTurn = [
    '看看 [报告.md#L3-7] 5 分钟前 [复制] [删除] [已调用工具 1 次]',
    '都好',
    '[赞] [踩] [复制] [重新生成] 4 分钟前 由 AI 生成',
  ]
  const hint = '按 Enter 发送，Shift + Enter 换行'
  expect(readScreen()).toEqual([
    '[周报 disabled]',
    ...firstTurn.with(2, '[赞] [踩] [复制] [重新生成 disabled] 4 分钟前 由 AI 生成 问题 思考中'),
    '[引用] [指令] [停止生成]',
    hint,
  ])
  update({ messages: messages.slice(0, 4), isSending: false, isLeftNavOpen: false, onUpdateTitle: () => {} })
  expect(readScreen()).toEqual([
    '[展开左侧栏]',
    '[周报]',
    ...firstTurn,
    '[引用] [指令] [发送 disabled]',
    hint,
  ])
  press('报告.md#L3-7')
  expect(useWorkspaceStore.getState()).toMatchObject({
    activeTab: 'knowledge',
    knowledgeItemId: 'knowledge/报告.md',
    editorScrollTarget: 'L3-7',
  })
})

test('the view stays at the end of a growing answer, unless the user scrolls up, and returns for the next question', () => {
  const { update } = show({ messages: [question, answer('一')], isSending: true })
  const view = document.querySelector('[data-slot=conversation]')!
  let height = 1000
  Object.defineProperties(view, { scrollHeight: { get: () => height }, clientHeight: { value: 300 } })
  const grow = (...messages: ChatMessage[]) => {
    height += 500
    update({ messages: [question, ...messages] })
    return view.scrollTop
  }
  expect(grow(answer('一二'))).toBe(1500)
  fireEvent.scroll(view, { target: { scrollTop: 700 } })
  expect(grow(answer('一二三'))).toBe(700)
  fireEvent.scroll(view, { target: { scrollTop: 1700 } })
  expect(grow(answer('一二三四'))).toBe(2500)
  // Up a little and back, while nothing arrives
  for (const scrollTop of [1500, 2200]) fireEvent.scroll(view, { target: { scrollTop } })
  expect(grow(answer('一二三四五'))).toBe(3000)
  // The first small step of a wheel is enough.
  fireEvent.wheel(view, { deltaY: -1 })
  expect(grow(answer('一二三四五六'))).toBe(3000)
  expect(grow(answer('一二三四五六'), { ...question, id: 'next' })).toBe(4000)
})

test('an answer beside a tool call is shown and copied, also when the agent says no more after it', async () => {
  const copied: string[] = []
  const clipboard = { writeText: async (text: string) => void copied.push(text) }
  Object.defineProperty(navigator, 'clipboard', { value: clipboard, configurable: true })
  const beside = (id: string, content: string, call = step(id, 'ls', {})) => [
    { ...call, content, finish_reason: 'length' },
    resultOf(id),
  ]
  const completed = step('3', 'write_todos', { todos: [{ content: '查询', status: 'completed' }] })
  const messages = [
    question,
    ...beside('1', '我先查一下'),
    ...beside('2', '提及率：\n35%'),
    ...beside('3', '比上周高', completed),
    answer('已同步'),
    { ...question, id: 'next' },
    ...beside('4', '我再查一下'),
    ...beside('5', '排第三'),
    { ...answer(''), id: 'silence' },
    { ...question, id: 'last' },
    ...beside('6', '我先查一下'),
    ...beside('7', '没有查到禾烛的新品'),
    { ...answer('完成。'), id: 'closing' },
  ]
  show({ messages })
  const shown = () =>
    conversation()
      .join(' ')
      .replace(/(\[(赞|踩|复制|重新生成)\]|\s)+/g, ' ')
  await waitFor(() =>
    expect(shown()).toBe(
      '问题 [已调用工具 1 次] 提及率： 35% [已调用工具 1 次] 比上周高 [已调用工具 1 次] 已同步 ' +
        '问题 [已调用工具 2 次] 排第三 ' +
        '问题 [已调用工具 1 次] 没有查到禾烛的新品 [已调用工具 1 次] 完成。 由 AI 生成',
    ),
  )
  for (const copy of screen.getAllByRole('button', { name: '复制' })) fireEvent.click(copy)
  await waitFor(() =>
    expect(copied).toEqual([
      ...['问题', '提及率：\n35%\n\n比上周高\n\n已同步', '问题', '排第三'],
      ...['问题', '没有查到禾烛的新品\n\n完成。'],
    ]),
  )
})

test('a long conversation opens at its end, and its earlier messages follow on request', async () => {
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
  onTestFinished(() => void vi.unstubAllGlobals())
  show({
    messages: Array.from({ length: 45 }, (_, n) => ({ ...question, id: `q${n}`, content: `第${n}句` })),
  })
  const shown = () => screen.getAllByText(/^第\d+句$/).map(row => row.textContent)
  await waitFor(() => expect([shown().length, shown()[0]]).toEqual([20, '第25句']))
  press('查看更早的消息')
  expect([shown().length, shown()[0]]).toEqual([40, '第5句'])
  press('查看更早的消息')
  expect([shown().length, shown()[0], shown().at(-1)]).toEqual([45, '第0句', '第44句'])
  expect(screen.queryByText('查看更早的消息')).toBeNull()
})

const searching = '正在向 AI 平台提问，已完成 3/8'
const planned = '正在进行第 1/1 步：写画像'
test.each<[doing: string, workspace: object, searches: number[][], notice: string[]]>([
  [
    'the agent asks AI platforms',
    { browserState: 'locked' },
    [
      [1, 3],
      [2, 5],
    ],
    [searching, '[查看浏览器]'],
  ],
  ['the browser is in view', { browserState: 'locked', activeTab: 'browser' }, [[3, 8]], [searching]],
  ['no browser is needed', { browserState: 'idle' }, [[3, 8]], [searching]],
  [
    'the user has the browser',
    { browserState: 'taken_over', activeTab: 'browser' },
    [[3, 8]],
    ['您已接管浏览器，操作完成后请点击「交还 Agent」，以便 Agent 继续执行后续任务'],
  ],
  [
    'the user helps out of its sight',
    { browserState: 'taken_over', browserTakeoverReason: '请登录' },
    [],
    ['您已接管浏览器，操作完成后请点击「交还 Agent」，以便 Agent 继续执行后续任务', '[查看浏览器]'],
  ],
  [
    'the agent needs help',
    { browserState: 'awaiting_takeover', browserTakeoverReason: '请登录' },
    [],
    ['请登录', '[立即接管]'],
  ],
  ['it follows its plan', { browserState: 'locked' }, [], [planned]],
])('a running conversation says what it waits for while %s', async (_, workspace, searches, notice) => {
  useWorkspaceStore.setState({ activeTab: 'knowledge', isRightPanelOpen: true, ...workspace })
  onTestFinished(() => useWorkspaceStore.setState(useWorkspaceStore.getInitialState()))
  const other = { brandId: crypto.randomUUID(), finishedTasks: 7, totalTasks: 9 }
  const progress = searches.map(([finishedTasks, totalTasks]) => ({ brandId, finishedTasks, totalTasks }))
  fakeMain.handle({ 'search:progress': () => [other, ...progress] })
  const todos = [{ content: '写画像', status: 'in_progress' }]
  const { update } = show({ messages: [question, step('1', 'write_todos', { todos })], isSending: true })
  const shown = () => document.querySelector('[data-slot=wait-notice]')
  await waitFor(() => expect(readScreen(shown()!)).toEqual(notice))
  if (searches.length) {
    act(() => fakeMain.send('search:progress-changed', [other]))
    await screen.findByText(planned)
  }
  update({ isSending: false })
  expect(shown()).toBeNull()
})

test('a message is copied as it was written', async () => {
  const written: string[] = []
  const clipboard = { writeText: async (text: string) => void written.push(text) }
  Object.defineProperty(navigator, 'clipboard', { value: clipboard, configurable: true })
  show({ messages: [question, answer('**回答**')] })
  for (const copy of screen.getAllByRole('button', { name: '复制' })) fireEvent.click(copy)
  await waitFor(() => expect(written).toEqual(['问题', '**回答**']))
})

test('an empty conversation offers commands that send at once, but not while it loads', () => {
  const { onSend, update } = show({})
  expect(conversation()).toEqual([
    '与Sorvent共创品牌高光时刻 Beta',
    '诊断品牌 GEO 表现、生成 GEO 文章、优化品牌知识库，输出专业级品牌运营成果。',
    '[品牌 GEO 诊断] [生成 GEO 文章] [SEO 诊断] [AI 平台问答跟踪] [优化品牌知识库] [品牌初始化分析]',
  ])
  press('品牌初始化分析')
  expect(onSend).toHaveBeenCalledWith('请进行品牌初始化分析')
  update({ isSwitchingChat: true })
  expect(screen.queryByText('品牌初始化分析')).toBeNull()
  update({ isInitializing: true })
  expect(readScreen()).toEqual([
    '[周报 disabled]',
    '正在初始化品牌空间...',
    '正在为您构建智能助理并准备品牌资产，请稍候...',
    '[引用 disabled] [指令 disabled] [发送 disabled]',
    '按 Enter 发送，Shift + Enter 换行',
  ])
})

test.each([
  { key: 'Enter', value: ' 月报 ', titles: ['月报'] },
  { key: 'blur', value: '月报', titles: ['月报'] },
  { key: 'Escape', value: '月报', titles: [] },
  { key: 'Enter', value: '  ', titles: [] },
])('editing the title to "$value" and ending with $key saves $titles', ({ key, value, titles }) => {
  const onUpdateTitle = vi.fn()
  const { onSend } = show({ onUpdateTitle, initialMessage: '草稿' })
  press('周报')
  const field = screen.getByLabelText<HTMLInputElement>('重命名')
  fireEvent.change(field, { target: { value } })
  fireEvent.focus(field) // The user comes back from another window.
  expect(field.selectionStart).toBe(value.length)
  if (key === 'blur') act(() => field.blur())
  else fireEvent.keyDown(field, { key })
  expect(onUpdateTitle.mock.calls.flat()).toEqual(titles)
  expect(field.isConnected).toBe(false)
  if (key === 'blur') return
  const composer = screen.getByRole('textbox')
  expect(document.activeElement).toBe(composer)
  // The second press of a double press does not send the draft.
  fireEvent.keyDown(composer, { key: 'Enter' })
  expect(onSend).not.toHaveBeenCalled()
})

test('a generated title that arrives while the field is open stays when nothing was typed', () => {
  const onUpdateTitle = vi.fn()
  const { update } = show({ onUpdateTitle })
  press('周报')
  update({ title: '生成的标题' })
  act(() => screen.getByLabelText('重命名').blur())
  expect(onUpdateTitle).not.toHaveBeenCalled()
})

test('an error can be retried, and stays dismissed until another one comes', () => {
  const { onSend, update } = show({ messages: [question], error: { code: 'ENOTFOUND', message: '' } })
  expect(readScreen(screen.getByRole('alert'))).toEqual(['Agent 运行出错', '网络连接错误', '[重试] [取消]'])
  press('重试')
  expect(onSend).toHaveBeenCalledWith('问题', 'q')
  press('取消')
  update({ title: '别的' })
  expect(screen.queryByRole('alert')).toBeNull()
  update({ error: new Error('timeout') })
  expect(screen.getByRole('alert').textContent).toContain('Agent 运行出错')
  expect(screen.queryByText('填写密钥')).toBeNull()
  update({ error: { code: 'LLM_KEY_REFUSED', message: 'DeepSeek 拒绝了密钥' } })
  expect(button('填写密钥')).toBeTruthy()
})

test('a conversation that cannot be read is not taken for an empty one', () => {
  const onReload = vi.fn()
  const { update } = show({ isUnreadable: true, onReload })
  expect(screen.queryByText('品牌初始化分析')).toBeNull()
  press('重新加载')
  update({ isUnreadable: false, isSwitchingChat: true, isUnresponsive: true })
  press('重试')
  expect(onReload).toHaveBeenCalledTimes(2)
})

test('a scheduled run that waits for the browser can be stopped', async () => {
  fakeMain.handle({
    'cron:getRunPhase': () => ({ phase: 'queuing' }),
    'cron:stopRun': ({ threadId }) => {
      fakeMain.send('cron:runPhaseChanged', { threadId, phase: 'aborted' })
      fakeMain.send('cron:runPhaseChanged', { threadId: 'other', phase: 'queuing' })
      return { success: true, phase: 'queuing' }
    },
  })
  show({ isScheduled: true })
  await screen.findByText('定时任务正在排队')
  expect(readScreen()).toEqual([
    '[周报 disabled]',
    '等待前面的任务完成… [停止任务]',
    '定时任务正在排队',
    '前面的任务完成后，它会自动开始',
    '[引用] [指令] [发送 disabled]',
    '按 Enter 发送，Shift + Enter 换行',
  ])
  fireEvent.click(screen.getByText('停止任务'))
  await screen.findByText('这次定时任务没有执行')
  expect(screen.queryByText('等待前面的任务完成…')).toBeNull()
})

test('a scheduled run that did not complete says why, until the user goes on', async () => {
  const runError = 'AGENT_RUNTIME::AppError::run_timeout::执行超时（30分钟）'
  const { update } = show({ isScheduled: true, runError })
  await screen.findByText(/^它用完了设定的时间/)
  expect(screen.queryByRole('button', { name: '重试' })).toBeNull()
  update({ messages: [question, answer('写到一半')], error: new Error('timeout') })
  press('取消')
  expect(screen.getByRole('status').textContent).toMatch(/没有完成：它用完了设定的时间/)
  const own = { ...question, id: 'next', additional_kwargs: { timestamp: 1 } }
  for (const earlier of [[question, answer('写到一半')], []]) {
    update({ messages: [...earlier, own, answer('好')] })
    expect(screen.queryByRole('status')).toBeNull()
  }
})

test('the line below the composer says when Enter does not send', async () => {
  const { update } = show({ messages: [question], isSending: true, initialMessage: '下一个问题' })
  await screen.findByText('回答结束后才能发送，您的文字会保留')
  update({ isSending: false })
  expect(screen.getByText('按 Enter 发送，Shift + Enter 换行')).toBeTruthy()
})

const steps = [step('1', 'ls', {}), resultOf('1')]
test.each([
  ['a model that says nothing', [question, answer(' ')], '没有得到回答', '重试', ['问题', 'q']],
  ['a failure after a tool call', [question, ...steps, answer('')], '没有得到回答', '重试', ['继续']],
  ['a stop before the answer', [question], '回答已停止', '重新生成', ['问题', 'q']],
  ['a stop within a step', [question, steps[0]], '回答已停止', '重新生成', ['问题', 'q']],
  ['a stop after a step', [question, ...steps], '回答已停止', '重新生成', ['问题']],
  [
    'a stop within the answer',
    [question, { ...answer('写到'), finish_reason: 'stopped' }],
    '回答已停止',
    '重新生成',
    ['问题', 'q'],
  ],
])('%s leaves a notice with a way on that never doubles the question', (_, messages, words, name, sent) => {
  const { onSend, update } = show({ messages, isSending: true })
  expect(screen.queryByText(new RegExp(words))).toBeNull()
  update({ isSending: false, messages: [question, answer('好')] })
  expect(screen.queryByText(new RegExp(words))).toBeNull()
  update({ isSending: false })
  expect(screen.getByText(new RegExp(words))).toBeTruthy()
  press(name)
  expect(onSend.mock.calls.flat()).toEqual(sent)
})

test.each([
  ['问题', ''],
  ['问题和别的', '问题和别的'],
])(
  'a failed question that is asked again does not stay in the composer, only what else is there: %s',
  (draft, left) => {
    const { onSend } = show({ messages: [question], error: new Error('断网'), initialMessage: draft })
    press('重试')
    expect([onSend.mock.calls, screen.getByRole('textbox').textContent]).toEqual([[['问题', 'q']], left])
  },
)

test('a question that lacks a key goes on by itself once there is one', async () => {
  let isAvailable = false
  vi.useFakeTimers({ shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  fakeMain.handle({
    'workflow:syncNow': () => ({ ok: true, synced: 0, skipped: 0 }),
    'platforms:listTrackable': () => [{ ...({ code: 'deepseek' } as AiPlatform), isAvailable }],
  })
  const { onSend } = show({ messages: [question], error: { code: 'LLM_NOT_CONFIGURED', message: '' } })
  expect([screen.queryByRole('alert'), screen.queryByText('重试')]).toEqual([null, null])
  expect(readScreen(screen.getByRole('status'))).toEqual([
    '填写密钥后即可开始',
    '品牌助手需要任意一个 AI 平台的密钥。填好后会自动继续，不用重新提问。',
    '[填写密钥]',
    '还没有密钥？点击左上角的品牌名，可以先用练习品牌「禾烛」免费体验。',
  ])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(onSend).not.toHaveBeenCalled()
  isAvailable = true
  // The user writes elsewhere meanwhile.
  const other = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => other.remove())
  other.focus()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(onSend.mock.calls).toEqual([['问题', 'q']])
  expect(document.activeElement).toBe(other)

  // Seen again later, with the key in place, it waits for the user.
  cleanup()
  const later = show({ messages: [question], error: { code: 'LLM_NOT_CONFIGURED', message: '' } })
  await screen.findByText('已经有密钥了')
  expect(later.onSend).not.toHaveBeenCalled()
  press('继续')
  expect(later.onSend.mock.calls).toEqual([['问题', 'q']])
})

test.each([
  ['length', /长度上限.*「继续」/],
  ['content_filter', /内容审核/],
  ['error', /中途断开/],
  ['stop', undefined],
])('an answer that ended with "%s" says whether it is complete', (finish_reason, words) => {
  show({ messages: [question, { ...answer('半篇文章'), finish_reason }, { ...question, id: 'next' }] })
  const notice = screen.queryByText(/没有写完/)
  if (words) expect(notice?.textContent).toMatch(words)
  else expect(notice).toBeNull()
})

test('only web and knowledge links of an answer lead anywhere, and its HTML stays text', () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  const links =
    '[网页](https://a.cn) [文件](<knowledge/brands/甲/#1 50%.md#L3>) [电话](tel:1) [别处](reports/a.md)'
  const attacks =
    '[脚本](javascript:alert(1)) [磁盘](file:///brands/b/knowledge/a.md) <img src=x onerror=alert(1)>'
  show({ messages: [answer(`${links} ${attacks}`)] })
  expect(screen.getAllByRole('link').map(link => link.textContent)).toEqual(['网页', '电话'])
  expect(document.querySelector('.markdown img')).toBeNull()

  fireEvent.click(screen.getByText('网页'))
  expect(open).toHaveBeenCalledWith('https://a.cn', '_blank', 'noopener,noreferrer')
  press('文件')
  expect(useWorkspaceStore.getState()).toMatchObject({
    knowledgeItemId: 'knowledge/brands/甲/#1 50%.md',
    editorScrollTarget: 'L3',
  })
})

test('a web address in a message of the user ends where the Chinese text goes on', () => {
  const content =
    '官网https://liye.cn/about?a=1是新的，旧的是http://old.cn。见 https://立夜.中国/关于 和 https://b.cn.'
  show({ messages: [{ ...question, content }] })
  expect(screen.getAllByRole('link').map(link => link.textContent)).toEqual([
    'https://liye.cn/about?a=1',
    'http://old.cn',
    'https://立夜.中国/关于',
    'https://b.cn',
  ])
})

test('steps name their skill or file, and a finished one opens a knowledge file', () => {
  const skill = step('1', 'read_file', { file_path: '/skills/brand-profiler/SKILL.md' })
  const steps = [skill, resultOf('1'), step('2', 'read_file', {})]
  // The step's own event can be the first to name the file.
  const started = { id: 'call-2', status: 'running', args: { file_path: '/knowledge/50%25 #1.md' } } as const
  const { update } = show({ messages: steps, toolCalls: [started], isSending: true })
  press('已调用工具 2 次')
  const shown = () => readScreen(document.querySelector('[data-row=activity]')!)
  expect(shown()).toEqual([
    '[已调用工具 2 次 expanded] 加载技能：brand-profiler 已完成 读取文件 50%25 #1.md 执行中',
  ])
  update({ messages: [...steps, resultOf('2')], toolCalls: [{ ...started, status: 'finished' }] })
  expect(shown()).toEqual([
    '[已调用工具 2 次 expanded] 加载技能：brand-profiler 已完成 [查看文件 读取文件 50%25 #1.md 已完成]',
  ])
  press('查看文件')
  expect(useWorkspaceStore.getState().knowledgeItemId).toBe('knowledge/50%25 #1.md')
})

test('each new step of a running answer is counted at once, and open steps show it', () => {
  const [first, second] = [step('1', 'ls', {}), step('2', 'glob', {})]
  const { update } = show({ messages: [question, first], isSending: true })
  press('已调用工具 1 次')
  const steps = () => readScreen(document.querySelector('[data-row=activity]')!)
  expect(steps()).toEqual(['[已调用工具 1 次 expanded] 列出文件 执行中'])
  update({ messages: [question, first, resultOf('1'), second] })
  expect(steps()).toEqual(['[已调用工具 2 次 expanded] 列出文件 已完成 匹配文件 执行中'])
})

test('the cursor returns to the composer after it was locked', async () => {
  const { update } = show({})
  const input = screen.getByRole('textbox')
  act(() => input.focus())
  update({ isCreatingChat: true })
  act(() => input.blur())
  update({ isCreatingChat: false })
  await waitFor(() => expect(document.activeElement?.ariaLabel).toBe('消息输入框'))

  // A user who has gone on to another field stays there.
  update({ isCreatingChat: true })
  const other = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => other.remove())
  act(() => other.focus())
  update({ isCreatingChat: false })
  await act(() => new Promise(resolve => setTimeout(resolve, 50)))
  expect(document.activeElement).toBe(other)

  // The dialog in which the user has answered a question closes while the composer is locked.
  update({ isCreatingChat: true })
  act(() => other.blur())
  update({ isCreatingChat: false })
  await waitFor(() => expect(document.activeElement?.ariaLabel).toBe('消息输入框'))
})

test('only the newest to-do list is open, and the counts of a row never shrink', () => {
  const todos = (id: string, status: string) =>
    step(id, 'write_todos', { todos: [{ content: `事项${id}`, status }] })
  const first = todos('1', 'pending')
  const { update } = show({ messages: [first, todos('2', 'completed')] })
  press('已调用工具 2 次')
  expect(screen.getAllByRole('listitem').map(item => item.textContent)).toEqual(['事项2'])
  press(/^1\/1/)
  expect(screen.queryByRole('listitem')).toBeNull()

  update({ messages: [first] })
  expect(button('已调用工具 2 次')).toBeTruthy()
})

test('a running conversation tells the step of the plan, also while a newer list is being written', () => {
  const todos = [
    { content: '读资料', status: 'completed' },
    { content: '写画像', status: 'in_progress' },
  ]
  const messages = [question, step('1', 'write_todos', { todos }), step('2', 'write_todos', {})]
  const { update } = show({ messages, isSending: true })
  expect(screen.getByText('正在进行第 2/2 步：写画像')).toBeTruthy()
  update({ messages: [...messages, { ...question, id: 'next' }] })
  expect(screen.queryByText(/^正在进行/)).toBeNull()
})

test('thinking is open while it is written, then closed, and each time the user can change that', () => {
  const thinking = { ...answer('好'), additional_kwargs: { reasoning_content: '先想想' } }
  const { update } = show({ messages: [question, thinking], isSending: true })
  const isOpen = () => !!screen.queryByText('先想想') && !screen.getByText('先想想').closest('[hidden]')
  const states = [isOpen()]
  const toggle = () => {
    press('思考')
    states.push(isOpen())
  }
  toggle()
  toggle()
  update({ isSending: false })
  states.push(isOpen())
  toggle()
  expect(states).toEqual([true, false, true, false, true])
})

test('a sub-agent shows its state, and keeps its output when the stream loses it', () => {
  const reported = (entry: Omit<SubagentEntry, 'output'>) => ({
    subagents: new Map([['call-1', { ...entry, output: '写到**一半**' }]]),
  })
  const { update } = show({
    messages: [step('1', 'task', { description: '# 竞品对照 详细' })],
    ...reported({ status: 'running' }),
  })
  press('已调用工具 1 次')
  press(/子代理.*竞品对照/)
  expect(screen.getByLabelText('执行中')).toBeTruthy()
  expect(screen.queryByLabelText('赞')).toBeNull()
  update(reported({ status: 'error', error: '额度用尽' }))
  expect([screen.getByLabelText('出错'), screen.getByText('额度用尽')]).toHaveLength(2)
  update({ subagents: new Map() })
  expect(screen.getByText('一半').tagName).toBe('STRONG')
  expect(screen.getByLabelText('已停止')).toBeTruthy()

  // The arguments of a call that has just begun are still on their way.
  update({ messages: [step('2', 'task', {})], isSending: true })
  press('已调用工具 1 次')
  expect(screen.queryByText(/子代理/)).toBeNull()
})

test('an answer can be rated and asked for again', () => {
  const { onSend } = show({ messages: [question, answer('回答')] })
  for (const name of ['赞', '赞', '赞', '踩']) press(name)
  button('重新生成').focus()
  press('重新生成')
  expect(document.activeElement).toBe(screen.getByRole('textbox'))
  const actions = tracked('message_feedback').map(event => event?.action)
  expect(actions).toEqual(['like', 'cancel_like', 'like', 'cancel_like', 'dislike'])
  expect(localStorage.getItem('message-feedback:a')).toBe('dislike')
  press('踩')
  expect(localStorage.getItem('message-feedback:a')).toBeNull()
  expect(onSend).toHaveBeenCalledWith('问题', undefined)
})

test('a step that was still running when its run was stopped says so', () => {
  const { update } = show({ messages: [question, step('1', 'ls', {})], isSending: true })
  press('已调用工具 1 次')
  expect(screen.getByLabelText('执行中')).toBeTruthy()
  update({ isSending: false })
  expect(screen.getByLabelText('已停止')).toBeTruthy()
})

test('deleting a message first tells what goes with it', () => {
  const onDeleteHumanMessage = vi.fn()
  const messages = [question, step('1', 'ls', {}), resultOf('1'), answer('回答'), { ...question, id: 'next' }]
  show({ messages, onDeleteHumanMessage })
  fireEvent.click(screen.getAllByLabelText('删除')[0])
  expect(readScreen(screen.getByRole('dialog'))).toEqual([
    '删除消息确认',
    '将删除该消息及其对应的所有任务响应消息，并清除 Agent 上下文。此操作不可撤销。',
    '将删除：',
    '用户消息 1 条',
    'AI 消息 2 条',
    '工具消息 1 条',
    '[取消] [确认删除]',
  ])
  press('确认删除')
  expect(onDeleteHumanMessage).toHaveBeenCalledWith('q')
  fireEvent.click(screen.getAllByLabelText('删除')[1])
  const lines = readScreen(screen.getByRole('dialog'))
  expect(lines.slice(lines.indexOf('将删除：') + 1)).toEqual(['用户消息 1 条', '[取消] [确认删除]'])
})

test('an approval sends one decision per action, and shows again when that fails', async () => {
  const respond = vi.fn().mockRejectedValue(new Error('lost'))
  const actions = [
    { name: 'execute', args: { command: 'ls -l' } },
    { name: 'publish', args: { id: 1 } },
  ]
  show({ interrupt: { id: 'i1', value: { actions }, namespace: ['n'] }, stream: { respond } })
  expect(readScreen(screen.getByRole('alert'))).toEqual([
    '需要人工确认',
    '执行命令',
    'ls -l',
    'publish',
    '{ "id": 1 } [批准] [拒绝]',
  ])
  press('批准')
  expect(screen.queryByRole('alert')).toBeNull()
  const decision = { type: 'approve', message: '批准执行' }
  expect(respond).toHaveBeenCalledWith(
    { decisions: [decision, decision] },
    { interruptId: 'i1', namespace: ['n'] },
  )
  await screen.findByText('需要人工确认')
  press('拒绝')
  const refusal = { type: 'reject', message: '用户拒绝执行' }
  expect(respond.mock.lastCall![0]).toEqual({ decisions: [refusal, refusal] })
})

test('a text that is handed back goes in front of the draft and leaves the store', () => {
  useWorkspaceStore.setState({ composerInitialMessage: '<b>原文</b>' })
  const onBeginMessage = vi.fn()
  const { update } = show({ initialMessage: '<b>原文</b>', onBeginMessage })
  update({ initialMessage: '后来的' })
  update({ initialMessage: '原文' })
  expect(onBeginMessage).toHaveBeenCalledTimes(1)
  expect(screen.getByRole('textbox').textContent).toBe('后来的<b>原文</b>')
  expect(useWorkspaceStore.getState().composerInitialMessage).toBeNull()
})

test('the button for commands opens their list, also directly after a word', async () => {
  show({ initialMessage: '请看' })
  press('指令')
  await screen.findByRole('option', { name: '品牌初始化分析' })
  expect(screen.getByRole('textbox').textContent).toBe('请看 /')
})

test('the list of files is used with the keyboard, and each choice becomes a chip', async () => {
  const january = { name: '一月.md', path: 'knowledge/报告/一月.md', kind: 'file' }
  const folder = { name: '报告', path: 'knowledge/报告', kind: 'dir', children: [january] }
  fakeMain.handle({ 'knowledge:getTree': () => [folder] as KnowledgeTreeNode[] })
  const { onSend } = show({})
  const input = screen.getByRole('textbox')
  const key = (...keys: string[]) => keys.forEach(key => fireEvent.keyDown(input, { key }))
  const list = () => screen.queryByRole('listbox')
  press('引用')
  await screen.findByRole('option', { name: /一月/ })
  expect(readScreen(list()!)).toEqual([
    '[Files 只查找文件 selected]',
    '[Folder 只查找文件夹]',
    '[报告]',
    '[一月.md 报告]',
  ])
  key('ArrowUp')
  expect(readScreen(screen.getByRole('option', { selected: true }))).toEqual(['[一月.md 报告 selected]'])
  key('ArrowDown', 'ArrowDown', 'Enter')
  expect(readScreen(list()!)).toEqual(['[报告 selected]'])
  key('Enter')
  expect([list(), input.textContent]).toEqual([null, '报告'])

  press('引用')
  await screen.findByRole('listbox')
  key('Escape')
  expect(list()).toBeNull()
  key('Enter')
  expect(onSend.mock.calls).toEqual([['<attachment path="knowledge/报告">[文件夹: 报告]</attachment>@']])
})

test('the next message can be written during an answer, and is sent only after it', () => {
  const { onSend, update } = show({ initialMessage: '还有呢', messages: [question], isSending: true })
  const input = screen.getByRole('textbox')
  fireEvent.keyDown(input, { key: 'Enter' })
  expect([onSend.mock.calls, input.textContent]).toEqual([[], '还有呢'])
  update({ isSending: false })
  // This Enter takes a suggestion of the input method.
  fireEvent.keyDown(input, { key: 'Enter', isComposing: true })
  expect(onSend).not.toHaveBeenCalled()
  fireEvent.keyDown(input, { key: 'Enter' })
  expect([onSend.mock.calls, input.textContent]).toEqual([[['还有呢']], ''])
})

test('a text that takes the place of the selected one may be as long as the limit', () => {
  show({ initialMessage: '旧'.repeat(4000) })
  const input = screen.getByRole('textbox')
  const paste = (text: string) =>
    fireEvent.paste(input, {
      clipboardData: { getData: (type: string) => (type === 'text/plain' ? text : '') },
    })
  fireEvent.keyDown(input, { key: 'a', ctrlKey: true })
  paste('新\n'.repeat(3000))
  expect(input.textContent).toBe('新'.repeat(3000))
})

test('an Enter key that is held after it has completed a word does not send the message', () => {
  const { onSend } = show({ initialMessage: '请看' })
  const input = screen.getByRole('textbox')
  for (const repeat of [true, false]) {
    expect(onSend).not.toHaveBeenCalled()
    fireEvent.keyDown(input, { key: 'Enter', repeat })
  }
  expect(onSend).toHaveBeenCalledOnce()
})

test('Enter sends a mention that matches nothing', async () => {
  const { onSend } = show({ initialMessage: '请看@查无此文' })
  const input = screen.getByRole('textbox')
  fireEvent.focus(input)
  await screen.findByText('无匹配结果')
  fireEvent.keyDown(input, { key: 'Enter' })
  expect(onSend).toHaveBeenCalledWith('请看@查无此文')
})

test('chips from other screens keep their own content, also when the message comes back, and get a path that the agent can open', async () => {
  const { onSend, update } = show({})
  const insert = useWorkspaceStore.getState().insertChipToComposer!
  useWorkspaceStore.setState({ isRightPanelMaximized: true })
  await act(async () => {
    insert({ name: 'overview.md', path: 'knowledge/profile/overview.md', kind: 'file' })
    insert({
      name: 'a.md#L1',
      path: 'knowledge/%E4%BA%A7%E5%93%81%20C%23/a.md#L1',
      kind: 'text',
      content: '甲 $&',
    })
    insert({ name: 'a.md#L1', path: 'knowledge/y/a.md#L1', kind: 'text', content: '乙' })
  })
  expect(useWorkspaceStore.getState().isRightPanelMaximized).toBe(false)
  expect(screen.getByRole('textbox').textContent).not.toContain('knowledge/')
  press('发送')
  expect(onSend).toHaveBeenCalledWith(
    '<attachment path="knowledge/profile/overview.md">[文件: 品牌概述]</attachment>' +
      '<attachment path="knowledge/产品 C%23/a.md#L1">甲 $&</attachment><attachment path="knowledge/y/a.md#L1">乙</attachment>',
  )
  const [message] = onSend.mock.lastCall!
  update({ initialMessage: message })
  expect(screen.getByRole('textbox').textContent).toBe('M品牌概述.mdMa.md#L1Ma.md#L1')
  press('发送')
  expect(onSend.mock.calls).toEqual([[message], [message]])
  cleanup()
  expect(useWorkspaceStore.getState().insertChipToComposer).toBeNull()
})

test('a picture from the web loads on a click, one of the brand at once', async () => {
  const dataUrl = 'data:image/png;base64,AA=='
  fakeMain.handle({ 'localfiles:readBinary': () => ({ dataUrl, mime: 'image/png' }) })
  const webPicture = 'https://leak.example/p.png?d=secret'
  show({ messages: [question, answer(`![甲](${webPicture}) ![乙](/knowledge/图.png)`)] })
  expect(((await screen.findByAltText('乙')) as HTMLImageElement).src).toBe(dataUrl)
  expect(fakeMain.calls('localfiles:readBinary')).toEqual([{ path: expect.stringContaining(brandId) }])
  expect(document.querySelectorAll('img')).toHaveLength(1)
  press('显示来自 leak.example 的图片')
  expect((screen.getByAltText('甲') as HTMLImageElement).src).toBe(webPicture)
})

test('what the agent did in the name of the user shows at once and leads to its record and task', () => {
  const task = { id: 'task-1', name: '每周发布' }
  const messages: ChatMessage[] = [
    question,
    step('1', 'publish_article', { filePath: '/knowledge/新品.md', platforms: ['a'] }),
    {
      ...resultOf('1'),
      content: `- a: ✅ 成功 — 已发布（发布记录 record-1）
- b: ❌ 失败 — 尚未登录

合计：1/2 个平台发布成功。`,
    },
    step('2', 'create_scheduled_task', { description: '每周发布' }),
    { ...resultOf('2'), content: JSON.stringify({ success: true, task }) },
    answer('好了'),
  ]
  const { update } = show({ messages: messages.slice(0, 3), isSending: true })
  screen.getByText('思考中')
  update({ toolCalls: [{ id: 'another', status: 'running' }] })
  expect(screen.queryByText('思考中')).toBeNull()
  update({ messages, isSending: false })
  for (const shown of ['发布文章', '新品.md', '1/2 个平台成功']) screen.getByText(shown)
  press('查看发布记录')
  expect(useWorkspaceStore.getState()).toMatchObject({
    activeTab: 'preference',
    publishTrackingNav: { highlightRecordId: 'record-1' },
  })
  press('查看任务')
  expect(useWorkspaceStore.getState()).toMatchObject({ activeTab: 'cron', highlightedTaskId: 'task-1' })
})
