// @vitest-environment jsdom
import { screen } from '@testing-library/react'
import { beforeEach, expect, test } from 'vitest'
import { AppError } from '../../../common/app-error'
import type { AnalysisQueue } from '../../../common/insights'
import { renderScreen } from '../../testing-screen'
import {
  brandId,
  CHART,
  changeFilter,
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

const { useWorkspaceStore } = await import('../../workspace-store')
const { EmotionAnalysis } = await import('./emotion-analysis')
const { truncateName } = await import('./chart-data')

const [JAN_1, JAN_2] = [1_735_660_800, 1_735_747_200]
const scoreOn = (date_time: number, emotional_score: number) => ({
  date_time,
  emotional_score,
  positive_rate: 0,
  negative_rate: 0,
})
const shares = (positive: number, negative: number) => ({
  positive,
  negative,
  neutral: 100 - positive - negative,
})
const evidence = {
  platform: 'wenxin',
  date_time: JAN_1,
  quote_articles: 30,
  positive_keywords: ['护眼'],
  negative_keywords: ['偏贵'],
}

let answerCount: number
beforeEach(() => {
  answerCount = 12
})
beforeEach(() =>
  fakeMain.handle({
    'emotion:overview': () => ({ ...shares(62.5, 10), emotional_score: 7, conversation_total_count: 12_345 }),
    'emotion:exponentialTrend': ({ platformCode }) => ({
      positive: { rate: 60, items: [{ date_time: JAN_1, rate: 60 }] },
      negative: { rate: 10, items: [{ date_time: JAN_1, rate: 10 }] },
      ...(platformCode === 'all' && {
        platform_trends: [
          { platform: 'kimi', items: [scoreOn(JAN_2, 8)] },
          { platform: 'wenxin', items: [scoreOn(JAN_1, 6.5), scoreOn(JAN_2, 7)] },
        ],
      }),
    }),
    'emotion:keywordCloud': () => ({
      positive_keywords: [{ keywords: '护眼', weight: 100 }],
      negative_keywords: [],
    }),
    'emotion:platformCompare': () => ({ items: [{ platform: 'wenxin', ...shares(60, 10) }] }),
    'emotion:competitorRank': () => ({
      items: [
        { name: '禾烛', tag: true, ...shares(50, 10) },
        { name: '砚光', tag: false, ...shares(70, 0) },
        { name: '朗书', tag: false, ...shares(50, 20) },
      ],
    }),
    'emotion:answers': ({ emotionCategory, ...page }) => ({
      item: numbersOnPage(answerCount, page).map(number => ({
        id: `${number}`,
        question: `问题${emotionCategory}-${number}`,
        title: '',
        url: '',
        summary: '',
        ...evidence,
      })),
      page_info: { page_no: page.pageNo, page_size: page.pageSize, total_item_count: answerCount },
    }),
    'emotion:answerDetail': ({ id }) => {
      if (id !== '1') throw new AppError('not_found', id)
      return { question: '哪个好', ai_answer: '推荐禾烛', product_name: '台灯', emotion: 2, ...evidence }
    },
    'emotion:relatedArticles': page => sourcePage(30, page),
  }),
)

const open = () => show(<EmotionAnalysis brandId={brandId} />)
const firstAnswer = () => itemsOf(section('情感回答'))[0]

test('every section has a placeholder while it loads, and then shows its figures', async () => {
  renderScreen(<EmotionAnalysis brandId={brandId} />)
  expect(waiting()).toEqual([
    '… 正面 … 负面 … 情感评分',
    '加载中...',
    '[正面 checked] [负面] 加载中... [正面情感回答 selected] [中性情感回答] [负面情感回答] …',
    '加载中...',
    '[正面 ↕] [负面 ↕] 加载中...',
  ])
  await elapse()
  expect(readScreen()).toEqual([
    'AI 情感分析',
    '深度分析品牌在对话中的情感倾向和口碑评价',
    '[近 7 天 checked] [近 15 天] [近 30 天] [近 90 天] [全部平台]',
    '情感分析概览',
    '累计对话数 12,345 次',
    '62.5% 正面 10% 负面 7 / 10 情感评分',
    '情感指数趋势',
    'Kimi',
    '文心一言',
    '品牌指标趋势图 0 2 4 6 8 10 1月 1 1月 2 品牌指标趋势图',
    '日期 Kimi 文心一言',
    '1月 1 -- 6.5',
    '1月 2 8 7',
    '情感关键词云',
    '[正面 checked] [负面] 情感关键词云 护眼 情感关键词云',
    '名称 占比',
    '护眼 100%',
    '[正面情感回答 selected] [中性情感回答] [负面情感回答]',
    '[问题2-1 文心一言 · 2025-01-01 00:00 · 引用文章 30 护眼 偏贵]',
    '[问题2-2 文心一言 · 2025-01-01 00:00 · 引用文章 30 护眼 偏贵]',
    '[问题2-3 文心一言 · 2025-01-01 00:00 · 引用文章 30 护眼 偏贵]',
    '[问题2-4 文心一言 · 2025-01-01 00:00 · 引用文章 30 护眼 偏贵]',
    '[问题2-5 文心一言 · 2025-01-01 00:00 · 引用文章 30 护眼 偏贵]',
    '共 12 条 [上一页 disabled] [1 current] [2] [3] [下一页]',
    '各平台情感分布对比',
    '各平台情感分布对比 0% 25% 50% 75% 100% 文心一言 各平台情感分布对比',
    '平台 正面 中性 负面',
    '文心一言 60% 30% 10%',
    '正面',
    '中性',
    '负面',
    '情感指数排行榜',
    '[正面 ↕] [负面 ↕] 情感指数排行榜 0% 25% 50% 75% 100% 禾烛 正面: 50% 中性: 40% 负面: 10% 1 禾烛 砚光 正面: 70% 中性: 30% 负面: 0% 2 砚光 朗书 正面: 50% 中性: 30% 负面: 20% 3 朗书 情感指数排行榜',
    '排名 竞品品牌 正面 中性 负面',
    '1 禾烛 50% 40% 10%',
    '2 砚光 70% 30% 0%',
    '3 朗书 50% 30% 20%',
  ])
})

test('the charts explain the row under the pointer and draw its shares to the scale of their axis', async () => {
  await open()
  const rank = '情感指数排行榜'
  const labels = [...document.querySelectorAll('[role=img] text')].map(placeOf)
  expect(labels.filter(({ x, y }) => x < 0 || x > CHART.width || y < 0 || y > CHART.height)).toEqual([])
  const bar = screen.getByRole('img', { name: rank }).querySelector('[data-slot=share-bar]')!
  const starts = [...bar.children].map(
    part => placeOf(bar).x + Number.parseFloat(part.getAttribute('d')!.slice(1)),
  )
  expect(starts.slice(0, 2)).toEqual(['0%', '50%'].map(share => placeOf(labelIn(rank, share)).x))
  const places = ['禾烛', '砚光', '朗书'].map(name => placeOf(labelIn(rank, name)))
  const rowHeight = places[1].y - places[0].y
  for (const offset of [-0.45, 0, 0.45])
    expect(places.map(({ y }) => tooltipAt(rank, { y: y + offset * rowHeight }))).toEqual([
      '禾烛正面50%中性40%负面10%',
      '砚光正面70%中性30%负面0%',
      '朗书正面50%中性30%负面20%',
    ])
  expect(
    tooltipAt('各平台情感分布对比', { x: placeOf(labelIn('各平台情感分布对比', '文心一言')).x }),
  ).toEqual('文心一言正面60%中性30%负面10%')
  expect(tooltipAt('品牌指标趋势图', { x: placeOf(labelIn('品牌指标趋势图', '1月 2')).x })).toEqual(
    '1月 2Kimi8文心一言7',
  )
})

test('the trend shows scores for all platforms and shares for one, and a failing section keeps what it had', async () => {
  await open()
  expect(tableOf('品牌指标趋势图')).toEqual(['日期|Kimi|文心一言', '1月 1|--|6.5', '1月 2|8|7'])
  expect(tableOf('各平台情感分布对比')).toEqual(['平台|正面|中性|负面', '文心一言|60%|30%|10%'])

  fakeMain.handle({ 'emotion:overview': () => Promise.reject(new AppError('timeout', 'late')) })
  await changeFilter({ emotionPlatformCode: 'kimi' })
  expect(tableOf('品牌指标趋势图')).toEqual(['日期|正面|负面', '1月 1|60%|10%'])
  expect(section('情感分析概览').textContent).toContain('12,345 次62.5%正面10%负面7 / 10情感评分')
  expect(shownErrors()).toEqual(['操作超时'])
})

test('every section follows the whole filter', async () => {
  await open()
  await changeFilter({ emotionTimeRange: [100, 200], emotionPlatformCode: 'kimi' })
  const requests = lastRequests(
    'emotion:overview',
    'emotion:exponentialTrend',
    'emotion:keywordCloud',
    'emotion:platformCompare',
    'emotion:competitorRank',
    'emotion:answers',
  )
  const filter = { brandId, ...lastingFor(100, requests), platformCode: 'kimi' }
  expect(requests).toEqual([
    ...Array(5).fill(filter),
    { ...filter, emotionCategory: 2, pageNo: 1, pageSize: 5 },
  ])
})

test('the answers follow the keyword cloud, and a new filter returns both to positive', async () => {
  await open()
  await press('tab', '中性情感回答')
  await press('button', '3')
  expect(firstAnswer()).toContain('问题1-11')
  expect(tableOf('情感关键词云')).toEqual(['名称|占比', '护眼|100%'])

  await press('radio', '负面')
  expect(firstAnswer()).toContain('问题0-1文心一言')
  screen.getByText('您的品牌未发现负面情感关键词')
  expect(eventsNamed('workspace_emotion_analysis_answer_tab_click')).toEqual([
    { brand_id: brandId, emotion_type: 'neutral' },
  ])

  await changeFilter({ emotionPlatformCode: 'kimi' })
  expect(firstAnswer()).toContain('问题2-1文心一言')
  screen.getByRole('radio', { name: '正面', checked: true })
})

test('only the empty list of negative answers is good news', async () => {
  fakeMain.handle({
    'emotion:answers': ({ pageNo, pageSize }) => ({
      item: [],
      page_info: { page_no: pageNo, page_size: pageSize, total_item_count: 0 },
    }),
  })
  await open()
  const news: string[] = []
  for (const name of ['正面情感回答', '中性情感回答', '负面情感回答']) {
    await press('tab', name)
    news.push(readScreen(section('情感回答')).slice(1).join())
  }
  expect(news).toEqual(['暂无数据', '暂无数据', '您的品牌声誉健康，未发现相关负面内容'])
})

test('the ranking sorts in both directions, and equal shares keep their order', async () => {
  await open()
  const order = () =>
    tableOf('情感指数排行榜')
      .slice(1)
      .map(row => row.slice(0, 4))
  expect(order()).toEqual(['1|禾烛', '2|砚光', '3|朗书'])
  await press('button', '正面 ↕')
  expect(order()).toEqual(['1|砚光', '2|禾烛', '3|朗书'])
  await press('button', '正面 ↓')
  expect(order()).toEqual(['1|禾烛', '2|朗书', '3|砚光'])
  screen.getByRole('button', { name: '正面 ↑', pressed: true })
  await press('button', '负面 ↕')
  expect(order()).toEqual(['1|朗书', '2|禾烛', '3|砚光'])
})

test('an answer shows the badge of its list and all references, and says so when the next one fails', async () => {
  await open()
  await press('tab', '中性情感回答')
  await press('button', /^问题1-1/)
  expect(dialog().querySelector('img')!.src).toContain('wenxin')
  expect(readScreen(dialog()).slice(0, 8)).toEqual([
    'AI 回答详情',
    '文心一言 · 2025-01-01 00:00:00 · 中性 [复制回答] [关闭]',
    '正面情感关键词 护眼 负面情感关键词 偏贵',
    '哪个好',
    '台灯',
    '推荐禾烛',
    '引用来源',
    '共 30 条',
  ])
  expect(itemsOf(dialog())).toHaveLength(30)
  expect(itemsOf(dialog()).slice(0, 2)).toEqual(['知乎 · 2024/05/01文章1', '知乎 · 2025/01/01文章2'])

  await press('button', '关闭', dialog())
  await press('button', /^问题1-2/)
  expect(dialog().textContent).toBe('AI 回答详情暂无内容回答加载失败重新加载')
  await press('button', '关闭', dialog())
  expect(screen.queryByRole('dialog')).toBeNull()
})

test.each([
  ['一二三四五六', '一二三四五六'],
  ['一二三四五六七', '一二三四五六...'],
  ['abcdefghijk', 'abcdefghijk'],
  ['abcdefghijkl', 'abcdefghijk...'],
])('the ranking shows the name %s as %s', (name, shown) => expect(truncateName(name, 95)).toBe(shown))

const queue = (waiting: AnalysisQueue['waiting'], rest: Partial<AnalysisQueue> = {}): AnalysisQueue => ({
  waiting,
  obstacle: null,
  refused: {},
  minutesLeft: null,
  ...rest,
})

test('a list that became shorter shows its last page, not the news that there are no answers', async () => {
  fakeMain.handle({ 'analysis:queue': () => queue({ [brandId]: 1 }) })
  await open()
  await press('tab', '负面情感回答')
  await press('button', '3')
  answerCount = 10
  fakeMain.send('analysis:queue-checked', queue({}))
  await elapse()
  await press('button', '刷新数据')
  expect(firstAnswer()).toContain('问题0-6')
})

test('answers that await their analysis are announced, and their results can be loaded', async () => {
  fakeMain.handle({ 'analysis:queue': () => queue({ [brandId]: 2, other: 7 }) })
  await show(<EmotionAnalysis brandId={brandId} />)
  const notices = () => screen.queryAllByText(/回答.*分析/).map(text => text.parentElement?.textContent)
  const notice = () => notices()[0]
  expect(notice()).toBe('2 条新回答正在分析')

  fakeMain.handle({ 'analysis:queue': () => queue({ [brandId]: 3 }, { minutesLeft: 4 }) })
  fakeMain.send('search:progress-changed', [])
  await elapse()
  expect(notice()).toBe('3 条新回答正在分析，约 4 分钟后全部完成')

  const refused = { [brandId]: { count: 1, reason: 'DeepSeek 的服务器拒绝处理（HTTP 500）' } }
  fakeMain.send('analysis:queue-checked', queue({ [brandId]: 3 }, { minutesLeft: 130, refused }))
  await elapse()
  expect(notices()).toEqual([
    '2 条新回答正在分析，约 2 小时后全部完成',
    '1 条回答暂时无法分析，稍后会自动重试。DeepSeek 的服务器拒绝处理（HTTP 500）',
  ])

  fakeMain.send('analysis:queue-checked', queue({ [brandId]: 3 }, { obstacle: 'DeepSeek 账户余额不足' }))
  await elapse()
  expect(notice()).toBe('3 条新回答暂时无法分析。DeepSeek 账户余额不足')

  fakeMain.send('analysis:queue-checked', queue({ other: 7 }, { obstacle: 'DeepSeek 账户余额不足' }))
  await elapse()
  expect(notice()).toBe('新回答的分析已结束刷新数据')
  await press('button', '刷新数据')
  expect(notice()).toBeUndefined()
  expect(fakeMain.calls('emotion:overview')).toHaveLength(2)
  expect(fakeMain.calls('emotion:answers')).toHaveLength(2)
})

test('a section that failed to load is announced until it has been loaded again', async () => {
  fakeMain.handle({ 'emotion:overview': () => Promise.reject(new Error('The database is locked')) })
  await show(<EmotionAnalysis brandId={brandId} />)
  expect(screen.getByRole('alert').textContent).toContain('部分数据加载失败')

  fakeMain.handle({
    'emotion:overview': () => ({ ...shares(60, 10), emotional_score: 7, conversation_total_count: 1 }),
  })
  await press('button', '刷新数据')
  expect(screen.queryByRole('alert')).toBeNull()
  expect(fakeMain.calls('emotion:answers')).toHaveLength(1)
})

test('a dashboard that opens days after the start includes today', async () => {
  const now = Math.floor(Date.now() / 1000)
  const day = 24 * 60 * 60
  useWorkspaceStore.setState({ emotionTimeRange: [now - 9 * day, now - 2 * day] })
  await show(<EmotionAnalysis brandId={brandId} />)
  const [{ startTime, endTime }] = fakeMain.calls('emotion:overview')
  expect(endTime).toBeGreaterThanOrEqual(now)
  expect(endTime - startTime).toBe(7 * day)
})

test.each([
  ['button', '刷新数据'],
  ['radio', '近 30 天'],
])('on a dashboard that stayed open past midnight, the %s %s includes today', async (role, name) => {
  fakeMain.handle({ 'analysis:queue': () => queue({ [brandId]: 1 }) })
  await show(<EmotionAnalysis brandId={brandId} />)
  await elapse(24 * 60 * 60 * 1000)
  fakeMain.send('analysis:queue-checked', queue({}))
  await elapse()
  const now = Math.floor(Date.now() / 1000)
  await press(role, name)
  expect(fakeMain.calls('emotion:overview').at(-1)!.endTime).toBeGreaterThanOrEqual(now)
})
