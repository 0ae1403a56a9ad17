// @vitest-environment jsdom
import { fireEvent, screen, within } from '@testing-library/react'
import { toast } from 'sonner'
import { beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../common/app-error'
import type { BrandOverview, DayPoint, MentionRecord } from '../../../common/insights'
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
  labelIn,
  lastingFor,
  lastRequests,
  numbersOnPage,
  placeOf,
  press,
  readScreen,
  section,
  show,
  shownErrors,
  sourcePage,
  tableOf,
  tooltipAt,
  waiting,
} from '../testing'

const { BrandInsight } = await import('./brand-insight')

const day = (rate: number): DayPoint[] => [
  { date_time: '2025/01/01', rate: 0, no_answers: true },
  { date_time: '2025/01/02', rate },
  { date_time: '2025/01/03', rate: 0 },
]
const overviewOf = (count: number): BrandOverview => ({
  ai_conversation_count: count,
  brand_mentions: 1200,
  brand_mention_rate: 25,
  top_mind_rate: 12.5,
  ai_recommend_rate: 50,
  items: [
    {
      brand_or_product_name: '禾烛',
      brand_or_product_id: brandId,
      brand_mentions: day(1200),
      brand_mention_rate: day(25),
      top_mind_rate: [],
      ai_recommend_rate: [],
    },
  ],
})
const ranked = (own: number, other: number) => [
  { name: '禾烛', rate: own, tag: true },
  { name: '砚光', rate: other, tag: false },
]
const fail = () => {
  throw new AppError('timeout', 'late')
}

let status: MentionRecord['analysis_status']
let answerText: string
beforeEach(() => {
  status = null
  answerText = '推荐禾烛'
  fakeMain.handle({
    'brand-indices:overview': () => overviewOf(4800),
    'brand-indices:competitorCompar': () => ({
      competitors: {
        competitor_mentions: ranked(1200, 1200),
        competitor_mention_rate: ranked(25, 40),
        competitor_top_mind_rate: [],
        competitor_ai_recommend_rate: [],
      },
    }),
    'brand-indices:mentionRecords': ({ pageNo, pageSize }) => ({
      items: ['甲', '乙'].map(id => ({
        result_id: id,
        question: `问题${id}`,
        question_type: id === '甲' ? null : 2,
        model: 'Kimi',
        date_time: id === '甲' ? 0 : 1_735_660_800,
        brand: '禾烛',
        keyword: '',
        alias: '',
        analysis_status: id === '甲' ? status : null,
      })),
      page_info: { total: 22, pageNo, pageSize },
    }),
    'brand-indices:answerDetail': ({ resultId }) => ({
      question: `问题${resultId}`,
      ai_answer: answerText,
      platform: 'Kimi',
      date_time: '2025-01-01T16:00:05Z',
      product_name: '',
      keywords: '',
      alias: '',
      rank: 1,
      ref_count: 25,
      question_type: 0,
    }),
    'brand-indices:relatedArticles': page => sourcePage(25, page),
  })
})

const open = () => show(<BrandInsight brandId={brandId} />)
const figures = () => section('品牌指数总览').textContent
const rows = () => itemsOf(section('记录类型'))
const requestCounts = () =>
  (['overview', 'competitorCompar', 'mentionRecords'] as const).map(
    name => fakeMain.calls(`brand-indices:${name}`).length,
  )

