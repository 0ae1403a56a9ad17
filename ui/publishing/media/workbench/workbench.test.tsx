// @vitest-environment jsdom
import { act, fireEvent, screen, within } from '@testing-library/react'
import { useState } from 'react'
import { type Action, toast } from 'sonner'
import { beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../../common/app-error'
import type { MediaPlatformItem, MediaPlatformQuery } from '../../../../common/media-delivery'
import type { PublishRecord } from '../../../../common/publish-records'
import {
  after,
  brandId,
  closeDialog,
  elapse,
  eventsNamed,
  fakeMain,
  show,
  shownErrors,
} from '../../../insights/testing'
import { useMediaDeliverySettingsStore } from '../../../settings/media-delivery-settings'
import { findDeadButtons } from '../../../testing-dead-buttons'
import { readScreen } from '../../../testing-screen'
import type { CheckoutPayload } from '../checkout-payload'

const { MediaSelectionWorkbenchModal } = await import('./workbench')

const PLATFORMS = 'media-delivery:get-platforms'
const COUNTS = 'article-publishes:batchGetMediaCounts'

/** Eleven media at 0.10, 0.20 and so on, whose names tell which query they belong to. */
const pageFor = ({ resource_kind, keyword = '', page_num = 1 }: MediaPlatformQuery) => ({
  items: Array.from({ length: 11 }, (_, i) => {
    const code = `${resource_kind}${keyword}-${page_num}-${i}`
    return { code, name: code, resource_kind, price: ((i + 1) / 10).toFixed(2) }
  }),
  total: 60,
  page_num,
  page_size: 20,
})
const recommended = (name: string) => ({
  primaryIndustry: name,
  candidateIndustries: [name],
  allIndustries: [name, '公益'],
})

const onClose = vi.fn()
const onProceed = vi.fn<(payload: CheckoutPayload) => void>()

beforeEach(() => {
  onProceed.mockClear()
  useMediaDeliverySettingsStore.setState({ autoSelectBrandIndustry: false })
  fakeMain.handle({
    'media-delivery:get-recommended-industries': () => ({
      news: recommended('IT科技'),
      self_media: recommended('科技'),
    }),
    'media-delivery:get-recommended-source-platforms': () => ['知乎'],
    'media-delivery:get-pinned-platforms': () => [],
    'article-publishes:checkMediaDuplicate': () => [],
    [PLATFORMS]: pageFor,
    [COUNTS]: () => ({}),
  })
})

/** Stands in for the flow with a checkout that returns at once with `newPrices`. */
function Flow({ newPrices }: { newPrices?: Record<string, string> }) {
  const [priceUpdates, setPriceUpdates] = useState<Record<string, string>>()
  return (
    <MediaSelectionWorkbenchModal
      open
      brandId={brandId}
      docId="doc"
      filePath="a.md"
      articleTitle="台灯"
      articleContent="正文"
      priceUpdates={priceUpdates}
      onClose={onClose}
      onProceedToCheckout={payload => {
        onProceed(payload)
        setPriceUpdates(newPrices)
      }}
    />
  )
}

async function click(element: Element) {
  fireEvent.click(element)
  await elapse()
}
const clickText = (text: string) => click(screen.getByText(text))
const selectNext = () => click(screen.getAllByText('选择')[0])
const firstCard = () => screen.getByLabelText('媒体列表').firstElementChild!
const cart = () => screen.getByLabelText('已选媒体').textContent
const type = (value: string) =>
  fireEvent.change(screen.getByPlaceholderText(/^搜索(新闻|自)媒体/), { target: { value } })

test('quick typing sends one request for the page and one for the counts, and an older reply changes nothing', async () => {
  await show(<Flow />)
  fakeMain.handle({ [PLATFORMS]: query => after(query.keyword === 'abc' ? 5000 : 0, pageFor(query)) })
  for (const text of ['a', 'ab', 'abc']) {
    type(text)
    await elapse(200)
  }
  await elapse(200)
  type('new ')
  await elapse(300)
  await elapse(5000)
  expect(fakeMain.calls(PLATFORMS).map(query => query.keyword)).toEqual([undefined, 'abc', 'new'])
  expect([firstCard().ariaLabel, fakeMain.calls(COUNTS).length]).toEqual(['newsnew-1-0', 2])
  expect(eventsNamed('media_publish_dialog_open')).toMatchObject([{ media_count: 60 }])
})

test('each tab starts with the industry of the brand and keeps its filters and page, and the choice stays', async () => {
  useMediaDeliverySettingsStore.setState({ autoSelectBrandIndustry: true })
  const candidates = (...candidateIndustries: string[]) => ({ ...recommended('科技'), candidateIndustries })
  fakeMain.handle({
    'media-delivery:get-recommended-industries': () => ({
      news: candidates('科技', '公益'),
      self_media: candidates(),
    }),
  })
  await show(<Flow />)
  await selectNext()
  await clickText('3')
  await clickText('优质自媒体')
  await clickText('AI 平台')
  await clickText('豆包')
  await selectNext()
  await clickText('新闻媒体')
  expect(
    fakeMain
      .calls(PLATFORMS)
      .map(query => [query.industry, query.page_num, query.ai_platforms, query.source_platforms].join()),
  ).toEqual(['科技,公益,1,,知乎', '科技,公益,3,,知乎', '科技,1,,知乎', '科技,1,b,知乎', '科技,公益,3,,知乎'])
  expect(cart()).toMatch(/news-1-0.*self_media-1-0/)
})

test('prices add up exactly, an eleventh medium is refused, and leaving asks first', async () => {
  const warn = vi.spyOn(toast, 'warning')
  await show(<Flow />)
  await selectNext()
  fireEvent.click(screen.getByText('已选'), { detail: 2 }) // the second click of a double click
  await selectNext()
  expect(cart()).toContain('合计金额¥0.30')
  for (let i = 0; i < 9; i++) await selectNext()
  expect(warn.mock.calls).toEqual([['单次最多支持选择 10 家媒体，如需投放更多请分批发布', expect.anything()]])
  await closeDialog()
  expect(readScreen(latestDialog())).toEqual([
    '确定退出媒体选品？',
    '当前已选择 10 家媒体（合计 ¥5.50），退出将清空已选列表。是否确认退出？',
    '[继续选品] [放弃已选并退出]',
  ])
})

test.each([
  ['network_error', '获取媒体列表失败'],
  ['rate_limit_exceeded', '请求过于频繁'],
])('a catalogue that fails with %s says %s and can be reloaded', async (code, title) => {
  fakeMain.handle({ [PLATFORMS]: () => Promise.reject(new AppError(code, '')) })
  await show(<Flow />)
  screen.getByText(title)
  expect(screen.queryByText('选择')).toBeNull()
  fakeMain.handle({ [PLATFORMS]: pageFor })
  await clickText('重新加载')
  expect(firstCard().ariaLabel).toBe('news-1-0')
})

test('a search shows placeholders, and one without results says so and can be cleared', async () => {
  fakeMain.handle({
    [PLATFORMS]: query =>
      query.keyword ? after(1000, { ...pageFor(query), items: [], total: 0 }) : pageFor(query),
  })
  await show(<Flow />)
  type('没有')
  await elapse(300)
  const found = () => readScreen().slice(2, -6)
  const bar = '[行业] [AI 平台] [出稿耗时] [重置] [搜索新闻媒体... 没有] [清空搜索]'
  expect(found()).toEqual([`${bar} …`])
  await elapse(1000)
  expect(found()).toEqual([
    bar,
    '未找到符合条件的媒体',
    '尝试更换行业分类或清空搜索关键词查看更多媒体',
    '[清空筛选条件]',
  ])
  await clickText('清空筛选条件')
  expect(firstCard().ariaLabel).toBe('news-1-0')

  type('别的')
  const cross = screen.getByLabelText('清空搜索')
  cross.focus()
  fireEvent.click(cross)
  expect(document.activeElement).toBe(screen.getByPlaceholderText('搜索新闻媒体...'))
})

test('the earlier publications of a medium open from its card, whose count follows them', async () => {
  const record = {
    id: 'r',
    brand_id: brandId,
    source: 'toumei',
    status: 'failed',
    title: '台灯',
    reference_count: 3,
  } as PublishRecord
  let records = [record]
  fakeMain.handle({
    [COUNTS]: () => ({ 'news-1-1': records.length }),
    'article-publishes:listByPublisherAndDoc': () => ({ items: records, total: records.length }),
    'article-publishes:delete': () => void (records = []),
  })
  await show(<Flow />)
  await clickText('已发 1 次')
  expect(readScreen(latestDialog())).toEqual([
    'news-1-1 发布记录',
    '[关闭]',
    '第三方媒体发布 [发布失败] 台灯 -- [更多操作]',
    '发布日期 -- 引用次数 3 最近引用 -',
  ])
  expect(fakeMain.calls('article-publishes:listByPublisherAndDoc')).toEqual([
    { brandId, docId: 'doc', publisher: 'news-1-1', page: 1, pageSize: 100, sortBy: 'reference_count' },
  ])
  fireEvent.keyDown(screen.getByRole('button', { name: '更多操作' }), { key: 'Enter' })
  await elapse()
  await clickText('删除')
  await click(within(latestDialog()).getByText('删除'))
  await closeDialog()
  expect(screen.queryByText(/^已发/)).toBeNull()
})

test('the checkout opens although earlier publications cannot be looked up', async () => {
  fakeMain.handle({
    'article-publishes:checkMediaDuplicate': () => Promise.reject(new AppError('internal', '')),
  })
  await show(<Flow />)
  await selectNext()
  await clickText('确认发布')
  expect(onProceed).toHaveBeenCalledOnce()
})

test('a medium that is pinned moves to the first page, and a notice leads there', async () => {
  const told = (['success', 'info'] as const).map(kind => vi.spyOn(toast, kind).mockClear())
  const pinned: string[] = []
  fakeMain.handle({
    'media-delivery:toggle-pinned-platform': ({ code }) => {
      if (pinned.includes(code)) pinned.pop()
      else pinned.push(code)
      return { pinnedCodes: [...pinned], isPinned: pinned.length > 0 }
    },
  })
  await show(<Flow />)
  await clickText('3')
  const press = (label: string) => click(screen.getAllByLabelText(label)[0])
  await press('置顶该媒体')
  const { action } = told[0].mock.lastCall![1] as unknown as { action: Action }
  await press('取消置顶')
  act(() => action.onClick(new Event('click') as never))
  await elapse()
  await press('置顶该媒体')
  expect(told.flatMap(({ mock }) => mock.calls.map(([message]) => message))).toEqual([
    '已置顶该媒体，已移至列表首页',
    '已置顶该媒体',
    '已取消置顶',
  ])
  expect(firstCard().ariaLabel).toBe('news-1-0')
})

test('a pin that cannot be stored is reported as failed', async () => {
  fakeMain.handle({
    'media-delivery:toggle-pinned-platform': () => Promise.reject(new AppError('internal', '')),
  })
  await show(<Flow />)
  await click(screen.getAllByLabelText('置顶该媒体')[0])
  expect(shownErrors()).toContain('置顶操作失败')
  expect(screen.queryByLabelText('取消置顶')).toBeNull()
})

test('earlier publications are named before the checkout, whose new prices then show', async () => {
  const lastPublishedAt = new Date(2025, 2, 4, 9, 5).toISOString()
  fakeMain.handle({
    'article-publishes:checkMediaDuplicate': ({ mediaItems }) =>
      mediaItems
        .slice(1)
        .map(({ code, name }) => ({ mediaCode: code, mediaName: name, publishCount: 2, lastPublishedAt })),
  })
  await show(<Flow newPrices={{ 'news-1-0': '9.00' }} />)
  for (let i = 0; i < 3; i++) await selectNext()
  await clickText('确认发布')
  expect(readScreen(latestDialog())).toEqual([
    '重复发布提醒',
    '检测到您选择的媒体中，有 2 家媒体此前已发布过本文：',
    'news-1-1 上次: 2025/03/04 09:05（共 2 次）',
    'news-1-2 上次: 2025/03/04 09:05（共 2 次）',
    '重复在相同媒体发布相同文章可能无法获得额外收录效果，且部分媒体可能判定为重复稿件而拒稿。是否确认继续？',
    '[返回调整已选] [确认继续发布]',
  ])
  await closeDialog()
  await clickText('确认发布')
  await clickText('返回调整已选')
  expect(onProceed).not.toHaveBeenCalled()

  await clickText('确认发布')
  await clickText('确认继续发布')
  expect(onProceed.mock.calls).toMatchObject([[{ summary: { total_count: 3, total_amount: '0.60' } }]])
  expect(eventsNamed('media_publish_submit')).toHaveLength(1)
  expect(screen.queryByText('返回调整已选')).toBeNull()
  expect(firstCard().textContent).toContain('¥9.00')
  expect(cart()).toContain('合计金额¥9.50')
})

const latestDialog = () => screen.getAllByRole('dialog').at(-1)!

test.each<[Omit<MediaPlatformItem, 'code' | 'price'>, ...string[]]>([
  [
    {
      name: '家居报',
      resource_kind: 'news',
      is_source_recommended: true,
      news_detail: {
        avg_publish_time_seconds: 7200,
        channel_type: '家居',
        province: '浙江',
        portal_media: true,
        include_condition_code: 1,
        pc_weight: 6,
        weekend_publish: true,
        first_publish: true,
        keep_3_month: true,
        geo_rank: 3,
        geo_rank_platform: 'b,A,x,b',
        entrance_link: 'https://home.example/',
        remark: '不收软文',
      },
    },
    '家居报 AI 高频信源 [已发 2 次] [置顶该媒体] 频道: 家居 区域: 浙江 出稿: 约2小时 权威: 权威门户 AI 引用: 豆包 DeepSeek ¥9.90 [查看媒体完整参数与案例] [选择]',
    '家居报',
    '新闻媒体 [关闭]',
    '发布费用 ¥ 9.90 出稿时效 约2小时',
    '媒体参数与资质指标',
    'GEO 排名优化 支持 支持 AI 引用 豆包 DeepSeek 频道 家居 区域 浙江 出稿 约2小时 权威门户 是 搜索引擎收录 百度包收录 PC / 移动权重 PR 6 / 移动 - 周末出稿 支持 首发保障 支持 存活保证 保证3个月',
    '媒体入口与发布案例',
    '[媒体主页 / 入口]',
    '发布须知与说明：',
    '不收软文',
    '[关闭] [加入已选媒体]',
  ],
  [
    {
      name: '灯光研究所',
      resource_kind: 'self_media',
      is_pinned: true,
      self_media_detail: {
        platform: '知乎',
        industry: '照明',
        fans_num_label: '10万+',
        read_num_label: '1万+',
        account_auth: true,
        authority_media: true,
        can_video: true,
        can_weitoutiao: true,
        weekend_publish: true,
        case_link: 'https://home.example/case',
      },
    },
    '灯光研究所 [取消置顶] 平台: 知乎 行业: 照明 粉丝: 10万+ 出稿: 以媒体实际出稿为准 AI 引用: 暂无平台 ¥9.90 [查看媒体完整参数与案例] [选择]',
    '灯光研究所',
    '自媒体 [关闭]',
    '发布费用 ¥ 9.90 出稿时效 以媒体实际出稿为准',
    '媒体参数与资质指标',
    'GEO 排名优化 不支持 支持 AI 引用 未收录 平台 知乎 行业 照明 粉丝 10万+ 出稿 以媒体实际出稿为准 阅读量级 1万+ 账号认证 已认证官方账号 权威媒体认证 是 周末出稿 支持 视频稿 / 微头条 支持视频 / 支持微头条',
    '媒体入口与发布案例',
    '[参考出稿案例]',
    '[关闭] [加入已选媒体]',
  ],
  [
    { name: '无名报', resource_kind: 'news' },
    '无名报 [置顶该媒体] 频道: - 区域: 全国 出稿: 以媒体实际出稿为准 权威: 常规媒体 AI 引用: 暂无平台 ¥9.90 [查看媒体完整参数与案例] [选择]',
    '无名报',
    '新闻媒体 [关闭]',
    '发布费用 ¥ 9.90 出稿时效 以媒体实际出稿为准',
    '媒体参数与资质指标',
    'GEO 排名优化 不支持 支持 AI 引用 未收录 频道 - 区域 全国 出稿 以媒体实际出稿为准 权威门户 否 搜索引擎收录 不包收录 PC / 移动权重 PR - / 移动 - 周末出稿 不支持 首发保障 否 存活保证 常规存活',
    '[关闭] [加入已选媒体]',
  ],
  [
    { name: '无名号', resource_kind: 'self_media' },
    '无名号 [置顶该媒体] 平台: - 行业: - 粉丝: - 出稿: 以媒体实际出稿为准 AI 引用: 暂无平台 ¥9.90 [查看媒体完整参数与案例] [选择]',
    '无名号',
    '自媒体 [关闭]',
    '发布费用 ¥ 9.90 出稿时效 以媒体实际出稿为准',
    '媒体参数与资质指标',
    'GEO 排名优化 不支持 支持 AI 引用 未收录 平台 - 行业 - 粉丝 - 出稿 以媒体实际出稿为准 阅读量级 - 账号认证 普通自媒体 权威媒体认证 否 周末出稿 不支持 视频稿 / 微头条 不支持视频 / 无微头条',
    '[关闭] [加入已选媒体]',
  ],
])('the card and the details tell what is known of a medium (%#)', async (fields, ...expected) => {
  const medium = { code: 'a', price: '9.90', ...fields }
  fakeMain.handle({
    [PLATFORMS]: () => ({ items: [medium], total: 1, page_num: 1, page_size: 20 }),
    [COUNTS]: () => ({ a: medium.news_detail ? 2 : 0 }),
  })
  await show(<Flow />)
  const card = readScreen(firstCard()).join(' ')
  await click(firstCard())
  expect([card, ...readScreen(latestDialog())]).toEqual(expected)
})

test('every filter narrows the catalogue, shows what is chosen, and can be reset', async () => {
  await show(<Flow />)
  const seen: string[] = []
  async function filter(chip: RegExp, ...choices: string[]) {
    const button = screen.getByRole('button', { name: chip })
    await click(button)
    for (const choice of choices) await click(within(latestDialog()).getByText(choice))
    if (button.ariaExpanded === 'true') {
      seen.push(...readScreen(latestDialog()))
      await click(button)
    }
  }
  await clickText('优质自媒体')
  await clickText('3')
  await filter(/^行业/, '科技', '公益', '科技')
  await filter(/^AI 平台/, 'Kimi', '豆包')
  await filter(/^粉丝/, '500万+', '0 - 1000')
  await filter(/^出稿耗时/, '24小时以上')
  type(' 灯 ')
  await elapse(300)
  const bar = screen.getByRole('button', { name: /^行业/ }).parentElement!
  expect([...seen, ...readScreen(bar)]).toEqual([
    '行业筛选（已选 1 项） [清空] [] 科技 推荐 [checked] 公益',
    'AI 引用平台（已选 2 项） [清空] [] DeepSeek [checked] 豆包 [] 通义千问 [] 腾讯元宝 [checked] Kimi',
    '粉丝量级（已选 2 项） [清空] [checked] 0 - 1000 [] 1001 - 5000 [] 5001 - 1万 [] 1万 - 5万 [] 5万 - 10万 [] 10万 - 100万 [] 100万 - 500万 [checked] 500万+',
    '[行业 1] [AI 平台 2] [粉丝数 2] [24小时以上] [重置] [搜索自媒体名称/平台... 灯 ] [清空搜索]',
  ])
  const unfiltered = { resource_kind: 'self_media', source_platforms: '知乎', page_num: 1, page_size: 20 }
  expect(fakeMain.calls(PLATFORMS).at(-1)).toEqual({
    ...unfiltered,
    industry: '公益',
    ai_platforms: 'f,b',
    fans_num_codes: '10000,1',
    publish_time_tier: 'gt24h',
    keyword: '灯',
  })
  await clickText('重置')
  expect(fakeMain.calls(PLATFORMS).at(-1)).toEqual(unfiltered)
  expect(readScreen(bar)).toEqual(['[行业] [AI 平台] [粉丝数] [出稿耗时] [搜索自媒体名称/平台...]'])
})

test('the cart lists, sums up and removes the chosen media, also while it is collapsed', async () => {
  await show(<Flow />)
  for (let i = 0; i < 3; i++) await selectNext()
  await click(screen.getAllByLabelText('移除')[1])
  expect(readScreen(screen.getByLabelText('已选媒体')).join(' ')).toBe(
    '已选媒体 2/10 [清空] [收起侧边栏] news-1-0 新闻 ¥ 0.10 [移除] news-1-2 新闻 ¥ 0.30 [移除] 出稿周期 以媒体实际出稿为准 合计金额 ¥0.40 [确认发布]',
  )
  await click(screen.getByLabelText('收起侧边栏'))
  expect(readScreen(screen.getByLabelText(/购物车/))).toEqual(['[点击展开已选媒体购物车 2 ¥0.40]'])
  await click(screen.getByLabelText(/购物车/))
  await clickText('清空')
  expect(readScreen(screen.getByLabelText('已选媒体'))).toEqual([
    '已选媒体',
    '0/10 [收起侧边栏]',
    '暂未选择媒体，请在左侧列表中点击选择',
    '出稿周期 以媒体实际出稿为准',
    '合计金额 ¥0.00',
    '[确认发布 disabled]',
  ])
})

test.each([
  ['the workbench with a chosen medium', selectNext],
  ['the details of a medium', () => click(firstCard())],
])('every button of %s does something', async (_, enter) => {
  const items = [{ code: 'a', name: '家居报', resource_kind: 'news' as const, price: '1.00' }]
  fakeMain.handle({
    [PLATFORMS]: () => ({ items, total: 60, page_num: 1, page_size: 20 }),
    [COUNTS]: () => ({ a: 2 }),
  })
  const open = async () => {
    await show(<Flow />)
    await enter()
  }
  expect(await findDeadButtons(open, [vi.spyOn(window, 'open').mockReturnValue(null), onClose])).toEqual([])
})
