/*
 * Fills a data folder with two brands, their opportunities and a list of conversations, then
 * starts a local service with a scripted model and opens the application on that folder. The
 * measurements run in one window and build on each other: each leaves a brand, conversation or tab
 * open that a later one needs. Times are taken inside the page, from the action to the frame that
 * shows its result.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { Desktop } from '../e2e/support/desktop'
import { openWorkspace } from '../e2e/support/open-workspace'
import { getChatIndexPath } from '../main/base/user-data'
import { GeoOpportunitiesRepo } from '../main/db/geo-opportunities-repo'
import { insertBrand } from '../main/db/testing'
import { PAGE_ORIGIN } from '../runtime/types'
import { startService } from '../service'
import { startScriptedModel } from '../service/testing-model'
import { withAnswers } from './support/answers'
import { median } from './support/figures'
import { report } from './support/report'

const CONVERSATIONS = 1000
const OPPORTUNITIES = 300
const EXCHANGES = 30
const RUNS = 11
const BRAND_IDS = [crypto.randomUUID(), crypto.randomUUID()]
const ANSWER =
  '## 本周表现\n\n提及率是 **46.2%**，比上周高 5.1 个百分点，最该先补的是家长实测类的内容。\n\n- 问答数据\n- 引用来源\n\n'.repeat(
    5,
  )

/** Times what users do most in a full workspace: switching conversations, brands and tabs, and dragging a divider. */
export default async function useWorkspace() {
  await withAnswers({ answers: 0, days: 1, competitors: 0, references: 0, channels: 0 }, async (db, file) => {
    // Leaves only the two brands inserted below, whose ids the rest of the benchmark knows.
    db.exec('DELETE FROM brands')
    for (const [index, brand_id] of BRAND_IDS.entries()) {
      insertBrand(db, brand_id, `品牌${index}`)
      for (let i = 0; i < OPPORTUNITIES; i++)
        new GeoOpportunitiesRepo(db).create({ brand_id, type: 'opportunity', title: `机会${i}` })
    }
    db.close()

    const model = await startScriptedModel(() => ANSWER)
    const dataFolder = join(dirname(file), 'service')
    const service = await startService({ dataFolder, pageOrigins: [PAGE_ORIGIN], settings: model.settings })
    const account = await service.signUp('owner')
    // The path depends on the account's id, so signing up comes first. The application starts
    // later and finds the list in place.
    writeConversations(getChatIndexPath(dirname(file), account.accountId))
    const site = createServer((_, response) =>
      response.end(
        '<!doctype html><h1></h1><script>setInterval(() => document.body.firstChild.append(1), 50)</script>',
      ),
    )
    await new Promise<void>(done => site.listen(0, '127.0.0.1', done))
    const desktop = new Desktop(dirname(file))
    await desktop.start()
    try {
      const { page } = await openWorkspace(desktop, { url: service.url, signUp: async () => account })
      await measure(page, `http://127.0.0.1:${(site.address() as AddressInfo).port}`)
    } finally {
      await desktop.stop()
      site.close()
      await Promise.all([service.stop(), model.stop()])
    }
  })
}

function writeConversations(file: string) {
  const rows = BRAND_IDS.flatMap((brandId, brand) =>
    Array.from({ length: CONVERSATIONS }, (_, index) => {
      // Each conversation is an hour older than the one before it: index 0 is one hour old, index
      // 999 is 1000 hours old.
      const createdAt = new Date(Date.now() - (index + 1) * 3_600_000).toISOString()
      // The selectors in `measure` find conversations by this title: `对话1-0` is the newest one of
      // the second brand.
      const title = `对话${brand}-${index}`
      return {
        threadId: crypto.randomUUID(),
        title,
        brandId,
        source: 'user',
        createdAt,
        updatedAt: createdAt,
      }
    }),
  )
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, JSON.stringify(rows))
}

