import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  brandId,
  daysAgo,
  openTestRecords,
  paidOrder,
  startSite,
  storeAnswer,
  TITLE,
  titleFromPath,
} from '../main/publishing/records/testing'
import { PAGE_ORIGIN } from '../runtime/types'
import { startTestService } from '../service/testing'
import { openWorkspace } from './support/open-workspace'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
const REVIEWED = '禾烛台灯用了半年之后的真实感受'
const ADDED = '书桌照明到底需要多亮才算合适'

test('articles are followed until they are online, and their citations are counted', async () => {
  const site = await startSite(titleFromPath)
  const { db, addRecord } = openTestRecords()
  addRecord({
    status: 'pending_review',
    title: REVIEWED,
    publish_url: `${site}/${REVIEWED}`,
    created_at: daysAgo(9),
  })
  for (const title of [REVIEWED, ADDED, ADDED])
    storeAnswer(db, [[`${site}/reprint`, title]], { created_at: daysAgo(2) })
  mkdirSync(desktop.userDataDir, { recursive: true })
  await db.backup(join(desktop.userDataDir, 'velmora.db'))

  const service = await startTestService({
    pageOrigins: [PAGE_ORIGIN],
    settings: { DELIVERY_STEP_SECONDS: '0' },
  })
  const { page, accountId } = await openWorkspace(desktop, service)
  const shows = (selector: string) =>
    expect.poll(() => page.$$eval(selector, all => all.map(element => element.textContent)))
  const panel = '[data-testid=publish-tracking-panel]'

  // Start-up alone links the old answers and finds the reviewed article online.
  const list = () => page.evaluate(brandId => electronAPI.articlePublishes.listByBrand({ brandId }), brandId)
  await expect
    .poll(list, { timeout: 30_000 })
    .toMatchObject({ data: { items: [{ status: 'published', reference_count: 1 }] } })

  await page.locator('[data-tab=preference]').click()
  await shows(`${panel} li[data-record-id]`).toHaveLength(1)
  await page.locator(`${panel} button::-p-text(添加)`).click()
  await page.locator('[aria-label=文章链接]').fill(`${site}/${ADDED}`)
  await page.keyboard.press('Enter')
  await shows(`${panel} li[data-record-id]`).toEqual([
    expect.stringMatching(`已发布${ADDED}.*引用次数2`),
    expect.stringMatching(`已发布${REVIEWED}.*引用次数1`),
  ])

  const media = [{ code: 'a' }, { code: 'b' }, { code: 'c', rejection: '内容与栏目不符' }]
  const { id } = service.putOrder(accountId, {
    articleTitle: TITLE,
    articleHtml: '<p>正文</p>',
    amount: '3.00',
    media: media.map(medium => ({ ...medium, name: `媒体${medium.code}`, price: '1.00' })),
  })
  await page.locator('[data-tab=insight]').click()
  const placements = await page.evaluate(
    async order => {
      const { data } = await electronAPI.mediaDelivery.initFulfillment(order)
      const deletion = await electronAPI.articlePublishes.delete({ id: data![0].id })
      await electronAPI.mediaDelivery.syncOrders({})
      return { ids: data!.map(record => record.id), refusal: deletion.error?.code }
    },
    paidOrder(id, 'a', 'b', 'c'),
  )
  expect(placements.refusal).toBe('forbidden')
  await shows('[data-sonner-toast] [data-title]').toEqual([
    '【媒体c】发布失败',
    '【媒体b】发布成功',
    '【媒体a】发布成功',
  ])

  const outlined = page.waitForSelector(`[data-record-id="${placements.ids[1]}"][data-highlighted]`)
  await page.$eval('[data-sonner-toast][data-type=success] button[data-action]', button => button.click())
  await outlined
  await shows(`${panel} [data-slot=badge]`).toEqual(['发布失败', '已发布', '已发布'])
})
