// @vitest-environment jsdom
import { screen } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../common/app-error'
import { renderScreen } from '../../testing-screen'
import {
  after,
  brandId,
  changeFilter,
  closeDialog,
  dialog,
  elapse,
  eventsNamed,
  fakeMain,
  itemsOf,
  lastingFor,
  lastRequests,
  numbersOnPage,
  press,
  readScreen,
  section,
  show,
  waiting,
} from '../testing'

const { PreferenceInsight } = await import('./preference-insight')

const websites = ({ pageNo, pageSize }: { pageNo: number; pageSize: number }) => ({
  items: numbersOnPage(35, { pageNo, pageSize }).map(number => ({
    channel_id: `${number}`,
    channel_name: `站点${number}`,
    reference_count: 1200,
    citation_count: 3,
  })),
  page_info: { total: 35, pageNo, pageSize },
})

beforeEach(() =>
  fakeMain.handle({
    'article-publishes:listByBrand': () => ({ items: [], total: 0 }),
    'article-publishes:checkPendingReview': () => ({
      checked: 0,
      updated: 0,
      errors: 0,
      skipped: 0,
      retired: 0,
    }),
    'preference-indices:overview': () => ({
      conversation_total_count: 40,
      content_channel_id_count: 35,
      ref_article_count: 1200,
      max_ref_article_count: 9,
      ref_website_count: 0,
    }),
    'preference-indices:sourceDistribution': () => ({ items: [{ keyword: '知乎', weight: 62.5 }] }),
    'preference-indices:websiteRank': websites,
    'preference-indices:websiteDetail': ({ pageNo, pageSize }) =>
      after(pageNo === 2 ? 2000 : 0, {
        website_name: '',
        items: numbersOnPage(25, { pageNo, pageSize }).map(number => ({
          article_title: `文章${number}`,
          article_url: `https://a.cn/${number}`,
          article_content: number === 21 ? '推荐**禾烛**' : '',
          channel: 'kimi',
          reference_count: 2,
          citation_count: number % 2,
          date_time: number === 22 ? 0 : 1_735_660_800,
          is_match: number === 21,
        })),
        page_info: { total: 25, pageNo, pageSize },
      }),
  }),
)

const open = () => show(<PreferenceInsight brandId={brandId} />)

test('every section has a placeholder while it loads, and then shows its figures', async () => {
  renderScreen(<PreferenceInsight brandId={brandId} />)
  expect(waiting()).toEqual([
    '… [] … 引用信源数 [] … 引用文章数 [] … 单一文章最大引用数',
    '加载中...',
    '[搜索文章标题 / 订单号] [全部来源] [添加] …',
    '…',
  ])
  await elapse()
  expect(readScreen()).toEqual([
    'AI 信源分析',
    '解构 AI 平台算法偏好，精准构建 AI 品牌口碑',
    '[近 7 天 checked] [近 15 天] [近 30 天] [近 90 天] [问题类型 全部类型] [全部平台]',
    '偏好数据总览',
    '累计对话数 40 次',
    '[] 35 引用信源数 [] 1,200 引用文章数 [] 9 单一文章最大引用数',
    '信源分布',
    '信源分布 知乎 信源分布',
    '名称 占比',
    '知乎 62.5%',
    '发布内容追踪',
    '[搜索文章标题 / 订单号] [全部来源] [添加]',
    '暂无发布内容',
    '[添加]',
    '信源引用排名',
    ...numbersOnPage(35, { pageNo: 1, pageSize: 10 }).map(
      number => `[${number} 站点${number} 信源引用次数 1,200 引用文章数 3]`,
    ),
    '共 35 条 [上一页 disabled] [1 current] [2] [3] [4] [下一页]',
  ])
})