async function measure(page: Page, siteUrl: string) {
  const openBrand = (brand: number): Step => ({
    hash: `/brand/${BRAND_IDS[brand]}`,
    until: `nav [title=对话${brand}-0]`,
  })
  // Every run ends on the second step, so the second brand stays open. `openChat` relies on that,
  // as its titles start with `对话1-`.
  const brands = await timeSteps(page, openBrand(0), openBrand(1))
  report(
    `switch brands, ${CONVERSATIONS} conversations and ${OPPORTUNITIES} opportunities each`,
    `${brands} ms`,
  )

  const openChat = (index: number, until: string): Step => ({ click: `nav [title=对话1-${index}]`, until })
  // Each call waits for its answer before the next question, so 30 rounds give the 60 messages
  // named in the report.
  for (let i = 1; i <= EXCHANGES; i++) await ask(page, i)
  const longChat = openChat(0, 'main .markdown h2')
  await page.click('nav [title=对话1-1]')
  // Waits until the long conversation's answers are gone. Otherwise `ask` would count them and
  // return before the new answer exists.
  await page.waitForSelector('main .markdown', { hidden: true })
  await ask(page, 1)
  // No question is ever asked in this conversation. The selector also rules out a spinner, so a
  // view that is still loading does not pass for an empty one.
  const emptyChat = openChat(2, 'main:not(:has(.markdown, [data-slot=spinner]))')
  report(
    'switch to a short conversation',
    `${await timeSteps(page, emptyChat, openChat(1, longChat.until))} ms`,
  )
  report(`switch to one of ${2 * EXCHANGES} messages`, `${await timeSteps(page, emptyChat, longChat)} ms`)

  const browserTab: Step = { click: '[data-tab=browser]', until: '[role=tabpanel] [role=toolbar]' }
  const cronTab: Step = { click: '[data-tab=cron]', until: '[role=tabpanel] [role=switch]' }
  // The time is dropped. This run is here to leave the browser tab open beside the long
  // conversation while the divider moves.
  await timeSteps(page, cronTab, browserTab)
  report('divider dragged beside that conversation', `${await dragFrames(page)} frames/s`)
  // The page adds text every 50 ms, so the second drag competes with content that keeps changing.
  await page.evaluate(url => electronBrowserAPI.navigate({ url }), siteUrl)
  report('the same with a live page in the browser tab', `${await dragFrames(page)} frames/s`)
  report('tab click to the browser tab', `${await timeSteps(page, cronTab, browserTab)} ms`)
}

/**
 * `count` is the total of answers expected in the open conversation, including earlier ones, not
 * the number to add. The line break at the end of the typed text sends the question.
 */
async function ask(page: Page, count: number) {
  await page.waitForSelector('main [aria-label=发送]')
  await page.type('[contenteditable=true]', `问题${count}\n`)
  // Counts each answer once, although the scripted text repeats its heading five times. The
  // missing spinner shows that the reply has ended, not just begun.
  await page.waitForFunction(
    count =>
      document.querySelectorAll('main .markdown:has(h2)').length >= count &&
      !document.querySelector('nav [data-slot=spinner]'),
    {},
    count,
  )
}

/** Something to do, and the selector that matches once its result shows. */
interface Step {
  hash?: string
  click?: string
  until: string
}

/** Takes the two steps in turn. Returns the median time from the second one's start to the frame that shows it. */
async function timeSteps(page: Page, away: Step, back: Step) {
  const take = (step: Step) =>
    page.evaluate(async ({ hash, click, until }) => {
      const start = performance.now()
      if (hash) location.hash = hash
      if (click) document.querySelector<HTMLElement>(click)!.click()
      // Waits at least one frame, even if the selector matches at once, and then checks once per
      // frame.
      do await new Promise(requestAnimationFrame)
      while (!document.querySelector(until))
      // Animation callbacks run before the frame is painted. The timeout lets the painting happen
      // before the clock is read.
      await new Promise(painted => setTimeout(painted))
      return performance.now() - start
    }, step)
  const times = []
  for (let i = 0; i < RUNS; i++) {
    // Not timed, but needed: without leaving first, the second step would find its result already
    // on the page.
    await take(away)
    times.push(await take(back))
  }
  return median(times)
}

/** Moves the left divider once per frame, which changes the width of the chat each time. */
const dragFrames = (page: Page) =>
  page.evaluate(async () => {
    const FRAMES = 120
    const divider = document.querySelector('[aria-label=调整左侧面板宽度]')!
    const point = (type: string, clientX: number) =>
      divider.dispatchEvent(new PointerEvent(type, { clientX, bubbles: true }))
    point('pointerdown', 300)
    const start = performance.now()
    for (let frame = 1; frame <= FRAMES; frame++) {
      // Goes from 299 in the first frame down to 240 in frame 60 and back up to 300 in frame 120.
      // Each move is one pixel, so no two frames in a row have the same position.
      point('pointermove', 240 + Math.abs(FRAMES / 2 - frame))
      await new Promise(requestAnimationFrame)
      await new Promise(painted => setTimeout(painted))
    }
    point('pointerup', 300)
    // 120 frames in 2000 ms give 60 frames per second.
    return Math.round((FRAMES * 1000) / (performance.now() - start))
  })
