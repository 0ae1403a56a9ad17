// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import type { UpdateStatus } from '../../common/ipc/requests-system'
import { fakeMain } from '../testing-bridge'
import { readScreen, renderScreen } from '../testing-screen'
import type { SettingsSection } from './settings-dialog'

const logout = vi.fn<() => Promise<void>>()
vi.mock('../sign-in/auth-provider', () => ({
  useAuth: () => ({ user: { id: 'a', phone: '13800138000' }, logout }),
}))
const system = Object.assign(new EventTarget(), { matches: false })
vi.stubGlobal('matchMedia', () => system)

const { SettingsDialog } = await import('./settings-dialog')
const { ThemeProvider, ToasterWithTheme, applyStoredTheme } = await import('../app/theme')
const { useUpdateStore } = await import('../app/update-store')

const onClose = vi.fn()
const open = vi.spyOn(window, 'open').mockReturnValue(null)
beforeEach(() => {
  vi.clearAllMocks()
  system.matches = false
  localStorage.clear()
  fakeMain.handle({ 'powersave:getEnabled': () => ({ enabled: false }) })
})
afterEach(cleanup)

const show = (section: SettingsSection) =>
  renderScreen(
    <ThemeProvider>
      <SettingsDialog initialMenu={section} onClose={onClose} />
      <ToasterWithTheme />
    </ThemeProvider>,
  )
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))

test('the general settings act at once and are kept', async () => {
  fakeMain.handle({
    'workflow:syncNow': () => ({ ok: true, synced: 2, skipped: 5 }),
    'powersave:setEnabled': ({ enabled }) => ({ enabled }),
  })
  show('general')
  expect(readScreen()).toEqual([
    '[通用设置 current] [关于] [退出登录]',
    '通用设置',
    '[关闭]',
    '账户',
    '138****8000',
    '活跃',
    'AI 平台密钥',
    '填入一个平台的密钥，即可向它提问，并启用 Agent 和回答分析',
    '[管理密钥]',
    '同步搜索脚本',
    '从服务端拉取最新 AI 搜索脚本，离线时仍可用上次同步版本',
    '[同步搜索脚本]',
    '媒体选品与发布',
    '进入选品时自动勾选品牌行业',
    '开启后，进入媒体选品工作台将根据当前品牌的行业配置自动勾选推荐行业；关闭后默认展示全部媒体。',
    '[进入选品时自动勾选品牌行业]',
    '外观',
    '[浅色模式 checked] [深色模式] [跟随系统]',
    '系统',
    '保持系统唤醒',
    '开启后，应用运行期间电脑将保持唤醒状态，避免长耗时任务被中断',
    '[保持系统唤醒 disabled] [退出登录]',
  ])
  press('管理密钥')
  expect(open.mock.calls).toEqual([['http://service.example/dashboard', '_blank', 'noopener,noreferrer']])
  press('同步搜索脚本')
  await screen.findByText('同步完成（更新 2，跳过 5）')

  const states = () =>
    screen.getAllByRole('switch').map(({ ariaLabel, ariaChecked }) => [ariaLabel, ariaChecked])
  for (const control of screen.getAllByRole('switch')) fireEvent.click(control)
  await waitFor(() =>
    expect(states()).toEqual([
      ['进入选品时自动勾选品牌行业', 'true'],
      ['保持系统唤醒', 'true'],
    ]),
  )
  expect(localStorage.getItem('velmora_auto_select_brand_industry')).toBe('true')

  const shownAs = () => document.documentElement.className
  expect(screen.getByRole('radio', { checked: true }).textContent).toBe('浅色模式')
  fireEvent.click(screen.getByRole('radio', { name: '深色模式' }))
  expect(shownAs()).toBe('dark')
  fireEvent.click(screen.getByRole('radio', { name: '跟随系统' }))
  expect(shownAs()).toBe('light')
  system.matches = true
  act(() => void system.dispatchEvent(new Event('change')))
  expect(shownAs()).toBe('dark')
  fireEvent.click(screen.getByRole('radio', { name: '浅色模式' }))
  fireEvent.click(screen.getByRole('radio', { name: '跟随系统' }))
  cleanup()
  document.documentElement.className = ''
  applyStoredTheme()
  expect(shownAs()).toBe('dark')
})

