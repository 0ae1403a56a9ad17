import { dirname, join } from 'node:path'
import type { Database } from 'better-sqlite3'
import type { Page } from 'puppeteer-core'
import { Desktop } from '../e2e/support/desktop'
import { openWorkspace } from '../e2e/support/open-workspace'
import { IndexAggregationService } from '../main/analysis/index-aggregation-service'
import { analysisRepositories } from '../main/analysis/repositories'
import { PAGE_ORIGIN } from '../runtime/types'
import { startService } from '../service'
import { BRAND_ID, withAnswers } from './support/answers'
import { median } from './support/figures'
import { report } from './support/report'

const RUNS = 5
const PARAGRAPH =
  '### 净泉\n\n**滤芯**寿命长，出水快，[详情](https://a.cn)。家用净水器的选购要看售后服务。\n\n- 安静\n- 省水\n\n'

const tab = (id: string) => `[data-tab=${id}]`
const section = (title: string) => `section[aria-label="${title}"]`
const TREND = '[data-slot=trend-line]'
const CLOUD = '[role=img] span'
const EMOTION_SECTIONS = [
  TREND,
  CLOUD,
  `${section('情感回答')} li`,
  ...['各平台情感分布对比', '情感指数排行榜'].map(title => `${section(title)} [data-slot=share-bar]`),
]
const SOURCE_SECTIONS = [CLOUD, `${section('信源引用排名')} li`]

/** The three dashboards of a brand with 100,000 answers on 90 days, 6 platforms and 10 competitors. */
export default async function openDashboards() {
  const amounts = { answers: 100_000, days: 90, competitors: 10, references: 3, lastDay: Date.now() - 10_000 }
  await withAnswers(amounts, async (db, file) => {
    enlargeNewestAnswers(db)
    new IndexAggregationService(analysisRepositories(db)).backfillIndices()
    db.close()
    const service = await startService({
      dataFolder: join(dirname(file), 'service'),
      pageOrigins: [PAGE_ORIGIN],
    })
    const desktop = new Desktop(dirname(file))
    try {
      await desktop.start()
      const { page } = await openWorkspace(desktop, service)
      await measureAll(page)
      await measureRequests(page)
    } finally {
      await desktop.stop()
      await service.stop()
    }
  })
}

/** Gives the answers on the first page of each list 100 KB of Markdown and 500 references. */
function enlargeNewestAnswers(db: Database) {
  const markdown = `${PARAGRAPH.repeat(Math.ceil(100_000 / Buffer.byteLength(PARAGRAPH)))}> 完`
  const { searchResultRefRepo } = analysisRepositories(db)
  const newest = db
    .prepare<[], string>('SELECT id FROM search_results ORDER BY completed_at DESC LIMIT 20')
    .pluck()
    .all()
  for (const id of newest) {
    db.prepare('UPDATE search_results SET result_content = ? WHERE id = ?').run(markdown, id)
    for (let r = 3; r < 500; r++)
      searchResultRefRepo.create({
        search_result_id: id,
        ref_url: `https://long.cn/${r}`,
        ref_title: '净水器横评',
      })
  }
}

async function measureAll(page: Page) {
  async function measure(name: string, button: string, expected: string[], undo?: () => Promise<unknown>) {
    const runs: Awaited<ReturnType<typeof measureClick>>[] = []
    for (let run = 0; run < (undo ? RUNS : 1); run++) {
      await undo?.()
      runs.push(await measureClick(page, button, expected))
    }
    const [time, window, main] = (['time', 'window', 'main'] as const).map(key =>
      median(runs.map(run => run[key])),
    )
    report(name, `${time} ms; longest stall ${window} ms in the window, ${main} ms in the main process`)
  }
  const leaveTab = () => page.locator(tab('browser')).click()
  const closeDialog = () => page.keyboard.press('Escape')

  for (const [id, expected] of [
    ['insight', [TREND]],
    ['emotion', EMOTION_SECTIONS],
    ['preference', SOURCE_SECTIONS],
  ] as const) {
    await measure(`${id}, 7 days, first time with its code`, tab(id), [...expected])
    await page.locator('::-p-text(近 90 天)').click()
    await measure(`${id}, 90 days`, tab(id), [...expected], leaveTab)
  }

  await measureClick(page, tab('insight'), [TREND])
  const card = (position: number) => `${section('品牌指数总览')} .grid > :nth-child(${position}) > button`
  await measure('another card', card(1), [section('品牌/产品提及次数')], () => page.click(card(2)))
  const record = `${section('记录类型')} li button`
  await measure('100 KB of Markdown, first screen', record, ['article h3'], closeDialog)
  await measure('100 KB of Markdown, all of it', record, ['article blockquote'], closeDialog)

  await closeDialog()
  await measureClick(page, tab('emotion'), EMOTION_SECTIONS)
  const keywords = (position: number) => `${section('情感关键词云')} button:nth-child(${position})`
  await measure('cloud of 100 keywords', keywords(1), [`${CLOUD}[style*=chart-3]`], () =>
    page.click(keywords(2)),
  )
  await measure(
    '500 references beside 100 KB of Markdown',
    `${section('情感回答')} li button`,
    ['aside li:nth-child(500)'],
    closeDialog,
  )
}

