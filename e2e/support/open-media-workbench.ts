import { setTimeout as delay } from 'node:timers/promises'
import type { Frame, Page } from 'puppeteer-core'
import type { ServiceOptions } from '../../service'
import type { Desktop } from './desktop'
import { openDocuments } from './open-documents'

const ARTICLE = '# 净水器怎么选\n\n先看滤芯寿命。\n\n<script>document.title = "ran"</script>\n'

/** Runs in the page. A button that has been replaced passes, so that the click fails and looks for it again. */
function isUncovered(button: Element) {
  button.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  const { x, y, width, height } = button.getBoundingClientRect()
  return !button.isConnected || button.contains(document.elementFromPoint(x + width / 2, y + height / 2))
}

/** Returns ways to work the topmost dialog as a user does. */
export function dialogControls(page: Page) {
  const see = (text: string) => page.waitForSelector(`::-p-text(${text})`)
  const press = async (name: string, within = '') => {
    // The backdrop of a dialog that is fading out would swallow the click.
    await page.waitForFunction(() => !document.querySelector('.fixed[data-state=closed]'))
    await page
      .locator(`${within} ::-p-aria([name="${name}"][role="button"])`.trim())
      .filter(isUncovered)
      .click()
  }
  return {
    see,
    press,
    card: (place: number) => `[aria-label=媒体列表] > li[aria-label]:nth-child(${place})`,
    /** Waits until the cashier can be used and returns its frame. */
    async cashier(): Promise<Frame> {
      const frame = await page.waitForFrame(frame => frame.url().endsWith('/practice-cashier'))
      await frame.waitForSelector('button')
      await page.waitForSelector('::-p-text(二维码生成中)', { hidden: true })
      return frame
    },
  }
}

/** A click that closely follows the closing of a dialog can miss the frame, so it is repeated until it arrives. */
export async function payIn(cashier: Frame) {
  const isPaid = () => cashier.detached || cashier.url().endsWith('/pay')
  for (const end = Date.now() + 20_000; !isPaid(); await delay(500)) {
    if (Date.now() > end) throw new Error('The cashier did not take the payment')
    // The click fails if an earlier one is just replacing the page.
    await cashier.click('button').catch(() => {})
  }
}

/** Starts the application with an open article, and returns the way from there into the media workbench. */
export async function openArticleForPlacement(desktop: Desktop, serviceOptions?: Partial<ServiceOptions>) {
  const application = await openDocuments(desktop, {}, serviceOptions)
  const { page } = application
  const controls = dialogControls(page)
  application.write('净水器怎么选.md', ARTICLE)
  await application.open('净水器怎么选.md')
  await controls.see('先看滤芯寿命')
  return {
    ...application,
    ...controls,
    async enterWorkbench() {
      await controls.press('发布')
      await page.locator('::-p-text(进入选品)').click()
      await page.waitForSelector(controls.card(1))
    },
  }
}
