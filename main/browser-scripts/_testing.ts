import puppeteer from 'puppeteer-core'
import { afterAll } from 'vitest'
import { findBrowser } from '../../runtime/engine/find-browser.mjs'

/** Opens a page in a real browser for one test file. The page can show any content under any URL. */
export async function openTestPage() {
  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    args: ['--no-sandbox'],
    defaultViewport: { width: 800, height: 600 },
  })
  afterAll(() => browser.close())
  const page = await browser.newPage()
  let html = ''
  await page.setRequestInterception(true)
  page.on('request', request => {
    const body = request.frame() === page.mainFrame() ? html : ''
    return request.respond({ contentType: 'text/html; charset=utf-8', body })
  })
  return {
    page,
    async show(body: string, url = 'https://site.test/') {
      html = `<!doctype html><style>body { margin: 0 }</style>${body}`
      await page.goto(url)
    },
    /** Runs a page script as the main process does. */
    call: <Result>(script: string, args: object = {}) =>
      page.evaluate(`${script}; pageScript(${JSON.stringify(args)})`) as Promise<Result>,
    run: (script: string) => page.evaluate(script),
  }
}
