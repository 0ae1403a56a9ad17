import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { storeConfiguredBrand } from '../e2e/support/configured-brand'
import { Desktop } from '../e2e/support/desktop'
import { openWorkspace } from '../e2e/support/open-workspace'
import { PAGE_ORIGIN } from '../runtime/types'
import { startService } from '../service'
import { median } from './support/figures'
import { report } from './support/report'

const RUNS = 5
const QUESTIONS = 500
const EDIT_BUTTON = '[aria-label=编辑问题]'
const EDITOR = 'input[placeholder=请输入问题内容]'

/** The brand configuration tab with 5 products and 500 questions. */
export default async function brandConfig() {
  const desktop = new Desktop()
  await storeConfiguredBrand(desktop.userDataDir, QUESTIONS)
  const service = await startService({
    dataFolder: join(desktop.folder, 'service'),
    pageOrigins: [PAGE_ORIGIN],
  })
  try {
    await desktop.start()
    const { page } = await openWorkspace(desktop, service)
    const opening: number[] = []
    const saving: number[] = []
    for (let run = 0; run <= RUNS; run++) {
      await page.locator('[data-tab=cron]').click()
      await page.waitForSelector(EDIT_BUTTON, { hidden: true })
      opening.push(await measure(page, '[data-tab=brand-config]', EDIT_BUTTON, QUESTIONS))
      await page.click(EDIT_BUTTON)
      await page.type(EDITOR, '？')
      saving.push(await measure(page, EDITOR, EDITOR, 0))
    }
    report(
      'tab click to finished page',
      `${median(opening.slice(1))} ms; first time with its code ${Math.round(opening[0])} ms`,
    )
    report('Enter to closed editor', `${median(saving)} ms`)
  } finally {
    await desktop.stop()
    await service.stop()
  }
}

/** Clicks a button or presses Enter in a field, and returns the time until `awaited` is painted `count` times. */
const measure = (page: Page, control: string, awaited: string, count: number) =>
  page.$eval(
    control,
    async (element, awaited, count) => {
      const start = performance.now()
      element.dispatchEvent(
        element instanceof HTMLInputElement
          ? new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })
          : new MouseEvent('click', { bubbles: true }),
      )
      do await new Promise(requestAnimationFrame)
      while (document.querySelectorAll(awaited).length !== count)
      await new Promise(done => setTimeout(done))
      return performance.now() - start
    },
    awaited,
    count,
  )