test('every section has a placeholder while it loads, and then shows its figures', async () => {
  renderScreen(<BrandInsight brandId={brandId} />)
  expect(waiting()).toEqual([
    '… [] … 品牌提及数 [pressed] … 品牌提及率 [所选时间段内，AI 回答中至少提及一个自身品牌或旗下产品的问答对话次数，占品牌总评测对话次数的百分比。] [] … 首位推荐率 [] … 前三推荐率',
    '加载中... … [提及记录 selected] [未提及记录] …',
  ])
  await elapse()
  expect(readScreen()).toEqual([
    'AI 洞察',
    '深度感知品牌声量脉搏，分析量化品牌真实影响力',
    '[近 7 天 checked] [近 15 天] [近 30 天] [近 90 天] [问题类型 推荐类] [全部平台]',
    '品牌指数总览',
    '推荐类对话次数 4,800 次',
    '[] 1,200 品牌提及数 [pressed] 25% 品牌提及率 [所选时间段内，AI 回答中至少提及一个自身品牌或旗下产品的问答对话次数，占品牌总评测对话次数的百分比。] [] 12.5% 首位推荐率 [] 50% 前三推荐率',
    '品牌/产品提及率',
    '品牌指标趋势图 0% 5% 10% 15% 20% 25% 1月 1 1月 2 1月 3 品牌指标趋势图',
    '日期 禾烛',
    '1月 1 --',
    '1月 2 25%',
    '1月 3 0%',
    '行业竞品对比',
    '1 砚光 40%',
    '2 禾烛 25%',
    '[提及记录 selected] [未提及记录]',
    '[查看问题详情：问题甲 问题甲 推荐类 · Kimi · -]',
    '[查看问题详情：问题乙 问题乙 评价类 · Kimi · 2025-01-01 00:00]',
    '共 22 条 [上一页 disabled] [1 current] [2] [3] [下一页]',
  ])
})

test('a card chooses the trend and the comparison without a request, and only rates have a percent sign', async () => {
  await open()
  await press('button', '品牌提及数')
  expect(tableOf('品牌指标趋势图')).toEqual(['日期|禾烛', '1月 1|--', '1月 2|1,200', '1月 3|0'])
  expect(itemsOf(section('行业竞品对比'))).toEqual(['1禾烛1,200', '2砚光1,200'])
  expect(requestCounts()).toEqual([1, 1, 1])
})

test('two competitors of the same name keep their own rows, also one that no analysis has looked for', async () => {
  const [own, rival] = ranked(25, 40)
  fakeMain.handle({
    'brand-indices:competitorCompar': () => ({
      competitors: {
        competitor_mentions: [{ ...rival, rate: 9 }, own, { ...rival, rate: null }],
        competitor_mention_rate: [rival, { ...rival, rate: 30 }, own],
        competitor_top_mind_rate: [],
        competitor_ai_recommend_rate: [],
      },
    }),
  })
  await open()
  await press('button', '品牌提及数')
  expect(itemsOf(section('行业竞品对比'))).toEqual(['1禾烛25', '2砚光9', '3砚光--'])
})

test('a chart draws each value beside its axis value and explains the day nearest to the pointer', async () => {
  await open()
  const chart = '品牌指标趋势图'
  const [first, second, third] = ['1月 1', '1月 2', '1月 3'].map(day => placeOf(labelIn(chart, day)).x)
  const quarter = (third - second) / 4
  const pointed = [first, second - quarter, second, second + quarter, third - quarter].map(x =>
    tooltipAt(chart, { x }),
  )
  expect(pointed).toEqual(['1月 1', '1月 2禾烛25%', '1月 2禾烛25%', '1月 2禾烛25%', '1月 3禾烛0%'])
  tooltipAt(chart, { x: second })
  expect(placeOf(screen.getByRole('img', { name: chart }).querySelector('circle')!)).toEqual({
    x: second,
    y: placeOf(labelIn(chart, '25%')).y,
  })
  expect(tooltipAt(chart, { x: 0 })).toBeUndefined()
})

test('a brand without answers has no figures', async () => {
  fakeMain.handle({
    'brand-indices:overview': () => ({ ...overviewOf(0), items: [] }),
    'brand-indices:mentionRecords': page => ({ items: [], page_info: { total: 0, ...page } }),
  })
  await open()
  expect(readScreen().slice(4).with(1, '')).toEqual([
    '推荐类对话次数 0 次',
    '',
    '数据来自 AI 平台的回答。要获取新的回答，请在新对话中选择「AI 平台问答跟踪」。',
    '品牌/产品提及率',
    '当前时间范围内暂无趋势数据',
    '行业竞品对比',
    '1 砚光 --',
    '2 禾烛 --',
    '[提及记录 selected] [未提及记录]',
    '当前筛选条件下暂无提及记录',
  ])
  expect(figures()).toContain('--品牌提及数--品牌提及率--首位推荐率')
})

