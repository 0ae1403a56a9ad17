import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { PAGE_ORIGIN } from '../runtime/types'
import { startTestModel, startTestService } from '../service/testing'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()

const shown = (page: Page, text: string) =>
  page.waitForFunction(text => document.body.textContent.includes(text), {}, text)
const press = (page: Page, name: string) => page.locator(`::-p-aria(${name}[role="button"])`).click()
const layoutOf = (page: Page) =>
  page.evaluate(() => ({
    left: document.querySelector('nav')!.offsetWidth,
    tabs: [...document.querySelectorAll<HTMLElement>('[role=tab]')].map(tab => tab.dataset.tab),
  }))

async function pressOn(page: Page, selector: string) {
  const { x, y, width, height } = (await (await page.$(selector))!.boundingBox())!
  const middle = { x: x + width / 2, y: y + height / 2 }
  await page.mouse.move(middle.x, middle.y)
  await page.mouse.down()
  return middle
}

test('a new brand starts its conversation, a quit in mid-answer asks, and the layout survives a reload', async () => {
  const never = new Promise(() => {})
  const model = await startTestModel(['初始化完成', { text: '正在回答', holdUntil: never }], {
    withoutTools: '品牌初始化',
  })
  const service = await startTestService({ pageOrigins: [PAGE_ORIGIN], settings: model.settings })
  const env = { VELMORA_SERVICE_URL: service.url }
  const { page, process, exited } = await desktop.open(env)
  await page.evaluate(
    ({ accountId, access_token: token, refresh_token: refreshToken }) =>
      electronAPI.auth.setSessionCredentials({ accountId, token, refreshToken }),
    await service.signUp('owner'),
  )
  await page.reload()
  await page.waitForSelector('[role=dialog]')
  await page.keyboard.type('禾烛\n')
  await shown(page, '初始化完成')
  await shown(page, '1 / 8')
  await page.keyboard.press('Escape')
  await page.waitForSelector('[role=dialog]', { hidden: true })

  const divider = await pressOn(page, '[aria-label=调整左侧面板宽度]')
  await page.mouse.move(divider.x - 100, divider.y, { steps: 5 })
  await expect.poll(() => layoutOf(page)).toMatchObject({ left: 200 })
  await page.mouse.up()

  // The last gap is out of sight, so the strip has to scroll there.
  const tab = await pressOn(page, '[data-tab=knowledge]')
  await page.waitForSelector('[data-slot=drop-indicator]')
  const edge = await page.$eval('[role=tablist]', strip => strip.getBoundingClientRect().right)
  for (let move = 0; move < 40; move++) await page.mouse.move(edge - 2 - (move % 2), tab.y)
  await page.mouse.up()
  const layout = await layoutOf(page)
  expect(layout.tabs.at(-1)).toBe('knowledge')

  // A tab that the strip cuts off opens with one click on what is left of it.
  await page.waitForSelector('[aria-label=向左滚动]')
  const start = await page.$eval('[role=tablist]', strip => strip.getBoundingClientRect().left)
  await page.mouse.click(start + 30, tab.y)
  await page.waitForSelector('[role=tab][aria-selected=true]:not([data-tab=knowledge])')

  await page.reload()
  await expect.poll(() => layoutOf(page)).toEqual(layout)

  await page.hover('[aria-label=收起右侧栏]')
  await page.waitForSelector('[role=tooltip]')
  const takesClicks = await page.$eval('[role=tooltip]', tooltip => {
    const { x, y, width, height } = tooltip.getBoundingClientRect()
    return tooltip.parentElement!.contains(document.elementFromPoint(x + width / 2, y + height / 2))
  })
  expect(takesClicks).toBe(false)

  await page.type('[contenteditable=true]', '再说说\n')
  await shown(page, '正在回答')
  process.kill('SIGTERM')
  await press(page, '取消')
  await page.waitForSelector('[role=dialog]', { hidden: true })
  expect(await page.$('nav [data-slot=spinner]')).not.toBeNull()
  process.kill('SIGTERM')
  // The window may be gone before the click is acknowledged.
  await press(page, '确认退出').catch(() => {})
  expect(await exited).toBe(0)

  const second = await desktop.open(env)
  await shown(second.page, '正在回答')
  expect(
    await second.page.$$eval('nav li [title]:not(button)', rows => rows.map(row => row.textContent)),
  ).toEqual(['品牌初始化'])
  expect(model.requests).toHaveLength(3)
  second.process.kill('SIGTERM')
  await second.exited
})
