import { rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { buildProgram } from '../e2e/support/build-program'
import { Desktop } from '../e2e/support/desktop'
import { openBareBrowser } from './support/bare-browser'
import { median } from './support/figures'
import { report } from './support/report'

const RUNS = 7

/** Measures the time from starting a minimal application on the runtime until its page is first painted. */
export default async function openWindow() {
  const program = await buildProgram('windows')
  const desktop = new Desktop('', program)
  await desktop.start()
  const ours: number[] = []
  let html = ''
  for (let run = 0; run < RUNS; run++) {
    const start = Date.now()
    const { page, process, exited } = await desktop.open()
    ours.push((await firstPaint(page)) - start)
    html = await page.content()
    process.kill()
    await exited
  }

  const server = createServer((_, reply) => reply.setHeader('Content-Type', 'text/html').end(html))
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const bare: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const profile = join(desktop.folder, 'bare')
    rmSync(join(profile, 'DevToolsActivePort'), { force: true })
    const start = Date.now()
    const { child, browser, page } = await openBareBrowser(url, profile, desktop.display)
    bare.push((await firstPaint(page)) - start)
    await Promise.all([new Promise(done => child.on('exit', done)), browser.close()])
  }
  server.close()
  await desktop.stop()
  rmSync(dirname(program), { recursive: true })
  report('start to first paint of the window', `${median(ours)} ms`)
  report('a bare browser window on the same page', `${median(bare)} ms`)
}

const firstPaint = (page: Page) =>
  page.evaluate(async () => {
    const first = () => performance.getEntriesByName('first-contentful-paint')[0]
    while (!first()) await new Promise(done => setTimeout(done, 20))
    return performance.timeOrigin + first().startTime
  })