test('with full local storage, the look changes all the same', () => {
  const store = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('Setting the value exceeded the quota', 'QuotaExceededError')
  })
  show('general')
  fireEvent.click(screen.getByRole('radio', { name: '深色模式' }))
  expect([document.documentElement.className, store.mock.calls.length > 0]).toEqual(['dark', true])
  store.mockRestore()
})

const newVersion = { version: '1.9.0' }
test.each<[UpdateStatus, string]>([
  [{ status: 'idle' }, '已是最新版本'],
  [{ status: 'checking' }, '检查中...'],
  [{ status: 'available', ...newVersion }, '发现新版本 1.9.0'],
  [{ status: 'downloading', ...newVersion, percent: 42 }, '42%'],
  [{ status: 'downloaded', ...newVersion }, '重启完成更新'],
  [{ status: 'error', error: '连接中断' }, '检查更新失败'],
])('with the updater at %j, the page about the application says "%s"', (status, text) => {
  useUpdateStore.setState(status)
  show('about')
  expect(screen.getByText('更新').textContent).toBe(`更新${text}`)
})

test('the page about the application checks for updates and links to the web site', async () => {
  useUpdateStore.setState({ status: 'idle' })
  const unpacking = Promise.withResolvers<void>()
  fakeMain.handle({
    'updates:check': () => ({ available: true, version: '1.9.0' }),
    'updates:getStatus': () => ({ status: 'downloaded', version: '1.9.0' }),
    'updates:restartAndInstall': () => unpacking.promise,
  })
  show('about')
  expect(screen.getByText('版本').textContent).toBe('版本1.8.0')
  expect(screen.getAllByRole<HTMLAnchorElement>('link').map(link => [link.textContent, link.href])).toEqual([
    ['访问官网 (service.example)', 'http://service.example/'],
    ['隐私政策', 'http://service.example/privacy'],
    ['服务条款', 'http://service.example/terms'],
    ['反馈与支持', 'http://service.example/contact/support'],
  ])
  press('已是最新版本')
  screen.getByText('检查中...')
  await screen.findByText('发现新版本 1.9.0，正在后台下载...')
  fireEvent.click(await screen.findByText('重启完成更新'))
  const installButton = await screen.findByRole('button', { name: '重启完成更新', busy: true })
  unpacking.resolve()
  await waitFor(() => expect(installButton.ariaBusy).toBeNull())
  expect(fakeMain.calls('updates:restartAndInstall')).toHaveLength(1)

  useUpdateStore.setState({ status: 'idle' })
  fakeMain.handle({ 'updates:check': () => Promise.reject(new AppError('internal', 'offline')) })
  fireEvent.click(await screen.findByText('已是最新版本'))
  screen.getByText('检查中...')
  await screen.findByText('已是最新版本')
  await waitFor(() => expect(screen.queryByText('正在检查更新...')).toBeNull())
})

test('the menu switches between the sections, and signing out closes the dialog even without the service', async () => {
  logout.mockRejectedValue(new Error('offline'))
  show('about')
  expect(screen.getByRole('heading', { level: 2 }).textContent).toBe('关于')
  press('通用设置')
  expect(screen.getByRole('heading', { level: 2 }).textContent).toBe('通用设置')
  expect(onClose).not.toHaveBeenCalled()
  fireEvent.click(screen.getAllByRole('button', { name: '退出登录' })[0])
  await act(async () => {})
  expect([logout.mock.calls.length, onClose.mock.calls.length]).toEqual([1, 1])
})
