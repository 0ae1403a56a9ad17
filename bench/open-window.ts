import { rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { buildProgram } from '../e2e/support/build-program'
import { Desktop } from '../e2e/support/desktop'
import { EDITOR } from '../e2e/support/open-conversation'
import { openBareBrowser } from './support/bare-browser'
import { median } from './support/figures'
import { report } from './support/report'
import { prepareWorkspace } from './support/workspace'

const RUNS = 7

export default async function openWindow() {
  await startMinimalProgram()
  await startIntoWorkspace()
}

/** Measures the time from starting a minimal application on the runtime until its page is first painted. */
async function startMinimalProgram() {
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
  report('the first against the second', `${(median(ours) / median(bare)).toFixed(2)} times`)
}

/** Measures the start of the whole application, with its local service, for a signed-in user who has a brand. */
async function startIntoWorkspace() {
  const desktop = new Desktop()
  await desktop.start()
  const model = await prepareWorkspace(desktop)
  const painted: number[] = []
  const usable: number[] = []
  const typed: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const start = Date.now()
    const { page, process, exited } = await desktop.open()
    await page.waitForSelector(`${EDITOR}[contenteditable=true]`)
    await page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))))
    usable.push(Date.now() - start)
    await page.focus(EDITOR)
    // What an earlier run has typed is still there.
    const draft = await page.$eval(EDITOR, editor => editor.textContent)
    await page.keyboard.press('a')
    await page.waitForFunction(
      (editor, draft) => document.querySelector(editor)!.textContent !== draft,
      {},
      EDITOR,
      draft,
    )
    typed.push(Date.now() - start)
    painted.push((await firstPaint(page)) - start)
    process.kill()
    await exited
  }
  await Promise.all([model.stop(), desktop.stop()])
  report('start of the whole application to first paint', `${median(painted)} ms`)
  report('start to a workspace whose composer takes input', `${median(usable)} ms`)
  report('start until a key typed there shows', `${median(typed)} ms`)
}

const firstPaint = (page: Page) =>
  page.evaluate(async () => {
    const first = () => performance.getEntriesByName('first-contentful-paint')[0]
    while (!first()) await new Promise(done => setTimeout(done, 20))
    return performance.timeOrigin + first().startTime
  })