/** Sends each request of the dashboards over 90 days, and meanwhile asks the main process for something trivial. */
async function measureRequests(page: Page) {
  await page.keyboard.press('Escape')
  await page.locator(tab('browser')).click()
  const results = await page.evaluate(async brandId => {
    const { brandIndex, emotion, preferenceIndex, platforms } = electronAPI
    const endTime = Math.floor(Date.now() / 1000)
    const query = { brandId, startTime: endTime - 89 * 86_400, endTime }
    const requests = {
      'mentions: overview': () => brandIndex.overview(query),
      'mentions: competitors': () => brandIndex.competitorCompar(query),
      'mentions: records': () => brandIndex.mentionRecords(query),
      'emotions: overview': () => emotion.overview(query),
      'emotions: trend': () => emotion.exponentialTrend(query),
      'emotions: keywords': () => emotion.keywordCloud(query),
      'emotions: platforms': () => emotion.platformCompare(query),
      'emotions: competitors': () => emotion.competitorRank(query),
      'emotions: answers': () => emotion.answers(query),
      'sources: overview': () => preferenceIndex.overview(query),
      'sources: distribution': () => preferenceIndex.sourceDistribution(query),
      'sources: ranking': () => preferenceIndex.websiteRank(query),
      'sources: articles': () => preferenceIndex.websiteDetail({ ...query, channelId: 'channel-7' }),
    }
    await new Promise(done => setTimeout(done, 1000)) // Lets the window finish drawing.
    const results = []
    for (const [name, request] of Object.entries(requests)) {
      const start = performance.now()
      let time = 0
      const reply = request().finally(() => (time = performance.now() - start))
      let stall = 0
      while (!time) {
        const asked = performance.now()
        await platforms.list()
        stall = Math.max(stall, performance.now() - asked)
      }
      const { error } = await reply
      if (error) throw new Error(`${name}: ${error.message}`)
      results.push({ name, time, stall })
    }
    return results
  }, BRAND_ID)
  for (const { name, time, stall } of results)
    report(
      `${name}, 90 days`,
      `${time.toFixed(0)} ms; the main process replies within ${stall.toFixed(0)} ms`,
    )
}

/** Returns the time from a click to the frame that shows all expected elements, and the longest stalls meanwhile. */
const measureClick = (page: Page, button: string, expected: string[]) =>
  page.evaluate(
    async (button, expected) => {
      const nextTask = () => new Promise(done => setTimeout(done))
      const ping = () => electronAPI.platforms.list()
      // Lets the previous step finish.
      await ping()
      await new Promise(done => setTimeout(done, 1000))

      let isDrawn = false
      const gapsOf = async (wait: () => Promise<unknown>) => {
        const gaps: [start: number, end: number][] = []
        while (!isDrawn) {
          const start = performance.now()
          await wait()
          gaps.push([start, performance.now()])
        }
        return gaps
      }
      const watching = Promise.all([gapsOf(nextTask), gapsOf(() => ping().then(nextTask))])
      const start = performance.now()
      document.querySelector<HTMLElement>(button)!.click()
      do await new Promise(requestAnimationFrame)
      while (!expected.every(selector => document.querySelector(selector)))
      await nextTask()
      const time = performance.now() - start
      isDrawn = true

      const [windowGaps, replyGaps] = await watching
      // A reply is also late while the window is busy, which is no stall of the main process.
      const windowBusy = (from: number, to: number) =>
        windowGaps.reduce(
          (sum, [a, b]) => sum + (b - a > 10 ? Math.max(0, Math.min(b, to) - Math.max(a, from)) : 0),
          0,
        )
      return {
        time,
        window: Math.max(...windowGaps.map(([from, to]) => to - from)),
        main: Math.max(...replyGaps.map(([from, to]) => to - from - windowBusy(from, to))),
      }
    },
    button,
    expected,
  )
