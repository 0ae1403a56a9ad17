import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import puppeteer from 'puppeteer-core'
import { findBrowser } from '../../runtime/engine/find-browser.mjs'

/** Opens the baseline for window benchmarks: the browser alone, with one page in a plain window. */
export async function openBareBrowser(url: string, profile: string, display: string) {
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
  const child = spawn(
    findBrowser()!,
    [`--app=${url}`, `--user-data-dir=${profile}`, '--remote-debugging-port=0', '--no-first-run', ...asRoot],
    { stdio: 'ignore', env: { ...process.env, DISPLAY: display } },
  )
  const port = join(profile, 'DevToolsActivePort')
  while (!existsSync(port) || !readFileSync(port, 'utf8').includes('\n')) await delay(20)
  const browserURL = `http://127.0.0.1:${readFileSync(port, 'utf8').split('\n')[0]}`
  const browser = await puppeteer.connect({ browserURL, defaultViewport: null })
  const findPage = () => browser.targets().find(target => target.url() === url)
  while (!findPage()) await delay(20)
  const page = (await findPage()!.page())!
  // The target reports the URL before the page has navigated to it.
  await page.waitForFunction((url: string) => location.href === url, {}, url)
  return { child, browser, page }
}
