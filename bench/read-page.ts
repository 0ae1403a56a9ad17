/*
 * Serves two generated pages from a local server, drives a built test program over its host
 * channel against them, and then lets Playwright take accessibility snapshots of the same pages
 * for comparison. The program reports its own timings, which `duration` reads back, while the
 * Playwright figures are taken around each call. Both go through `repeat`, which reduces five runs
 * to a median. The desktop is stopped before the second browser starts, and the figures are
 * printed together at the end.
 */
import { rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { chromium } from 'playwright-core'
import { buildProgram } from '../e2e/support/build-program'
import { Desktop } from '../e2e/support/desktop'
import { findBrowser } from '../runtime/engine/find-browser.mjs'
import { median } from './support/figures'
import { report } from './support/report'

const RUNS = 5
/** The deliberate pauses within a click, which imitate a person and give pages time to react. */
const PAUSES_MS = 670

const answer = (i: number) =>
  `<section><h2>回答 ${i}</h2><p>这款<b>帐篷</b>防水，<a href="/s/${i}">来源</a>。</p><ul><li>轻</li><li>稳</li></ul><button>赞</button></section>`
/**
 * Each answer holds nine elements, so 2223 of them make 20,007, not counting the few around them.
 */
const longPage = `<title>长</title><article>${Array.from({ length: 2223 }, (_, i) => answer(i)).join('')}</article>`
const table = '<table><tr><th>名称</th><th>价格</th></tr><tr><td>帐篷</td><td>899</td></tr></table>'
/**
 * The cut counts characters, not bytes, and is only an upper bound: the 4000 blocks come to about
 * 822,000 characters, or roughly 0.99 MB once encoded as UTF-8.
 */
const heavyPage = `<title>重</title><article>${Array.from({ length: 4000 }, (_, i) => answer(i) + table)
  .join('')
  .slice(0, 1_000_000)}</article>`

/** Measures how fast automation snapshots a long page, extracts a heavy one, and clicks. */
export default async function readPage() {
  const site = createServer(({ url }, response) => {
    response.setHeader('content-type', 'text/html; charset=utf-8')
    response.end(url === '/long' ? longPage : heavyPage)
  })
  // Port 0 lets the system pick a free port, so the address can be read only once the server
  // listens.
  await new Promise<void>(done => site.listen(0, '127.0.0.1', done))
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`

  const program = await buildProgram('embedded-page')
  const desktop = new Desktop('', program)
  await desktop.start()
  const { page, process, exited } = await desktop.open({
    BUILT_PROGRAM: join(import.meta.dirname, '../out/main'),
  })
  const ask = (channel: string, value?: unknown) =>
    page.evaluate((channel, value) => (globalThis as any).host.invoke(channel, value), channel, value)
  /** Returns the duration that the test program itself reports. */
  const duration = async (method: string, ...args: unknown[]) => {
    // The answer is dropped. The `find` below takes the first `track` entry, so one left over from
    // an earlier run would be returned in place of this run's.
    await ask('told')
    const { error } = await ask('host', [method, ...args])
    if (error) throw new Error(`${method}: ${error.message}`)
    // An entry has its kind first and its payload third. If the method tracked nothing, this line
    // throws.
    return (await ask('told')).find(([kind]: unknown[]) => kind === 'track')[2].duration_ms as number
  }
  const repeat = async (work: () => Promise<number>) => {
    const times: number[] = []
    for (let run = 0; run < RUNS; run++) times.push(await work())
    return median(times)
  }
  await ask('host', ['ensureOpen', `${address}/long`])
  const elements = (await ask('host', ['evaluateInPage', '() => document.querySelectorAll("*").length'])).data
  const snapshot = await repeat(() => duration('agentSnapshot'))
  const click = await repeat(() => duration('agentClick', '2'))
  await ask('host', ['ensureOpen', `${address}/heavy`])
  const extraction = await repeat(() => duration('agentExtract'))
  process.kill()
  await exited
  await desktop.stop()

  const browser = await chromium.launch({ executablePath: findBrowser() })
  const yardstick = await browser.newPage()
  const accessibility = async (path: string) => {
    await yardstick.goto(address + path)
    return repeat(async () => {
      const start = performance.now()
      // A timeout of 0 switches off Playwright's time limit, so a slow snapshot is measured
      // instead of aborted. The page was loaded before the clock started.
      await yardstick.locator('body').ariaSnapshot({ timeout: 0 })
      return performance.now() - start
    })
  }
  const ofLong = await accessibility('/long')
  const ofHeavy = await accessibility('/heavy')
  await browser.close()
  site.close()
  rmSync(dirname(program), { recursive: true })

  report(`snapshot of a page with ${elements} elements`, `${snapshot} ms`)
  report("Playwright's accessibility snapshot of it", `${ofLong} ms`)
  report('a page of 1 MB as Markdown', `${extraction} ms`)
  report("Playwright's accessibility snapshot of it", `${ofHeavy} ms`)
  // A median of 700 ms, for example, is reported as 30 ms.
  report('a click without its pauses', `${click - PAUSES_MS} ms`)
}