test('a new filter returns to page 1, and neither a late reply nor a failure replaces the figures', async () => {
  await open()
  await press('tab', '未提及记录')
  await press('button', '2')
  fakeMain.handle({
    'brand-indices:overview': ({ platformCode }) =>
      platformCode === 'kimi' ? after(2000, overviewOf(1)) : overviewOf(2),
  })
  await changeFilter({ brandInsightPlatformCode: 'kimi' })
  await changeFilter({ brandInsightPlatformCode: 'qwen' })
  await elapse(2000)
  expect(figures()).toContain(' 2 次')
  const requested = fakeMain
    .calls('brand-indices:mentionRecords')
    .map(call => `${call.platformCode} ${call.mentionType} ${call.pageNo}`)
  expect(requested.slice(2)).toEqual(['undefined unmentioned 2', 'kimi unmentioned 1', 'qwen unmentioned 1'])

  // The preset that is already lit moves the range to the present.
  fakeMain.handle({ 'brand-indices:overview': fail, 'brand-indices:competitorCompar': fail })
  const now = Math.floor(Date.now() / 1000)
  await press('radio', '近 7 天')
  expect(fakeMain.calls('brand-indices:overview').at(-1)).toEqual({
    brandId,
    platformCode: 'qwen',
    startTime: now - 7 * 86_400,
    endTime: now,
    questionType: 0,
  })
  expect(eventsNamed('workspace_brand_insight_time_range_change')).toEqual([{ brand_id: brandId, days: 7 }])
  expect(figures()).toContain(' 2 次')
  expect(section('行业竞品对比').textContent).toContain('暂无竞品对比数据')
})

test('every section follows the whole filter', async () => {
  await open()
  await changeFilter({
    brandInsightTimeRange: [100, 200],
    brandInsightPlatformCode: 'kimi',
    brandInsightQuestionType: 2,
  })
  const requests = lastRequests(
    'brand-indices:overview',
    'brand-indices:competitorCompar',
    'brand-indices:mentionRecords',
  )
  const filter = { brandId, ...lastingFor(100, requests), platformCode: 'kimi', questionType: 2 }
  expect(requests).toEqual([filter, filter, { ...filter, mentionType: 'mentioned', pageNo: 1, pageSize: 10 }])
})

test('a pending record is refreshed silently every 5 s, and the figures once more when its analysis ends', async () => {
  status = 'pending'
  await open()
  expect(rows()[0]).toBe('问题甲推荐类 · Kimi · -待分析')
  await elapse(10_000)
  expect(requestCounts()).toEqual([1, 1, 3])
  status = null
  await elapse(5000)
  await elapse(20_000)
  expect(requestCounts()).toEqual([2, 2, 4])
})

test('a page whose last record has moved to the other tab gives way to the page before', async () => {
  let total = 21
  fakeMain.handle({
    'brand-indices:mentionRecords': ({ pageNo, pageSize }) => ({
      items: numbersOnPage(total, { pageNo, pageSize }).map(number => ({
        result_id: String(number),
        question: `问题${number}`,
        question_type: 0,
        model: 'Kimi',
        date_time: 0,
        brand: '禾烛',
        keyword: '',
        alias: '',
        analysis_status: number === 21 ? 'processing' : null,
      })),
      page_info: { total, pageNo, pageSize },
    }),
  })
  await open()
  await press('tab', '未提及记录')
  await press('button', '3')
  expect(rows()[0]).toContain('问题21')
  total = 20
  await elapse(5000)
  expect(rows()[0]).toContain('问题11')
})

test('a record whose analysis failed says so and can be analysed again', async () => {
  status = 'failed'
  await open()
  expect(rows()[0]).toContain('分析未完成')
  await elapse(10_000)
  expect(requestCounts()).toEqual([1, 1, 1])
  await press('button', /问题甲/)
  expect(within(dialog()).getByRole('button', { name: '重新分析' })).toHaveProperty('disabled', false)
})

