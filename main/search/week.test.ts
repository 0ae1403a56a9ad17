// biome-ignore-all lint/suspicious/noTemplateCurlyInString: placeholders of workflows look like that
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test, vi } from 'vitest'
import { addBeijingDays, beijingDateToTimestamp, isoToBeijingDate } from '../../common/business-day'
import { startService } from '../../service'
import { startProvider } from '../../service/providers/testing-providers'
import { temporaryFolder } from '../../service/testing'
import { createAnalysis } from '../analysis/analysis'
import { repairIndices } from '../analysis/repair-indices'
import { getSearchResultAnalysisService } from '../analysis/search-result-analysis-service'
import type { BrowserHost } from '../browser/browser-host'
import { configure } from '../db/app-database'
import { CompetitorRepo } from '../db/competitor-repo'
import { migrateFully } from '../db/testing'
import { buildThreads } from '../knowledge/testing'
import { createSearches } from './searches'
import { TestBrowser, workflowOf } from './testing'
import { addBrand, BRAND_ID, signIn } from './testing-searches'

const QUESTIONS = ['台灯怎么选？', '护眼灯哪个好？', '禾烛台灯怎么样？', '砚光和禾烛哪个好？']
/** Each platform gives these answers in turn. */
const ANSWERS = [
  '1. 禾烛：光线柔和，很好用。\n2. 砚光：亮度够用。',
  '1. 砚光：稳定可靠。\n2. 禾烛：有频闪，刺眼。',
  '可以看看砚光，口碑不错。',
  '先看照度和显色指数，再看价格。朗书也可以考虑。',
  '1. 禾烛：很好用。',
]
const MINUTE_MS = 60_000
const threads = buildThreads('main/analysis/repair-indices-thread.ts')

const chatPlatform = {
  code: 'chat',
  execution_mode: 'browser' as const,
  is_active: true,
  browser_workflow: workflowOf(
    [
      { id: 'open', type: 'navigate', params: { url: 'https://chat.test/' } },
      { id: 'look', type: 'snapshot' },
      { id: 'ask', type: 'type', params: { tag: 'textarea', text: '${query}' } },
      { id: 'read', type: 'extract', params: { selector: '.answer', storeKey: 'answer' } },
      { id: 'cite', type: 'store', params: { key: 'sources', value: [{ link: 'https://c.example/3' }] } },
    ],
    { id: 'chat_workflow' },
  ),
}

/** Starts the platforms: two behind the service, and one on the embedded page. */
async function startPlatforms() {
  /** The questions asked so far, each with its run and platform. */
  const asked: string[] = []
  const state = { run: 0, asked }
  let answers = 0
  /** Every answer takes minutes, so that the evening's searches go on past midnight. */
  const answer = () => {
    vi.setSystemTime(Date.now() + 7 * MINUTE_MS)
    return ANSWERS[answers++ % ANSWERS.length]
  }
  const providers = await Promise.all(
    (['deepseek', 'qwen'] as const).map(code => startProvider(code, () => ({ text: answer() }))),
  )
  const browser = new TestBrowser()
  browser.elements = [{ tag: 'textarea' }]
  let text = ''
  browser.agentType = async (_, question) => {
    asked.push(`${state.run} chat ${question}`)
    text = answer()
    return { replaceDegraded: false }
  }
  browser.agentExtract = async () => ({ markdown: text, html: '' })
  const settings = Object.assign({ ANALYSIS: 'local' }, ...providers.map(({ settings }) => settings))
  return { state, browser, settings }
}

type Platforms = Awaited<ReturnType<typeof startPlatforms>>

/** Starts the application with its local service, on the data of the days before. */
async function openApplication(folder: string, { state, browser, settings }: Platforms) {
  const service = await startService({
    dataFolder: join(folder, 'service'),
    settings,
    // A token that expired during an evening would be refused once, which looks like a second question.
    accessTokenSeconds: 12 * 60 * 60,
    onRequest({ path, body }) {
      if (!path.includes('/ai-search/')) return
      const { run_id, query } = JSON.parse(body)
      state.asked.push(`${run_id} ${path} ${query}`)
    },
  })
  vi.stubEnv('VELMORA_SERVICE_URL', service.url)
  const db = new Database(join(folder, 'velmora.db'))
  configure(db)
  migrateFully(db)
  const { workflowSync, questionSearch } = createSearches({
    db,
    userDataDir: folder,
    isServiceLocal: true,
    clientVersion: '',
    track() {},
    broadcast() {},
    getBrowserHost: () => browser.asHost as BrowserHost,
    scheduledRuns: { getOccupancy: () => null, claimPage: async () => {} },
    linkCitations: async () => {},
  })
  const analysis = createAnalysis({ db, userDataDir: folder, isServiceLocal: true })
  await repairIndices(db, join(await threads, 'repair-indices-thread.js'))
  const stopAnalysis = analysis.start(() => {})
  return {
    service,
    db,
    analysis,
    workflowSync,
    search(failedTasks: { questionId: string; platformCode: string }[] = []) {
      state.run++
      const questionPlatformPairs = failedTasks.map(({ questionId, platformCode }) => ({
        question_id: questionId,
        platform_code: platformCode,
      }))
      const request = { brandId: BRAND_ID, questionPlatformPairs, originRunId: String(state.run) }
      return questionSearch.search(request, undefined, { throttleDelayMs: () => 1 })
    },
    /** Runs the analysis for some of its ticks, by default until the queue is empty. */
    async analyse(ticks = 500) {
      for (let tick = 0; tick < ticks && analysis.repositories.jobRepo.countOpenByBrand()[BRAND_ID]; tick++) {
        await getSearchResultAnalysisService().processNext()
        vi.setSystemTime(Date.now() + 1000)
        await delay(1)
      }
    },
    async close() {
      stopAnalysis()
      db.close()
      await service.stop()
    },
  }
}

