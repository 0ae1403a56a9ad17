/*
 * Serves a generated chat page to a headless browser and times the application's own page scripts
 * on it, each followed where possible by a Playwright call that does similar work. The snapshot
 * and the source list are fetched once beforehand: the element search works on that snapshot, and
 * the list's length goes into a label. Each figure is the median of nine runs.
 */
import { chromium } from 'playwright-core'
import { log } from '../main/base/log'
import pageAnomaly from '../main/browser-scripts/page-anomaly.ts?page-script'
import references from '../main/browser-scripts/references.ts?page-script'
import type { PageSnapshot } from '../main/browser-scripts/snapshot'
import snapshot from '../main/browser-scripts/snapshot.ts?page-script'
import { findElement } from '../main/search/steps/find-element'
import { findBrowser } from '../runtime/engine/find-browser.mjs'
import { median } from './support/figures'
import { report } from './support/report'

const RUNS = 9

const card = (i: number) =>
  `<li><a class="source" href="https://site${i}.com/a"><b class="title">净水器选购指南（${i}）</b><time>2024-05-06</time><p class="desc">滤芯、流速与售后</p></a></li>`
const message = (i: number) =>
  `<div class="message dialogue"><p>回答 <b>${i}</b>：看滤芯寿命</p><button>赞</button></div>`
const html = `<title>聊天</title><ol class="sources">${Array.from({ length: 200 }, (_, i) => card(i)).join('')}</ol>
  ${Array.from({ length: 1000 }, (_, i) => message(i)).join('')}<textarea id="question" placeholder="问点什么"></textarea>`

/** Measures the checks that a workflow repeats on a long conversation, against Playwright's nearest equivalent. */
export default async function watchPage() {
  log.transports.console.level = false
  const browser = await chromium.launch({ executablePath: findBrowser() })
  const page = await browser.newPage()
  // Answers every request from memory, so the address below needs no network. It must be in place
  // before the page is opened.
  await page.route('**', route => route.fulfill({ contentType: 'text/html; charset=utf-8', body: html }))
  await page.goto('https://chat.test/')
  // Sends the whole script with each call and then runs the `pageScript` it defines, so the times
  // include transfer and parsing. Arguments travel as JSON.
  const call = (script: string, args = {}) => page.evaluate(`${script}; pageScript(${JSON.stringify(args)})`)
  // Awaits the result, so it takes both plain functions such as `findElement` and calls to the
  // browser.
  const timeOf = async (work: () => unknown) => {
    const times: number[] = []
    for (let run = 0; run < RUNS; run++) {
      const start = performance.now()
      await work()
      times.push(performance.now() - start)
    }
    return `${median(times)} ms`
  }
  const seen = (await call(snapshot)) as PageSnapshot
  const elements = await page.evaluate(() => document.querySelectorAll('*').length)
  const cited = (await call(references, { selector: '.sources' })) as unknown[]

  report(`snapshot of ${elements} elements`, await timeOf(() => call(snapshot)))
  report("Playwright's accessibility snapshot", await timeOf(() => page.locator('body').ariaSnapshot()))
  // This text is nowhere in the page, so neither this search nor Playwright's can stop early at a
  // match.
  report('element in the snapshot', await timeOf(() => findElement(seen, { textMatch: 'nothing like it' })))
  report("Playwright's search by text", await timeOf(() => page.getByText('nothing like it').count()))
  report('what stands in the way', await timeOf(() => call(pageAnomaly)))
  report(`${cited.length} source cards`, await timeOf(() => call(references, { selector: '.sources' })))
  const texts = () => page.locator('.source').allInnerTexts()
  report("Playwright's texts of the cards", await timeOf(texts))
  await browser.close()
}
