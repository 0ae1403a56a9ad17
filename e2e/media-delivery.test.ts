import { afterAll, beforeAll, expect, test } from 'vitest'
import { openArticleForPlacement, payIn } from './support/open-media-workbench'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
let app: Awaited<ReturnType<typeof openArticleForPlacement>>
let clockAheadMs = 0

beforeAll(async () => {
  app = await openArticleForPlacement(desktop, { now: () => Date.now() + clockAheadMs })
})
afterAll(() => app?.stop())

const records = (page = app.page) =>
  page.evaluate(async brandId => {
    const { data } = await electronAPI.articlePublishes.listByBrand({ brandId })
    return data!.items.map(({ publisher, status }) => `${publisher} ${status}`).sort()
  }, app.brandId)

test('a pinned medium comes first, and dialogs are closed one by one, the latest first', async () => {
  const { page, press, see, card } = app
  const nameAt = (place: number) => page.$eval(card(place), card => card.ariaLabel).catch(() => undefined)
  await app.enterWorkbench()
  const firstName = await nameAt(1)
  await press('3')
  await expect.poll(async () => (await nameAt(1)) ?? firstName).not.toBe(firstName)
  const pinnedName = await nameAt(2)
  await press('置顶该媒体', card(2))
  await press('去首页查看')
  // The second card tells that page 1 has arrived; until then a click would choose a medium of page 3.
  await expect.poll(async () => [await nameAt(1), await nameAt(2)]).toEqual([pinnedName, firstName])

  await press('选择', card(2))
  await press('查看媒体完整参数与案例', card(2))
  await see('媒体参数与资质指标')
  await app.setBrowserState('awaiting_takeover')
  await press('暂不接管')
  await page.keyboard.press('Escape')
  await page.waitForSelector('::-p-text(媒体参数与资质指标)', { hidden: true })
  await page.keyboard.press('Escape')
  await press('继续选品')
  await page.waitForSelector('::-p-text(继续选品)', { hidden: true })
})

test('two media are paid at their new prices and followed until they are published', async () => {
  const { page, service, press, see, card } = app
  service.setMediumPrice('news-1', '0.10')
  service.setMediumPrice('news-2', '0.20')
  await press('选择', card(3))
  await press('确认发布')
  const link = await (await see('查看文章预览'))!.evaluate(link => link.closest('a')!.href)
  expect(await (await fetch(link)).text()).toContain('先看滤芯寿命')

  await press('同意协议')
  await see('部分媒体价格已发生变更')
  await see('¥0.30')
  await press('同意协议')
  await app.cashier()
  await app.setBrowserState('awaiting_takeover')
  await press('立即接管', '[role=dialog]')
  await page.waitForSelector('::-p-text(确认发布与支付)', { hidden: true })
  await app.setBrowserState('locked')
  const cashier = await app.cashier()
  await page.keyboard.press('Escape')
  await press('返回修改媒体')
  await press('继续支付')
  await page.waitForSelector('::-p-text(确定要离开支付吗)', { hidden: true })
  await payIn(cashier)
  await see('发布提交成功')
  expect(await records()).toEqual(['news-1 pending', 'news-2 pending'])

  clockAheadMs += 5 * 60_000
  await press('前往信源查看')
  await see('待处理')
  await page.evaluate(() => electronAPI.mediaDelivery.syncOrders({}))
  expect(await records()).toEqual(['news-1 published', 'news-2 published'])
})

test('a payment is recorded after the application was killed before it heard of it', async () => {
  const { service, press, see, card } = app
  await app.open('净水器怎么选.md')
  await app.enterWorkbench()
  await see('已发 1 次')
  for (const place of [2, 3, 4]) await press('选择', card(place))
  await press('确认发布')
  await see('有 2 家媒体此前已发布过本文')
  await press('确认继续发布')
  const restoreStatus = service.misbehave('GET /api/v1/payment-transactions/:id', { status: 503 })
  await press('同意协议')
  const cashier = await app.cashier()
  await payIn(cashier)
  await cashier.waitForSelector('::-p-text(已支付)')
  app.process.kill('SIGKILL')
  await app.exited
  await expect.poll(() => desktop.processes()).toEqual([])

  restoreStatus()
  const { page } = await desktop.open({ VELMORA_SERVICE_URL: service.url })
  await expect.poll(async () => (await records(page)).length, { timeout: 30_000 }).toBe(5)
})