type Application = Awaited<ReturnType<typeof openApplication>>

interface StoredAnswer {
  platform_code: string
  completed_at: string
  result_content: string
  refs: number
}

const PLATFORMS = ['all', 'deepseek', 'qwen', 'chat']
const isOf = (platformCode: string) => (answer: StoredAnswer) =>
  platformCode === 'all' || answer.platform_code === platformCode

const percent = (part: number, whole: number) => (whole ? Math.round((part / whole) * 1000) / 10 : 0)

/** Compares the dashboards of every day and platform with a count over the texts of the analysed answers. */
function expectFiguresOfEveryAnswer({ db, analysis }: Application, days: string[]) {
  const stored = db
    .prepare<[], StoredAnswer>(
      `SELECT platform_code, completed_at, result_content,
        (SELECT count(*) FROM search_result_refs WHERE search_result_id = answer.id) AS refs
      FROM search_results AS answer JOIN search_result_analysis_jobs AS job ON search_result_id = answer.id
      WHERE job.status = 'completed'`,
    )
    .all()
  for (const day of days)
    for (const platformCode of PLATFORMS) {
      const answers = stored.filter(
        answer => isoToBeijingDate(answer.completed_at) === day && isOf(platformCode)(answer),
      )
      const count = (isCounted: (text: string) => boolean) =>
        answers.filter(({ result_content }) => isCounted(result_content)).length
      const mentions = count(text => text.includes('禾烛'))
      const praise = count(text => text.includes('很好用'))
      const blame = count(text => text.includes('有频闪'))

      const time = beijingDateToTimestamp(day)
      const window = { brandId: BRAND_ID, startTime: time, endTime: time, platformCode }
      const { items, ...overview } = analysis.brandInsights.computeOverview(window)
      const { positive, negative } = analysis.emotionInsights.getOverview(window)
      const answersOf = (emotionCategory: 0 | 2) =>
        analysis.emotionInsights.getAnswers({ ...window, emotionCategory }).page_info.total_item_count
      expect({
        day,
        platformCode,
        ...overview,
        positive,
        negative,
        praise: answersOf(2),
        blame: answersOf(0),
      }).toEqual({
        day,
        platformCode,
        praise,
        blame,
        ai_conversation_count: answers.length,
        brand_mentions: mentions,
        brand_mention_rate: percent(mentions, answers.length),
        top_mind_rate: percent(
          count(text => text.startsWith('1. 禾烛')),
          mentions,
        ),
        ai_recommend_rate: percent(mentions, mentions),
        positive: percent(praise, mentions),
        negative: percent(blame, mentions),
      })
    }
  for (const platformCode of PLATFORMS)
    expectTrendOfEveryAnswer(analysis, stored.filter(isOf(platformCode)), platformCode, days)
  return stored.length
}

/** Compares the daily series and the keywords of all days with a count over the texts. */
function expectTrendOfEveryAnswer(
  { brandInsights, emotionInsights }: Application['analysis'],
  answers: StoredAnswer[],
  platformCode: string,
  days: string[],
) {
  const window = {
    brandId: BRAND_ID,
    platformCode,
    startTime: beijingDateToTimestamp(days[0]),
    endTime: beijingDateToTimestamp(days.at(-1)!),
  }
  const texts = Object.groupBy(answers, ({ completed_at }) => isoToBeijingDate(completed_at))
  const counted = Object.keys(texts)
    .sort()
    .map(day => {
      const mentions = texts[day]!.filter(({ result_content }) => result_content.includes('禾烛'))
      const first = mentions.filter(({ result_content }) => result_content.startsWith('1. 禾烛'))
      return { date_time: day.replaceAll('-', '/'), mentions: mentions.length, first: first.length }
    })
  const [trend] = brandInsights.computeOverview(window).items
  const withAnswers = (points: typeof trend.brand_mentions) => points.filter(point => !point.no_answers)
  expect(withAnswers(trend.brand_mentions)).toEqual(
    counted.map(({ date_time, mentions }) => ({ date_time, rate: mentions })),
  )
  expect(withAnswers(trend.top_mind_rate)).toEqual(
    counted.flatMap(({ date_time, mentions, first }) =>
      mentions ? { date_time, rate: percent(first, mentions) } : [],
    ),
  )

  const [good, soft] = ['很好', '柔和'].map(
    word => answers.filter(({ result_content }) => result_content.includes(word)).length,
  )
  expect(emotionInsights.getKeywordCloud(window).positive_keywords).toEqual(
    [
      { keywords: '很好', weight: percent(good, good + soft) },
      { keywords: '柔和', weight: percent(soft, good + soft) },
    ].filter(({ weight }) => weight),
  )
}