test('sources load ten at a time near the end of their column, and a failed page is tried again', async () => {
  await open()
  await press('button', /问题甲/)
  expect(readScreen(dialog()).slice(0, 8)).toEqual([
    'AI 回答详情',
    'Kimi · 2025-01-02 上午 12:00:05 · 推荐类 [重新分析] [复制回答] [关闭]',
    '问题甲',
    '推荐禾烛',
    '引用来源',
    '共 25 篇',
    '[知乎 · 2024/05/01 文章1 https://a.cn/1]',
    '[知乎 · 2025/01/01 文章2 https://a.cn/2]',
  ])
  const column = within(dialog()).getByRole('list').parentElement!
  const scroll = async () => {
    fireEvent.scroll(column)
    await elapse()
    return itemsOf(column).length
  }
  expect(itemsOf(column)).toHaveLength(10)
  fakeMain.handle({ 'brand-indices:relatedArticles': fail })
  expect(await scroll()).toBe(10)
  fakeMain.handle({ 'brand-indices:relatedArticles': page => sourcePage(25, page) })
  expect([await scroll(), await scroll(), await scroll()]).toEqual([20, 25, 25])
  expect(fakeMain.calls('brand-indices:relatedArticles').map(call => call.pageNo)).toEqual([1, 2, 2, 3])
})

test('the whole answer can be copied, and a failure is reported', async () => {
  const [writeText, succeeded] = [vi.fn(async () => {}), vi.spyOn(toast, 'success')]
  Object.assign(navigator, { clipboard: { writeText } })
  await open()
  await press('button', /问题甲/)
  writeText.mockRejectedValueOnce(new Error('denied'))
  await press('button', '复制回答')
  expect([shownErrors(), succeeded.mock.calls]).toEqual([['复制失败'], []])
  await press('button', '复制回答')
  expect([writeText.mock.calls, succeeded.mock.calls]).toEqual([[['推荐禾烛'], ['推荐禾烛']], [['复制成功']]])
  expect(eventsNamed('workspace_brand_insight_copy_answer')).toEqual([
    { brand_id: brandId, result_id: '甲', platform: 'Kimi', content_length: 4 },
  ])
})

test('an empty answer says so and has nothing to copy', async () => {
  answerText = ''
  fakeMain.handle({ 'brand-indices:relatedArticles': page => sourcePage(0, page) })
  await open()
  await press('button', /问题乙/)
  expect(readScreen(dialog())).toEqual([
    'AI 回答详情',
    'Kimi · 2025-01-02 上午 12:00:05 · 推荐类 [重新分析] [关闭]',
    '问题乙',
    '暂无内容',
    '引用来源',
    '共 0 篇',
    '暂无引用来源',
  ])
})

test('a re-analysis continues while the dialog is closed or shows another answer', async () => {
  fakeMain.handle({
    'brand-indices:reanalyze': ({ resultId }) =>
      after(3000, { success: true, resultId, isMentioned: true, rank: 1, sentiment: 2 } as const),
  })
  await open()
  await press('button', /问题甲/)
  const button = within(dialog()).getByRole('button', { name: '重新分析' })
  for (const detail of [1, 2]) fireEvent.click(button, { detail }) // a double click
  await elapse()
  expect(fakeMain.calls('brand-indices:reanalyze')).toHaveLength(1)
  await closeDialog()
  expect(rows()[0]).toContain('分析中')
  await press('button', /问题乙/)
  expect(within(dialog()).getByRole('button', { name: '重新分析' })).toHaveProperty('disabled', false)
  await closeDialog()
  await press('button', /问题甲/)
  expect(within(dialog()).getByRole('button', { name: '分析中...' })).toHaveProperty('disabled', true)

  answerText = '新的结果'
  await elapse(3000)
  expect(dialog().textContent).toMatch(/重新分析.*新的结果/)
  expect(rows()[0]).not.toContain('分析中')
  expect(requestCounts()).toEqual([2, 2, 2])

  fakeMain.handle({ 'brand-indices:reanalyze': fail })
  await press('button', '重新分析')
  expect(shownErrors()).toEqual(['操作超时', '重新分析失败，请重试'])
})

test('without a brand nothing is requested', async () => {
  await show(<BrandInsight brandId="" />)
  screen.getByText('暂无品牌数据')
  expect(requestCounts()).toEqual([0, 0, 0])
})