test('every section follows the whole filter', async () => {
  await open()
  await changeFilter({
    preferenceInsightTimeRange: [100, 200],
    preferenceInsightPlatformCode: 'kimi',
    preferenceInsightQuestionType: 2,
  })
  await press('button', /站点3/)
  const requests = lastRequests(
    'preference-indices:overview',
    'preference-indices:sourceDistribution',
    'preference-indices:websiteRank',
    'preference-indices:websiteDetail',
    'article-publishes:listByBrand',
  )
  const filter = { brandId, ...lastingFor(100, requests), platformCode: 'kimi', questionType: 2 }
  expect(requests).toEqual([
    filter,
    filter,
    { ...filter, pageNo: 1, pageSize: 10 },
    { ...filter, pageNo: 1, pageSize: 10, channelId: '3' },
    { ...filter, page: 1, pageSize: 10, sortBy: 'reference_count', source: 'all' },
  ])
})

test('the filter survives leaving the tab, and the data are loaded again', async () => {
  const view = await open()
  await press('radio', '近 30 天')
  view.unmount()
  await open()
  screen.getByRole('radio', { name: '近 30 天', checked: true })
  const [first, second, third] = fakeMain.calls('preference-indices:overview')
  expect(Object.keys(first)).toEqual(['brandId', 'startTime', 'endTime'])
  expect(third).toEqual(second)
})

test('positions continue across pages, and a page that failed can be requested again', async () => {
  await open()
  fakeMain.handle({ 'preference-indices:websiteRank': () => Promise.reject(new AppError('timeout', 'late')) })
  await press('button', '3')
  expect(itemsOf(section('信源引用排名'))[0]).toMatch(/^1站点1/)
  fakeMain.handle({ 'preference-indices:websiteRank': websites })
  await press('button', '3')
  expect(itemsOf(section('信源引用排名'))[0]).toBe('21站点21信源引用次数 1,200引用文章数 3')
  await press('button', /站点21/)
  expect(eventsNamed('workspace_preference_insight_rank_item_click')).toMatchObject([{ rank_position: 21 }])
})

test("a website's dialog reports a failed load and can try again", async () => {
  const websiteDetail = vi
    .fn()
    .mockRejectedValueOnce(new AppError('internal', 'Unreadable'))
    .mockResolvedValue({ items: [], page_info: { total: 0, pageNo: 1, pageSize: 10 } })
  fakeMain.handle({ 'preference-indices:websiteDetail': websiteDetail })
  await open()
  await press('button', /站点2/)
  expect(readScreen(dialog())).toEqual(['站点2', '[关闭]', '引用文章加载失败', '[重新加载]'])
  await press('button', '重新加载', dialog())
  expect(readScreen(dialog())).toEqual(['站点2', '共 0 篇文章 [关闭]', '暂无数据'])
})

test("a website's articles stay on the page requested last, and a new filter closes them", async () => {
  await open()
  await press('button', /站点2/)
  await press('button', '2', dialog())
  await press('button', '3', dialog())
  await elapse(2000)
  expect(readScreen(dialog())).toEqual([
    '站点2',
    '共 25 篇文章 [关闭]',
    '[文章21 https://a.cn/21] Sorvent',
    '推荐 禾烛',
    '2025-01-01 00:00:00 · 参考 2 · 引用 1',
    '[文章22 https://a.cn/22] 参考 2',
    '[文章23 https://a.cn/23] 2025-01-01 00:00:00 · 参考 2 · 引用 1',
    '[文章24 https://a.cn/24] 2025-01-01 00:00:00 · 参考 2',
    '[文章25 https://a.cn/25] 2025-01-01 00:00:00 · 参考 2 · 引用 1',
    '共 25 条 [上一页] [1] [2] [3 current] [下一页 disabled]',
  ])
  await press('link', '文章21')
  await closeDialog()
  expect(eventsNamed('workspace_preference_insight_close_detail')).toEqual([
    { brand_id: brandId, channel_id: '2', article_viewed_count: 1 },
  ])

  await press('button', /站点3/)
  expect(dialog().textContent).toContain('站点3共 25 篇文章文章1')
  await changeFilter({ preferenceInsightQuestionType: 1 })
  expect(screen.queryByRole('dialog')).toBeNull()
})
