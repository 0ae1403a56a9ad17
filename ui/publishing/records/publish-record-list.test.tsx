// @vitest-environment jsdom
import { act, fireEvent, screen } from '@testing-library/react'
import { toast } from 'sonner'
import { beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../common/app-error'
import type {
  PublishRecord,
  PublishStatus,
  PublishStatusChange,
  StoredPublishRecord,
} from '../../../common/publish-records'
import {
  after,
  brandId,
  closeDialog,
  dialog,
  elapse,
  eventsNamed,
  fakeMain,
  numbersOnPage,
  press,
  show,
  shownErrors,
} from '../../insights/testing'
import { findDeadButtons } from '../../testing-dead-buttons'
import { readScreen } from '../../testing-screen'
import { useWorkspaceStore } from '../../workspace-store'

const { PublishRecordList } = await import('./publish-record-list')
const { PublishRecordsDialog } = await import('./publish-records-dialog')

const own = {
  id: 'own',
  brand_id: brandId,
  source: 'manual',
  status: 'published',
  title: '台灯',
  publish_url: 'https://a.cn/1',
  check_count: 0,
  reference_count: 0,
} as PublishRecord
const paid = {
  ...own,
  id: 'paid',
  source: 'toumei',
  status: 'pending',
  publish_url: null,
  order_id: 'order',
} as PublishRecord

const listing = (...items: PublishRecord[]) =>
  fakeMain.handle({ 'article-publishes:listByBrand': () => ({ items, total: 25 }) })
const listings = () => fakeMain.calls('article-publishes:listByBrand')
const type = (name: string | RegExp, value: string) => {
  const field = screen.getByRole('textbox', { name })
  fireEvent.change(field, { target: { value } })
  return field
}
async function openMenu() {
  fireEvent.keyDown(screen.getByRole('button', { name: '更多操作' }), { key: 'Enter' })
  await elapse()
}
const refuse = () => {
  throw new AppError('internal', 'Internal error')
}

beforeEach(() => {
  Element.prototype.scrollIntoView = vi.fn()
  vi.spyOn(window, 'open').mockReset().mockReturnValue(null)
  fakeMain.handle({
    'article-publishes:create': () => ({}) as StoredPublishRecord,
    'article-publishes:update': () => ({}) as StoredPublishRecord,
    'media-delivery:sync-orders': () => ({ ordersChecked: 1, itemsUpdated: 0, statusChanges: [] }),
  })
})

test('the search waits for the typing to end, returns to page 1 and drops late replies', async () => {
  fakeMain.handle({
    'article-publishes:listByBrand': ({ searchKeyword = '全部' }) =>
      after(searchKeyword === 'abc' ? 1000 : 0, { items: [{ ...own, title: searchKeyword }], total: 25 }),
  })
  await show(<PublishRecordList brandId={brandId} showSearch questionType={-1} platformCode="all" />)
  await press('button', '2')
  for (const text of ['a', 'ab', ' abc ']) {
    type(/搜索/, text)
    await elapse(200)
  }
  await elapse(100)
  fireEvent.keyDown(type(/搜索/, '最新'), { key: 'Enter' })
  await elapse(2000)
  const base = { brandId, pageSize: 10, sortBy: 'reference_count', source: 'all' }
  expect(listings()).toEqual([
    { ...base, page: 1 },
    { ...base, page: 2 },
    { ...base, page: 1, searchKeyword: 'abc' },
    { ...base, page: 1, searchKeyword: '最新' },
  ])
  expect(screen.getAllByRole('link')[0].textContent).toBe('最新')
})

test('a link is added on Enter or on leaving the field, but not when cancelled, and a failure keeps the text', async () => {
  listing()
  const onRecordChange = vi.fn()
  await show(<PublishRecordList brandId={brandId} showAddEntry={false} onRecordChange={onRecordChange} />)
  expect(readScreen().slice(1, 3)).toEqual(['[添加]', '暂无发布内容'])
  await press('button', '添加')
  expect(readScreen().slice(1, 3)).toEqual([
    '[取消] [文章链接 https://example.com/article] [关闭]',
    '粘贴已发布文章的链接，按 Enter 添加',
  ])
  type('文章链接', 'a.cn/cancelled')
  act(() => screen.getByRole('button', { name: '取消' }).focus())
  await press('button', '取消')
  await press('button', '添加')
  fireEvent.keyDown(type('文章链接', 'a.cn/cancelled'), { key: 'Escape' })
  expect(screen.queryByRole('textbox')).toBeNull()

  await press('button', '添加')
  fireEvent.keyDown(type('文章链接', '不是链接'), { key: 'Enter' })
  expect(screen.getByRole('alert').textContent).toContain('请检查链接格式')
  fakeMain.handle({ 'article-publishes:create': refuse })
  fireEvent.keyDown(type('文章链接', 'a.cn/1'), { key: 'Enter' })
  await elapse()
  expect(screen.getByRole('alert')).toBeTruthy()

  fakeMain.handle({ 'article-publishes:create': () => ({}) as StoredPublishRecord })
  listing(own)
  act(() => screen.getByDisplayValue('https://a.cn/1').blur())
  await elapse()
  expect(fakeMain.calls('article-publishes:create')).toEqual(
    Array(2).fill({ brandId, publishUrl: 'https://a.cn/1' }),
  )
  expect(screen.queryByRole('textbox')).toBeNull()
  expect(screen.getByRole('link', { name: '台灯' })).toBeTruthy()
  expect(onRecordChange).toHaveBeenCalledOnce()
})

test('an unconfirmed article opens at its preview, and can be set, corrected and deleted by hand', async () => {
  const record = {
    ...own,
    status: 'pending_review',
    check_count: 576,
    preview_url: 'https://a.cn/preview',
  } as const
  fakeMain.handle({
    'article-publishes:listByPublisherAndDoc': () => ({ items: [record], total: 1 }),
    'article-publishes:delete': refuse,
    'browser:openWindow': refuse,
  })
  await show(
    <PublishRecordsDialog
      open
      onOpenChange={() => {}}
      brandId={brandId}
      publisher="zhihu"
      docId="doc"
      platformName="知乎"
    />,
  )
  await press('link', '台灯')
  expect(fakeMain.calls('browser:openWindow')).toEqual([{ url: record.preview_url }])
  expect(window.open).toHaveBeenCalledWith(record.preview_url, expect.anything(), expect.anything())

  await press('button', '未确认')
  expect(screen.queryByText('标记为审核中')).toBeNull()
  fakeMain.handle({ 'article-publishes:update': refuse })
  await press('button', '标记为已拒绝')
  expect(shownErrors()).toEqual(['操作失败，请稍后重试', '状态更新失败，请稍后重试'])
  fakeMain.handle({ 'article-publishes:update': () => ({}) as StoredPublishRecord })
  await press('button', '未确认')
  await press('button', '标记为已拒绝')
  await openMenu()
  await press('menuitem', '编辑')
  type('URL', '')
  await press('button', '保存')
  type('URL', 'a.cn/2')
  await press('button', '保存')
  expect(fakeMain.calls('article-publishes:update')).toEqual([
    { id: 'own', status: 'rejected' },
    { id: 'own', status: 'rejected' },
    { id: 'own', status: 'published', publishUrl: 'https://a.cn/2' },
  ])

  await openMenu()
  await press('menuitem', '删除')
  await press('button', '删除')
  expect(screen.getByRole('alert').textContent).toBe('删除发布链接失败，请稍后重试')
  fakeMain.handle({ 'article-publishes:delete': () => {} })
  await press('button', '删除')
  expect(eventsNamed('workspace_knowledge_editor_publish').map(event => event?.action)).toEqual(
    ['click', 'edit', 'delete'].map(action => `publish_records_${action}`),
  )
})

test('the deletion of the last record on a page leads to the page before', async () => {
  let total = 11
  fakeMain.handle({
    'article-publishes:listByBrand': page => ({
      items: numbersOnPage(total, { ...page, pageNo: page.page }).map(number => ({
        ...own,
        id: String(number),
        title: `文章${number}`,
      })),
      total,
    }),
    'article-publishes:delete': () => void total--,
  })
  await show(<PublishRecordList brandId={brandId} />)
  await press('button', '2')
  await openMenu()
  await press('menuitem', '删除')
  await press('button', '删除')
  expect(screen.getAllByRole('link')[0].textContent).toBe('文章1')
})

test('a paid placement cannot be deleted while it is pending, and follows the changes of its own brand', async () => {
  listing(paid)
  await show(<PublishRecordList brandId={brandId} />)
  await openMenu()
  expect(screen.getAllByRole('menuitem').map(item => [item.textContent, item.ariaDisabled])).toEqual([
    ['查看订单', null],
    ['删除', 'true'],
  ])
  await press('menuitem', '查看订单')
  expect(vi.mocked(window.open).mock.lastCall?.[0]).toMatch(/media-delivery\/order$/)
  expect(fakeMain.calls('media-delivery:sync-orders')).toEqual([{ brandId, orderId: 'order' }])

  await press('button', '待处理')
  const unreachable = () => ({ ordersChecked: 0, itemsUpdated: 0, statusChanges: [] })
  for (const sync of [refuse, unreachable]) {
    fakeMain.handle({ 'media-delivery:sync-orders': sync })
    await press('button', '刷新状态')
  }
  expect(shownErrors()).toEqual(['刷新失败，请稍后重试', '刷新失败，请稍后重试'])
  const succeeded = vi.spyOn(toast, 'success')
  fakeMain.handle({
    'media-delivery:sync-orders': () => ({ ordersChecked: 1, itemsUpdated: 0, statusChanges: [] }),
  })
  await press('button', '刷新状态')
  expect(succeeded.mock.calls).toEqual([['状态已刷新']])
  await closeDialog()

  listing({ ...paid, status: 'failed', failure_message: '内容不符' })
  const before = listings().length
  for (const id of ['other', brandId, brandId]) {
    act(() => fakeMain.send('media-delivery:status-changed', [{ brandId: id } as PublishStatusChange]))
    await elapse()
  }
  expect(listings()).toHaveLength(before + 2)
  expect(eventsNamed('media_publish_fulfillment_failed')).toMatchObject([{ error_message: '内容不符' }])
})

test('an open list reloads when its brand gets a record or a citation, and stays on show meanwhile', async () => {
  listing(own)
  await show(<PublishRecordList brandId={brandId} />)
  fakeMain.handle({
    'article-publishes:listByBrand': () => after(1000, { items: [{ ...own, title: '新标题' }], total: 1 }),
  })
  for (const id of ['other', brandId]) {
    act(() => fakeMain.send('article-publishes:changed', { brandId: id }))
    await elapse()
  }
  expect(listings()).toHaveLength(2)
  screen.getByRole('link', { name: '台灯' })
  expect(document.querySelector('[aria-busy=true]')).toBeNull()
  await elapse(1000)
  screen.getByRole('link', { name: '新标题' })
})

test('a change during the first load is shown, too', async () => {
  let title = '旧标题'
  fakeMain.handle({
    'article-publishes:listByBrand': () => after(1000, { items: [{ ...own, title }], total: 1 }),
  })
  await show(<PublishRecordList brandId={brandId} />)
  title = '新标题'
  act(() => fakeMain.send('article-publishes:changed', { brandId }))
  await elapse(1000)
  await elapse(1000)
  screen.getByRole('link', { name: '新标题' })
})

test('the list shows each article with its link, status, medium and citations, and offers what fits it', async () => {
  const cited = { reference_count: 1234, last_referenced_at: '2025-03-04T12:00:00' }
  listing(
    { ...own, media_name: '知乎', publish_date: '2025-03-01T12:00:00', ...cited },
    {
      ...own,
      id: 'b',
      title: '',
      publish_url: `https://a.cn/${'长'.repeat(60)}`,
      content_channel_name: 'A.cn',
    },
    { ...own, id: 'c', status: 'pending_review', preview_url: 'https://a.cn/preview' },
    { ...paid, title: '', media_name: '晨读' },
  )
  await show(<PublishRecordList brandId={brandId} showSearch showSourceFilter />)
  const longUrl = `https://a.cn/${'长'.repeat(60)}`
  expect(readScreen().map(line => line.replace(/ \d\d:\d\d:\d\d/g, ''))).toEqual([
    '发布内容追踪',
    '[搜索文章标题 / 订单号] [全部来源] [排序 按引用次数] [添加]',
    '自有账号发布 [已发布] [台灯 https://a.cn/1] 知乎 [更多操作] [https://a.cn/1]',
    '发布日期 2025-03-01 引用次数 1,234 最近引用 2025-03-04',
    `自有账号发布 [已发布] [${longUrl.slice(0, 60)}... ${longUrl}] A.cn [更多操作]`,
    '发布日期 -- 引用次数 0 最近引用 -',
    '自有账号发布 [审核中] [台灯 https://a.cn/preview] -- [更多操作] [https://a.cn/preview]',
    '发布日期 -- 引用次数 0 最近引用 -',
    '第三方媒体发布 [待处理] 晨读 晨读 [更多操作]',
    '发布日期 -- 引用次数 0 最近引用 -',
    '共 25 条 [上一页 disabled] [1 current] [2] [3] [下一页]',
  ])

  await press('button', '3')
  for (const [name, option] of [
    ['来源', '第三方媒体发布'],
    ['排序', '按最近引用'],
  ]) {
    fireEvent.keyDown(screen.getByRole('combobox', { name }), { key: 'Enter' })
    await press('option', option)
  }
  expect(listings().map(({ page, source, sortBy }) => `${page} ${source} ${sortBy}`)).toEqual([
    '1 all reference_count',
    '3 all reference_count',
    '1 toumei reference_count',
    '1 toumei last_referenced_at',
  ])
})

const byHand = (...options: string[]) => [
  '人工修改状态',
  options.map(option => `[标记为${option}]`).join(' '),
]
test.each<[Partial<PublishRecord>, string, ...string[]]>([
  [{ status: 'processing' }, '发布中', '媒体出稿处理中，以媒体实际出稿时间为准', '[刷新状态]'],
  [
    { status: 'processing', expected_publish_at: '2001-01-01T12:00:00' },
    '发布中',
    '已超出预计最晚出稿时间（2001-01-01 12:00:00），媒体仍在处理中',
    '[刷新状态]',
  ],
  [
    { status: 'processing', expected_publish_at: '2999-01-01T12:00:00' },
    '发布中',
    '预计 2999-01-01 12:00:00 前出稿',
    '[刷新状态]',
  ],
  [{ status: 'published' }, '已发布', '文章已通过审核并正式发布', '[刷新状态]'],
  [{ status: 'published', publish_url: 'https://a.cn' }, '已发布', '文章已通过审核并正式发布'],
  [{ status: 'failed' }, '发布失败', '失败原因', '媒体渠道已退稿，已触发系统自动原路退款'],
  [{ ...own, status: 'published' }, '已发布', '文章已通过审核并正式发布', ...byHand('审核中', '已拒绝')],
  [{ ...own, status: 'rejected' }, '已拒绝', '文章被平台拒绝发布', ...byHand('审核中', '已发布')],
  [
    { ...own, status: 'pending_review' },
    '审核中',
    '文章已提交，等待平台审核通过',
    ...byHand('已发布', '已拒绝'),
  ],
  [
    { ...own, status: 'pending_review', check_count: 1000 },
    '未确认',
    '系统已多次检测但未确认发布结果，请人工核实',
    ...byHand('已发布', '已拒绝'),
  ],
  [
    { ...own, status: 'of a later version' as PublishStatus },
    '未确认',
    '系统已多次检测但未确认发布结果，请人工核实',
    ...byHand('审核中', '已发布', '已拒绝'),
  ],
])('hovering over the status of a record with %j explains it', async (fields, badge, ...explanation) => {
  listing({ ...paid, ...fields })
  await show(<PublishRecordList brandId={brandId} />)
  fireEvent.pointerEnter(screen.getByRole('button', { name: badge }))
  await elapse(150)
  expect(readScreen(dialog())).toEqual([`${badge} --`, ...explanation])
})

test('a navigation request searches for the article and outlines its record for two seconds', async () => {
  listing(own, paid)
  const navigation = { searchKeyword: ' 台灯 ', highlightRecordId: 'paid', source: 'toumei' }
  useWorkspaceStore.setState({ publishTrackingNav: navigation })
  await show(<PublishRecordList brandId={brandId} navigationPayload={navigation} />)
  expect(listings()).toMatchObject([{ searchKeyword: '台灯', source: 'toumei' }])
  expect(useWorkspaceStore.getState().publishTrackingNav).toBeNull()
  const outlined = () => document.querySelector<HTMLElement>('[data-highlighted]')?.dataset.recordId
  await elapse(1900)
  expect(outlined()).toBe('paid')
  await elapse(100)
  expect(outlined()).toBeUndefined()
})

test('a navigation request without a record scrolls to the list once', async () => {
  listing(own)
  const navigation = { searchKeyword: '台灯', source: 'all' }
  await show(<PublishRecordList brandId={brandId} navigationPayload={navigation} />)
  act(() => fakeMain.send('article-publishes:changed', { brandId }))
  await elapse()
  expect(listings()).toHaveLength(2)
  expect(Element.prototype.scrollIntoView).toHaveBeenCalledExactlyOnceWith({ block: 'start' })
})

test('every button of the list does something', async () => {
  listing(own, paid)
  const open = () => show(<PublishRecordList brandId={brandId} showSearch showSourceFilter />)
  expect(await findDeadButtons(open)).toEqual([])
})