test('after a week of searches the dashboards equal a count by hand, and no question was asked twice in a run', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const folder = temporaryFolder()
  const platforms = await startPlatforms()
  const { state, browser } = platforms
  const days: string[] = []

  /** Does something when the second question opens its page. */
  function onSecondPage(happen: () => void) {
    const open = vi.spyOn(browser, 'ensureOpen')
    open.mockImplementationOnce(open.getMockImplementation()!).mockImplementationOnce(async () => happen())
  }

  /** Opens the application on one evening, half past ten in Beijing. */
  async function evening(date: string, work: (application: Application) => Promise<void>) {
    vi.setSystemTime(`${date}T14:30:00Z`)
    // The searches go on after midnight.
    days.push(date, addBeijingDays(date, 1))
    const application = await openApplication(folder, platforms)
    try {
      await work(application)
      return expectFiguresOfEveryAnswer(application, days)
    } finally {
      await application.close()
    }
  }

  await evening('2026-03-02', async ({ service, db, workflowSync, search, analyse }) => {
    signIn(folder, await service.signUp('lin'))
    await workflowSync.syncAll()
    workflowSync.applyManifest([chatPlatform])
    addBrand(db, ['deepseek', 'qwen', 'chat'], QUESTIONS)
    new CompetitorRepo(db).create({ brand_id: BRAND_ID, name: '砚光' })
    expect(await search()).toMatchObject({ succeeded: 12, failed: 0 })
    await analyse()
  })

  // The user takes the page for a moment, and the application is closed during the analysis.
  await evening('2026-03-03', async ({ search, analyse }) => {
    onSecondPage(() => {
      browser.takeover()
      setTimeout(browser.release, 20)
      throw new Error('状态错误')
    })
    expect(await search()).toMatchObject({ succeeded: 12, failed: 0 })
    await analyse(5)
  })

  await evening('2026-03-04', async ({ db, search, analyse }) => {
    db.exec('VACUUM')
    db.pragma(`max_page_count = ${Number(db.pragma('page_count', { simple: true })) + 1}`)
    const { summary, failedTasks } = await search()
    expect(summary).toContain('磁盘空间不足')
    db.pragma('max_page_count = 1000000')
    expect(await search(failedTasks)).toMatchObject({ failed: 0 })
    await analyse()
  })

  await evening('2026-03-05', async ({ search, analyse }) => {
    onSecondPage(() => {
      browser.anomaly = 'login_overlay'
    })
    const { failedTasks } = await search()
    expect(failedTasks).toHaveLength(3)
    browser.anomaly = null
    expect(await search(failedTasks)).toMatchObject({ succeeded: 3, failed: 0 })
    await analyse(7)
  })

  // A question is deleted while it is asked, and the application is closed for the weekend before any analysis.
  await evening('2026-03-06', async ({ db, search }) => {
    onSecondPage(() => {
      db.prepare('DELETE FROM geo_questions WHERE question_content = ?').run(QUESTIONS[2])
    })
    expect(await search()).toMatchObject({ failed: 0 })
  })

  // A competitor is added that the earlier analyses did not look for.
  await evening('2026-03-09', async ({ db, search, analyse, analysis }) => {
    new CompetitorRepo(db).create({ brand_id: BRAND_ID, name: '朗书' })
    expect(await search()).toMatchObject({ succeeded: 9, failed: 0 })
    await analyse()
    const open = "SELECT count(*) FROM search_result_analysis_jobs WHERE status <> 'completed'"
    expect(db.prepare(open).pluck().get()).toBe(0)
    expect(db.prepare('SELECT count(*) FROM search_results').pluck().get()).toBeGreaterThan(60)
    const week = { startTime: beijingDateToTimestamp(days[0]), endTime: beijingDateToTimestamp('2026-03-10') }
    const unmentioned = analysis.brandInsights.getMentionRecords({
      ...week,
      brandId: BRAND_ID,
      platformCode: 'all',
      mentionType: 'unmentioned',
      pageNo: 1,
      pageSize: 100,
    })
    expect(unmentioned.items.filter(({ analysis_status: status }) => status)).toEqual([])
    const rateOn = (day: string) => {
      const time = beijingDateToTimestamp(day)
      const window = { brandId: BRAND_ID, startTime: time, endTime: time, platformCode: 'all' }
      const { competitor_mention_rate: ranking } =
        analysis.brandInsights.computeCompetitorCompar(window).competitors
      return ranking.find(({ name }) => name === '朗书')!.rate
    }
    expect([rateOn('2026-03-02'), rateOn('2026-03-09')]).toEqual([null, expect.any(Number)])
  })
  expect(state.asked.length).toBeGreaterThan(60)
  expect(state.asked.filter((question, i) => state.asked.indexOf(question) !== i)).toEqual([])
}, 60_000)
