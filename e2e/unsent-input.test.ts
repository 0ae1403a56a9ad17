import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { PAGE_ORIGIN } from '../runtime/types'
import { startTestService } from '../service/testing'
import { storeConfiguredBrand } from './support/configured-brand'
import { openWorkspace } from './support/open-workspace'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
const COMPOSER = '[data-tour=composer] [contenteditable=true]'
const DESCRIPTION = '[role=dialog] textarea'
const PROMPT = '[role=dialog] textarea[rows="6"]'

test('what the user has typed is there after the application was killed, closed or reloaded, or had hung', async () => {
  await storeConfiguredBrand(desktop.userDataDir, 6)
  const service = await startTestService({ pageOrigins: [PAGE_ORIGIN] })
  const { openAgain, ...application } = await openWorkspace(desktop, service)
  let page: Page = application.page

  const typeInto = async (selector: string, text: string) => {
    await (await page.waitForSelector(selector))!.click()
    desktop.xdotool('key', 'ctrl+End')
    desktop.xdotool('type', text)
    await expect.poll(() => textOf(selector)).toContain(text.trim())
  }
  // Waits until a dialog that is opening has come to rest.
  const click = (selector: string) => page.locator(selector).click()
  const closeDialog = async () => {
    await click('[role=dialog] [data-dialog-close]')
    // It would take the next click while it fades out.
    await page.waitForSelector('[role=dialog]', { hidden: true })
  }
  const textOf = (selector: string) =>
    page
      .waitForSelector(selector)
      .then(found => found!.evaluate(e => (e as HTMLTextAreaElement).value ?? e.textContent))

  await typeInto(COMPOSER, 'one ')
  await click('[data-tab=brand-config]')
  await click('section[aria-label=产品配置] [aria-label=编辑]')
  await typeInto(DESCRIPTION, ' described')
  await delay(1000)
  await desktop.endProcesses()
  page = (await openAgain()).page
  await expect.poll(() => textOf(COMPOSER)).toBe('one')
  await click('[data-tab=brand-config]')
  expect(await textOf(DESCRIPTION)).toMatch(/ described$/)
  await closeDialog()

  await click('[data-tab=cron]')
  await click('[role=tabpanel] [aria-label=编辑任务]')
  await typeInto(PROMPT, ' prompted')
  await page.reload()
  await expect.poll(() => textOf(COMPOSER)).toBe('one')
  await click('[data-tab=cron]')
  expect(await textOf(PROMPT)).toMatch(/ prompted$/)
  await closeDialog()

  await typeInto(COMPOSER, ' two')
  await desktop.press('alt+F4')
  await expect.poll(() => desktop.processes()).toEqual([])
  page = (await openAgain()).page
  await expect.poll(() => textOf(COMPOSER)).toBe('one two')

  await typeInto(COMPOSER, ' three')
  const isBack = page.waitForNavigation({ timeout: 60_000 })
  await page.evaluate(() => {
    setTimeout(() => {
      for (;;);
    })
  })
  await isBack
  await expect.poll(() => textOf(COMPOSER)).toBe('one two three')
})
