// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DiskSpaceStatus, UpdateStatus } from '../../common/ipc/requests-system'
import type { PublishStatusChange } from '../../common/publish-records'
import type { Brand } from '../../common/schemas/brands'
import { fakeMain } from '../testing-bridge'

const toast = vi.hoisted(() => ({ info: vi.fn(), success: vi.fn(), warning: vi.fn(), error: vi.fn() }))
vi.mock('sonner', () => ({ toast }))

const { renderHook } = await import('@testing-library/react')
const { watchDiskSpace } = await import('./disk-space-notices')
const { useMediaDeliveryNotification } = await import('./media-delivery-notices')
const { useWorkspaceStore } = await import('../workspace-store')

beforeEach(() => {
  vi.useFakeTimers()
  vi.resetModules()
  vi.clearAllMocks()
})
afterEach(() => vi.useRealTimers())

test('low disk space is shown immediately and on each alert, always in the same toast', async () => {
  const warning = {
    level: 'WARNING',
    titleKey: 'diskSpace.dataWarningTitle',
    messageKey: 'diskSpace.dataMessage',
  } as DiskSpaceStatus
  fakeMain.handle({
    'system:getDiskSpaceStatus': () => [
      { ...warning, freeMB: 900 },
      { ...warning, level: 'SAFE' },
    ],
  })
  const stop = watchDiskSpace()!
  await vi.advanceTimersByTimeAsync(0)
  fakeMain.send('system:disk-space-alert', { ...warning, freeMB: 899 })
  fakeMain.send('system:disk-space-alert', {
    ...warning,
    level: 'CRITICAL',
    titleKey: 'diskSpace.dataCriticalTitle',
    freeMB: 400,
  })
  expect(toast.warning.mock.calls.map(([title, { id, duration }]) => [title, id, duration])).toEqual(
    Array(2).fill(['软件数据空间不足', warning.titleKey, 5000]),
  )
  expect(toast.warning.mock.calls[0][1].description).toContain('900MB')
  expect(toast.error).toHaveBeenCalledWith(
    '软件数据空间严重不足',
    expect.objectContaining({ duration: 10_000 }),
  )
  stop()
})

/** Starts the watcher as on a freshly loaded page. */
async function startWatching(status: UpdateStatus['status']) {
  fakeMain.handle({ 'updates:getStatus': () => ({ status }), 'updates:check': () => ({ available: false }) })
  const { watchUpdates } = await import('./update-checks')
  const { useUpdateStore } = await import('./update-store')
  const stop = watchUpdates()!
  await vi.advanceTimersByTimeAsync(0)
  const checks = () => fakeMain.calls('updates:check').length
  const comeBackAfter = (minutes: number) => {
    vi.advanceTimersByTime(minutes * 60_000)
    window.dispatchEvent(new Event('focus'))
    return checks()
  }
  return { stop, checks, comeBackAfter, store: useUpdateStore.getState }
}

test('updates are checked at start-up, and at most hourly when the window regains focus', async () => {
  const { stop, checks, comeBackAfter } = await startWatching('idle')
  expect(checks()).toBe(1)
  expect([comeBackAfter(59), comeBackAfter(2), comeBackAfter(1)]).toEqual([1, 2, 2])
  // The computer's clock was a day fast and is corrected.
  vi.setSystemTime(Date.now() - 86_400_000)
  expect([comeBackAfter(1), comeBackAfter(1)]).toEqual([3, 3])
  stop()
  expect(comeBackAfter(120)).toBe(3)
})

test('an update in progress is left alone; after it fails, the next focus checks again', async () => {
  const { stop, comeBackAfter } = await startWatching('downloading')
  expect(comeBackAfter(0)).toBe(0)
  fakeMain.send('updates:status', { status: 'error', error: '连接中断' })
  expect(comeBackAfter(1)).toBe(1)
  stop()
})

test('a failed check shows only when no other follows within 800 ms', async () => {
  const { stop, store } = await startWatching('idle')
  fakeMain.send('updates:status', { status: 'error', error: '第一次' })
  await vi.advanceTimersByTimeAsync(300)
  fakeMain.send('updates:status', { status: 'checking' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(store().status).toBe('checking')
  fakeMain.send('updates:status', { status: 'error', error: '第二次' })
  await vi.advanceTimersByTimeAsync(799)
  expect(store().status).toBe('checking')
  await vi.advanceTimersByTimeAsync(1)
  expect(store()).toMatchObject({ status: 'error', error: '第二次' })
  fakeMain.send('updates:status', { status: 'error', error: '第三次' })
  await store().syncStatus()
  await vi.advanceTimersByTimeAsync(2000)
  expect(store()).toMatchObject({ status: 'idle', error: undefined })
  stop()
})

test('a publication of the open brand links to its record; one of another brand is only announced', () => {
  renderHook(useMediaDeliveryNotification)
  useWorkspaceStore.getState().setCurrentBrand({ id: 'b1' } as Brand)
  const change = {
    id: 'r1',
    brandId: 'b1',
    articleTitle: '台灯怎么选',
    mediaName: '晨读',
  } as PublishStatusChange
  fakeMain.send('media-delivery:status-changed', [
    { ...change, newStatus: 'pending' },
    { ...change, newStatus: 'processing' },
    { ...change, newStatus: 'published' },
    { ...change, newStatus: 'published', brandId: 'b2' },
    { ...change, newStatus: 'failed' },
  ])
  expect(toast.success.mock.calls[1]).toEqual([
    '【晨读】发布成功',
    { description: '《台灯怎么选》已成功出稿', action: undefined },
  ])
  const action = (label: string) => ({ label, onClick: expect.any(Function) })
  expect(toast.success.mock.calls[0]).toEqual([
    '【晨读】发布成功',
    { description: '已出稿，点击前往信源页面查看正式链接', action: action('查看文章') },
  ])
  expect(toast.error.mock.calls).toEqual([
    [
      '【晨读】发布失败',
      { description: '原因：媒体已退稿（款项将自动原路退回）', action: action('查看详情') },
    ],
  ])
  expect(toast.info.mock.calls).toEqual([['【晨读】已开始出稿处理', { description: '《台灯怎么选》' }]])
  fakeMain.send('media-delivery:paid-order-found', { articleTitle: '台灯怎么选', mediaCount: 2 })
  expect(toast.success.mock.lastCall).toEqual([
    '《台灯怎么选》的订单已付款',
    expect.objectContaining({ description: '已提交给 2 家媒体，请勿重复支付' }),
  ])

  const closed = vi.fn()
  window.addEventListener('close-publish-flow', closed)
  toast.success.mock.calls[0][1].action.onClick()
  expect(closed).toHaveBeenCalled()
  expect(useWorkspaceStore.getState()).toMatchObject({
    activeTab: 'preference',
    publishTrackingNav: { searchKeyword: '台灯怎么选', highlightRecordId: 'r1', source: 'all' },
  })
})
