import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { LIMITS } from '../common/limits'
import { PAGE_ORIGIN } from '../runtime/types'
import { type RunningService, startService } from '../service'
import { brandId, storeConfiguredBrand } from './support/configured-brand'
import { openWorkspace } from './support/open-workspace'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
let service: RunningService
let application: Awaited<ReturnType<typeof openWorkspace>>
let page: Page

beforeAll(async () => {
  await storeConfiguredBrand(desktop.userDataDir, 24)
  service = await startService({ dataFolder: join(desktop.folder, 'service'), pageOrigins: [PAGE_ORIGIN] })
  application = await openWorkspace(desktop, service)
  page = application.page
  // The sign-in page, which this test skips, fetches the service's platforms.
  await page.evaluate(() => electronBrowserAPI.syncWorkflowsNow())
  await page.locator('[data-tab=brand-config]').click()
})
afterAll(() => service.stop())

const BASIC = 'section[aria-label=基本信息]'
const PRODUCTS = 'section[aria-label=产品配置]'
const EDITOR = 'input[placeholder=请输入问题内容]'

const click = (selector: string) => page.locator(selector).click()
const disappears = (selector: string) => page.waitForSelector(selector, { hidden: true })
const isFocused = (selector: string) => page.waitForSelector(`${selector}:focus`)
const stored = () =>
  page.evaluate(async brandId => {
    const { brandQuestions, productQuestions } = (await electronAPI.questions.list({ brandId })).data!
    return {
      brand: (await electronAPI.brands.get(brandId)).data!,
      products: (await electronAPI.products.list({ brandId })).data!,
      questions: [...brandQuestions, ...productQuestions.flatMap(group => group.questions)],
    }
  }, brandId)

/** Presses Enter while an input method is composing the word, then commits the word. */
async function compose(word: string) {
  const session = await page.createCDPSession()
  await session.send('Input.imeSetComposition', { text: word, selectionStart: 0, selectionEnd: 0 })
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter' })
  await session.send('Input.insertText', { text: word })
}

test('a real brand does not start on the practice platform, so that it can still start on the first real one', async () => {
  await page.waitForSelector('[role=switch][aria-label=练习平台][aria-checked=false]')
  expect((await stored()).brand).toMatchObject({ enabled_platforms: [], platforms_initialized: false })
})

test('deleting one of five products removes its questions and makes room for one added by keyboard', async () => {
  await page.waitForSelector(`${PRODUCTS} header span > button:disabled`)
  await click(`${PRODUCTS} [aria-label=删除]`)
  await click('[role=dialog] footer button:last-child')
  await disappears('[role=dialog]')
  expect(await stored()).toMatchObject({ products: { length: 4 }, questions: { length: 20 } })

  await page.focus(`${PRODUCTS} header button:enabled`)
  await page.keyboard.press('Enter')
  await isFocused('[role=dialog] input')
  await page.keyboard.type('落地灯')
  // Escape closes only the list of industries.
  for (const key of ['Tab', 'Escape', 'ArrowUp', 'ArrowUp', 'Enter', 'Tab', 'Tab'] as const)
    await page.keyboard.press(key)
  await page.keyboard.type('F1,F2\n')
  await page.keyboard.press('Tab')
  await compose('阅读')
  await page.keyboard.type('灯')
  await page.keyboard.press('Tab')
  await page.keyboard.type('放在沙发旁边')
  for (const key of ['Tab', 'Tab', 'Enter'] as const) await page.keyboard.press(key)
  await disappears('[role=dialog]')
  expect((await stored()).products[4]).toMatchObject({
    name: '落地灯',
    industry: '娱乐',
    aliases: ['F1', 'F2'],
    keywords: ['阅读灯'],
  })
})

test('the inline editor survives its type list, an input method and a refused text', async () => {
  // An empty editor that closes under the pointer does not move the button away from the click.
  await click(`${BASIC} button:has(.lucide-plus)`)
  await isFocused(EDITOR)
  await click(`${BASIC} [aria-label=编辑问题]`)
  await click('[aria-label=问题类型]')
  await click('[role=option]:last-child')
  await isFocused(EDITOR)
  await page.$eval(EDITOR, input => input.select())
  await compose('问题')
  await page.keyboard.type(' 0\n')
  await page.waitForSelector(`${BASIC} [role=alert]`)
  await isFocused(EDITOR)
  await page.keyboard.type('0\n')
  await isFocused(`${BASIC} [aria-label=编辑问题]`)

  const { questions } = await stored()
  expect(questions[0]).toMatchObject({ question_content: '问题 00', question_type: 2 })
  expect(questions).toHaveLength(20)
})

test('a press on the text of a question survives the editor that has just closed there', async () => {
  await click(`${BASIC} [aria-label=编辑问题]`)
  await isFocused(EDITOR)
  const clickInRow = async (selector: string) => {
    const { x, y } = await (await page.$(`${BASIC} ${selector}`))!.clickablePoint()
    return () => page.mouse.click(x, y)
  }
  const clicks = [await clickInRow('li [aria-label=取消]'), await clickInRow('[aria-label=问题类型]')]
  await Promise.all(clicks.map(click => click())) // Both reach the page before its next frame.
  await isFocused(`${BASIC} [aria-label=编辑问题]`)
})

test('the largest logo and platforms that were turned off survive a restart', async () => {
  const logo = Buffer.alloc(LIMITS.MAX_LOGO_SIZE, ' ')
  readFileSync(join(import.meta.dirname, '../common/logo.svg')).copy(logo)
  const path = join(desktop.folder, 'logo.svg')
  writeFileSync(path, logo)

  // The second press of a double click lands on the backdrop.
  await page.locator(`${BASIC} header button`).click({ count: 2 })
  await isFocused('[role=dialog] input')
  await (await page.waitForSelector('[role=dialog] input[type=file]'))!.uploadFile(path)
  await page.waitForSelector('[role=dialog] img')
  await page.type('[placeholder^=输入关键词]', '护眼台灯')
  await click('[role=dialog] [type=submit]')
  await disappears('[role=dialog]')
  for (const isOn of [true, false]) {
    await click('[role=switch]')
    await page.waitForSelector(`[role=switch][aria-checked=${isOn}]`)
  }

  application.process.kill()
  await application.exited
  page = (await desktop.open({ VELMORA_SERVICE_URL: service.url })).page
  await click('[data-tab=brand-config]')
  await page.waitForSelector('[role=switch][aria-checked=false]')
  const image = await page.waitForSelector(`${BASIC} img`)
  expect(await image!.evaluate(image => atob(image.src.split(',')[1]).length)).toBe(logo.length)
  expect((await stored()).brand).toMatchObject({
    keywords: ['护眼台灯'],
    enabled_platforms: [],
    platforms_initialized: true,
  })
})
