import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()

test('the window stays on its page: no reload, no developer tools, no navigation to another site', async () => {
  const opened = join(desktop.folder, 'opened')
  writeFileSync(join(desktop.folder, 'xdg-open'), `#!/bin/sh\necho "$1" >> ${opened}`, { mode: 0o755 })
  const { browser, page, process, exited } = await desktop.open({
    PATH: `${desktop.folder}:${globalThis.process.env.PATH}`,
  })
  await page.evaluate(() => void Object.assign(globalThis, { stays: true }))
  const pages = (await browser.targets()).length

  const runsInlineScript = await page.evaluate(
    () =>
      new Promise(resolve => {
        document.body.insertAdjacentHTML('beforeend', '<img src="data:," onerror="this.title = 1">')
        const image = document.body.lastElementChild as HTMLElement
        image.addEventListener('error', () => resolve(image.title !== ''))
      }),
  )
  expect(runsInlineScript).toBe(false)

  await desktop.press('F5', 'F12', 'ctrl+r', 'ctrl+shift+r', 'ctrl+shift+i')
  const foreign = ['https://other.test/', `${new URL(page.url()).origin}.other.test/`, 'file:///etc/hostname']
  for (const url of foreign) await page.evaluate(url => location.assign(url), url).catch(() => {})
  await page.evaluate(() => new Promise(done => setTimeout(done, 300)))
  expect(await page.evaluate(() => 'stays' in globalThis)).toBe(true)
  expect((await browser.targets()).length).toBe(pages)

  await page.evaluate(() => void open('https://other.test/new'))
  await expect
    .poll(() => existsSync(opened) && readFileSync(opened, 'utf8'), { timeout: 10_000 })
    .toBe('https://other.test/new\n')

  process.kill('SIGTERM')
  await exited
  const audit = readFileSync(join(desktop.userDataDir, 'security-audit.log'), 'utf8')
  const records = audit
    .trim()
    .split('\n')
    .map(line => JSON.parse(line))
  // The engine reports a blocked file separately from a blocked URL, so the order of the records varies.
  expect(records.map(({ type, details }) => `${type} ${details.url}`).sort()).toEqual(
    foreign.map(url => `navigation_blocked ${url}`).sort(),
  )
})
