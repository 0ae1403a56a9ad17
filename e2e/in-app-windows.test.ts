import { rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { buildProgram } from './support/build-program'
import { useDesktop } from './support/use-desktop'

// The engine for external pages only starts with the first URL, which takes time.
const slow = { timeout: 30_000 }
const program = await buildProgram('in-app-windows')
const desktop = useDesktop(program)
const site = createServer(({ url }, response) => {
  if (url === '/sign-in') return response.writeHead(302, { location: '/leave' }).end()
  if (url === '/leave')
    return response.writeHead(302, { location: 'velmora://auth/callback?code=a&state=b' }).end()
  response.setHeader('content-type', 'text/html')
  const link = url === '/third' ? 'href="#part"' : 'href="/second" target="_blank"'
  const advertisement = url === '/page' ? '<script>open("/advertisement")</script>' : ''
  response.end(`<title>${url!.split('?')[0]}</title><a ${link}>next</a>${advertisement}`)
})
beforeAll(() => new Promise<void>(done => site.listen(0, '127.0.0.1', done)))
afterAll(() => {
  site.close()
  rmSync(dirname(program), { recursive: true })
})

test("without a system browser, sign-in and a page with a toolbar open in the application's own windows", async () => {
  const SITE = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  const { output, browser } = await desktop.connect({ SITE, PATH: desktop.pathWithoutBrowser() })
  await expect.poll(output, slow).toContain('signed in a b')

  const titled = async (title: string) => {
    for (const page of await browser.pages()) if ((await page.title().catch(() => '')) === title) return page
  }
  await expect.poll(() => titled('/page'), slow).toBeTruthy()
  await (await titled('/page'))!.click('web-view', { offset: { x: 20, y: 20 } })
  await expect.poll(() => titled('/second'), slow).toBeTruthy()
  expect(await titled('/advertisement')).toBeUndefined()
  for (const title of ['/page', '/second']) await (await titled(title))!.close()

  let page!: Page
  const findToolbar = async () => {
    for (page of await browser.pages()) if (await page.$('#url-input').catch(() => null)) return true
  }
  await expect.poll(findToolbar, slow).toBe(true)
  const address = () => page.$eval('#url-input', input => (input as HTMLInputElement).value)
  await expect.poll(address, slow).toBe(`${SITE}/first?a=%22%3Cb%3E%22&c=1`)

  await expect.poll(() => page.title(), slow).toBe('/first')
  await page.click('#content', { offset: { x: 20, y: 20 } })
  await expect.poll(address, slow).toBe(`${SITE}/second`)
  await expect.poll(() => page.title(), slow).toBe('/second')
  await page.click('#back-btn')
  await expect.poll(() => page.title(), slow).toBe('/first')
  await page.type('#url-input', ' ')
  await page.$eval('#url-input', (input, url) => ((input as HTMLInputElement).value = url), ` ${SITE}/third `)
  await page.keyboard.press('Enter')
  await expect.poll(() => page.title(), slow).toBe('/third')
  await page.click('#content', { offset: { x: 20, y: 20 } })
  await expect.poll(address, slow).toBe(`${SITE}/third#part`)
  await page.focus('#url-input')
  await page.$eval('#content', view =>
    view.addEventListener('did-fail-load', event => (document.title = (event as CustomEvent).detail.url)),
  )
  await page.$eval('#url-input', input => ((input as HTMLInputElement).value = '127.0.0.1:1'))
  await page.keyboard.press('Enter')
  await expect.poll(() => page.title(), slow).toBe('https://127.0.0.1:1')
  await page.click('#close-btn')
  await expect.poll(() => page.isClosed(), slow).toBe(true)
})
